#include <veld/part21/file.h>

#include <cerrno>

namespace fs = std::filesystem;

namespace p21 {

// Windows has names with letters that no narrow text can hold, so there a path stays what it is.

static fs::path path_of(const char* name) {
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
    std::size_t size = 0, room = unknown ? 1 << 16 : static_cast<std::size_t>(expected) + 1;  // to see the end at once
    for (;;) {
        char* larger = static_cast<char*>(std::realloc(m_bytes.get(), room));
        if (!larger) break;
        (void)m_bytes.release();
        m_bytes.reset(larger);
        size += std::fread(larger + size, 1, room - size, file);
        m_open = size < room && !std::ferror(file);
        if (size < room) break;
        room *= 2;
    }
    std::fclose(file);
    m_text = {m_bytes.get(), m_bytes.get() + size};
}

static constexpr std::size_t buffer_size = std::size_t{1} << 18;

Output::Output(const char* path) : m_path(path_of(path)), m_buffer(new char[buffer_size]) {
    m_next = m_buffer.get();
    m_end = m_next + buffer_size;
    std::error_code ignored;
    // A link stays, and what it leads to is replaced, or made.
    constexpr int most_links = 40;
    int links = 0;
    bool pipe = fs::is_fifo(m_path, ignored);  // the system knows the way to /dev/stdout
    for (; !pipe && links < most_links && fs::is_symlink(fs::symlink_status(m_path, ignored)); ++links)
        m_path = m_path.parent_path() / fs::read_symlink(m_path, ignored);
    fs::file_status status = fs::status(m_path, ignored);
    if (m_path.empty()) m_problem = "it has no name";
    if (links == most_links) m_problem = "it is a link that leads nowhere";
    if (fs::is_directory(status)) m_problem = "it is a folder";
    if (!m_problem.empty()) return;
    if (fs::exists(status) && !fs::is_regular_file(status)) {
        m_file = open(m_path, "wb");
    } else if (std::FILE* old = fs::exists(status) ? open(m_path, "r+b") : nullptr; old || !fs::exists(status)) {
        if (old) std::fclose(old);  // it may be replaced
        for (int i = 0; i < 100 && !m_file; ++i) {
            constexpr std::size_t sure_length = 200;  // names end at 255 bytes
            bool long_name = m_path.filename().native().size() > sure_length;
            m_temporary = long_name ? m_path.parent_path() / "unfinished" : m_path;
            m_temporary += ".part" + (i ? std::to_string(i) : "");
            m_file = open(m_temporary, "wbx");
            if (!m_file && errno != EEXIST) break;
        }
        if (m_file && fs::exists(status)) fs::permissions(m_temporary, status.permissions(), ignored);
    }
    if (!m_file) {
        m_temporary.clear();
        fail("it can not be opened");
    } else {
        std::setvbuf(m_file, nullptr, _IONBF, 0);
    }
}

Output::~Output() {
    if (m_file) std::fclose(m_file);
    std::error_code ignored;
    if (m_temporary.empty()) return;
    fs::permissions(m_temporary, fs::perms::owner_write, fs::perm_options::add, ignored);  // else Windows keeps it
    fs::remove(m_temporary, ignored);
}

void Output::fail(const char* what) {
    if (!m_problem.empty()) return;
    m_problem = what;
    if (errno) m_problem = m_problem + " (" + std::strerror(errno) + ")";
}

void Output::flush() {
    auto size = static_cast<std::size_t>(m_next - m_buffer.get());
    m_next = m_buffer.get();
    if (!m_problem.empty() || !size) return;
    errno = 0;
    if (std::fwrite(m_buffer.get(), 1, size, m_file) != size) fail("writing failed");
}

void Output::put_long(const char* text, std::size_t size) {
    for (; size > most_at_once; text += most_at_once, size -= most_at_once) put(text, most_at_once);
    put(text, size);
}

bool Output::complete() {
    flush();
    errno = 0;
    if (m_file && std::fclose(m_file) != 0) fail("writing failed");
    m_file = nullptr;
    if (!m_problem.empty()) return false;
    if (m_temporary.empty()) return true;
    std::error_code error;
    fs::rename(m_temporary, m_path, error);
    if (error) {
        m_problem = "it can not be replaced (" + error.message() + ")";
        return false;
    }
    m_temporary.clear();
    return true;
}

}  // namespace p21
