// Files as the writer needs them.
#pragma once

#include <cstring>
#include <filesystem>
#include <memory>
#include <string>

namespace p21 {

// Text on its way to a file. It grows beside the target and takes its place when complete.
class Output {
public:
    explicit Output(const char* path) : Output() { start(path); }  // so that the destructor runs if it throws
    ~Output();                                                     // removes what was not completed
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
    Output();
    void start(const char* path);
    void begin_in(const std::filesystem::path& folder, bool replaces);
    void flush();
    void put_long(const char* text, std::size_t size);
    void fail(const std::string& what, int error = 0);

    std::filesystem::path m_path;        // the target itself, where the given path is a link to it
    std::filesystem::path m_unfinished;  // empty: written directly, as to a device
    int m_file = -1;
    std::string m_problem;
    std::unique_ptr<char[]> m_buffer;
    char* m_next;
    char* m_end;
};

}  // namespace p21
