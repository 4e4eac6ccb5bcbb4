/*
 * Loads a whole file into one buffer and can later give up the front of it. The constructor takes
 * larger buffers until a read leaves space over. hand_over() moves m_handed_over forward by the
 * pages it gives away, and the destructor releases just what lies behind them.
 */
#include <veld/pages.h>
#include <veld/part21/file.h>

#include <cerrno>
#include <cstdio>

namespace fs = std::filesystem;

namespace p21 {

// Windows has names with letters that no narrow text can hold, so there a path stays what it is.

fs::path path_of(const char* name) {
    try {
        return name ? name : "";
    } catch (const std::system_error&) {
        return {};  // it means nothing there
    }
}

static std::FILE* open(const fs::path& path, const char* mode) {
#if defined(_WIN32)
    return _wfopen(path.c_str(), fs::path(mode).c_str());
#else
    return std::fopen(path.c_str(), mode);
#endif
}

Contents::Contents(const char* name) {
    fs::path path = path_of(name);
    std::FILE* file = open(path, "rb");
    if (!file) return;
    std::setvbuf(file, nullptr, _IONBF, 0);
    std::error_code unknown;
    std::uintmax_t expected = fs::file_size(path, unknown);
    // A file of 100 bytes gets room for 101: the first read comes back short and no second round
    // is needed.
    std::size_t size = 0, room = unknown ? 1 << 16 : static_cast<std::size_t>(expected) + 1;  // to see the end at once
    for (;;) {
        char* larger = static_cast<char*>(veld_take(room));
        if (!larger) break;
        if (size) std::memcpy(larger, m_bytes, size);
        veld_give(m_bytes, m_room);
        m_bytes = larger;
        m_room = room;
        size += std::fread(larger + size, 1, room - size, file);
        // A full buffer counts as not open yet, so when memory runs out in a later round the file
        // stays unopened, as after a read error.
        m_open = size < room && !std::ferror(file);
        if (size < room) break;
        room *= 2;
    }
    std::fclose(file);
    m_text = {m_bytes, m_bytes + size};
}

Contents::~Contents() {
    if (m_handed_over)
        veld_give_pages(m_bytes + m_handed_over, veld_in_huge_pages(m_room) - m_handed_over);
    else
        veld_give(m_bytes, m_room);
}

char* Contents::hand_over(const char* end, std::size_t& size) {
    if (!veld_pages_part || !veld_is_much(m_room)) return nullptr;
    char* begin = m_bytes + m_handed_over;
    // Rounded down to whole huge pages: of 5 MiB asked for with 3 MiB before `end`, 2 MiB are
    // handed over.
    std::size_t pages = std::min(size, static_cast<std::size_t>(end - begin)) / veld_huge_page * veld_huge_page;
    if (!pages) return nullptr;
    m_handed_over += pages;
    size = pages;
    return begin;
}

}  // namespace p21
