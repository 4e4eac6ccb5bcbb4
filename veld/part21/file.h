// Files as the reader and the writer need them.
#pragma once

#include <veld/part21/scan.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

namespace p21 {

// A file's bytes in memory. They are read, not mapped: a disk or network that fails while a mapped file is looked at
// ends the process.
class Contents {
public:
    explicit Contents(const char* path);

    bool is_open() const { return m_open; }
    Span text() const { return m_text; }

private:
    struct Free {
        void operator()(char* bytes) const { std::free(bytes); }
    };
    bool m_open = false;
    Span m_text;
    std::unique_ptr<char, Free> m_bytes;
};

// Text on its way to a file. It grows beside the target and takes its place when complete.
class Output {
public:
    explicit Output(const char* path);
    ~Output();  // removes what was not completed
    Output(const Output&) = delete;
    Output& operator=(const Output&) = delete;

    // Room for that many bytes, at most `most_at_once`; what was written there counts once `written` says so.
    static constexpr std::size_t most_at_once = 4096;
    char* room(std::size_t size) {
        if (static_cast<std::size_t>(m_end - m_next) < size) flush();
        return m_next;
    }
    void written(char* end) { m_next = end; }
    char* room_after(char* end, std::size_t size) {
        if (static_cast<std::size_t>(m_end - end) >= size) return end;
        written(end);
        return room(size);
    }
    void put(char c) {
        char* out = room(1);
        *out = c;
        written(out + 1);
    }
    void put(const char* text, std::size_t size) {
        if (size > most_at_once) return put_long(text, size);
        char* out = room(size);
        std::memcpy(out, text, size);
        written(out + size);
    }
    void put(const std::string& text) { put(text.data(), text.size()); }
    void put(const char* text) { put(text, std::strlen(text)); }

    // Makes the file what was written. False when anything went wrong since the beginning.
    bool complete();
    const std::string& problem() const { return m_problem; }

private:
    void flush();
    void put_long(const char* text, std::size_t size);
    void fail(const char* what);

    std::filesystem::path m_path;       // the target itself, where the given path is a link to it
    std::filesystem::path m_temporary;  // empty: written directly, as to a device
    std::FILE* m_file = nullptr;
    std::string m_problem;
    std::unique_ptr<char[]> m_buffer;
    char* m_next;
    char* m_end;
};

}  // namespace p21
