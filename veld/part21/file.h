// Files as the reader needs them.
#pragma once

#include <veld/part21/scan.h>

#include <filesystem>

namespace p21 {

std::filesystem::path path_of(const char* name);

// A file's bytes in memory. They are read, not mapped: a disk or network that fails while a mapped file is looked at
// ends the process.
class Contents {
public:
    explicit Contents(const char* path);
    ~Contents();
    Contents(const Contents&) = delete;
    Contents& operator=(const Contents&) = delete;

    bool is_open() const { return m_open; }
    Span text() const { return m_text; }

    // Hands over pages from the beginning of the text, at most that much and nothing after `end`; null for none.
    char* hand_over(const char* end, std::size_t& size);

private:
    bool m_open = false;
    Span m_text;
    char* m_bytes = nullptr;
    std::size_t m_room = 0;
    std::size_t m_handed_over = 0;
};

}  // namespace p21
