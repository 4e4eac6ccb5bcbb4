// Records that have become part of a text or comment, for its own end is missing.
//
// No valid file refers to a record that it lacks. So where a text or comment holds a record that others refer to, and
// that is nowhere else, it goes on too far. The file is looked over for that once, at the first text or comment with
// something like a record in it: most files have none.
#pragma once

#include <veld/part21/scan.h>

#include <vector>

namespace p21 {

class LostRecords {
public:
    LostRecords(const char* file, const Bounds& bounds) : m_file(file), m_bounds(bounds) {}

    // Where the comment goes back to being records; null when it is one to its end.
    const char* first_in_comment(Span comment);
    // Whether quotes are missing in this file. Then no text has a line that begins like a record.
    bool are_in_texts() {
        look_over();
        return m_in_texts;
    }

private:
    void look_over();
    const char* first_in(Span text) const;

    const char* m_file;
    const Bounds m_bounds;
    bool m_looked_over = false, m_in_texts = false;
    std::vector<std::uint64_t> m_numbers;  // of the file's records
    std::vector<std::uint64_t> m_lacking;  // those that records refer to, and none has
};

}  // namespace p21
