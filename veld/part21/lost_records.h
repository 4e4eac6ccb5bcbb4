// Records that have become part of a text or comment, whose own end is missing.
//
// No valid file refers to a record that it lacks. So a text or comment goes on too far when it holds one that others
// refer to and that is nowhere else. The file is looked over for that once, at the first text or comment with anything
// like a record in it: most files have none.
#pragma once

#include <veld/part21/scan.h>
#include <veld/part21/targets.h>

#include <vector>

namespace p21 {

class LostRecords {
public:
    LostRecords(const char* file, const Bounds& bounds) : m_file(file), m_bounds(bounds) {
        m_bounds.lost_records = this;
    }
    LostRecords(const LostRecords&) = delete;
    LostRecords& operator=(const LostRecords&) = delete;

    // The first record in a text or comment that is nowhere else; null when there is none.
    struct Find {
        const char* record;
        bool is_needed;  // others refer to it, or to another one behind it
    };
    Find find_in(Span text);

    // Whether quotes are missing in this file. No text of it has a line that begins like a record then.
    bool are_in_texts();
    // Whether records may be lost in a comment. One without an end of its own gets one before the first of them.
    bool are_in_comment(Span& comment);

private:
    void look_over();
    Targets find_needed();

    const char* m_file;
    Bounds m_bounds;
    bool m_is_looked_over = false, m_are_in_texts = false, m_are_in_comments = false;
    Targets m_present;                    // the file's records
    std::vector<std::uint64_t> m_needed;  // those that records refer to, and none has
};

}  // namespace p21
