// Records that have become part of a text or comment, whose own end is missing.
//
// No valid file refers to a record that it lacks. So a text or comment goes on too far when it holds one that others
// refer to and that is nowhere else. The file is looked over for that once, at the first text or comment that could be
// such a one: most files have none.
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

    // The first record in a text or comment that is nowhere else in the file; null when there is none.
    const char* first_in(Span text);
    // Whether others refer to this one, and the file lacks it.
    bool is_needed(const char* record);
    bool is_missing(const char* record, bool is_quoted);

    // Whether the text goes on too far. Where quotes are missing, all do that have a record in a later line.
    bool are_in_text(Span text);
    // Where ends of comments are missing, one ends before its first record if another comment begins behind that.
    const char* end_of_comment(Span comment);

    // What was met last that may hide records, or did.
    struct Doubt {
        const char* comment = nullptr;
        const char* record = nullptr;  // before which the comment ends
    };
    Doubt doubt;

private:
    void look_over();
    Targets read_through();
    bool hold_needed(Span text);

    const char* m_file;
    Bounds m_bounds;
    enum { not_yet, now, done } m_looked_over = not_yet;
    bool m_are_in_texts = false, m_are_in_comments = false;
    const char* m_quoted = nullptr;       // the last record that is not noted, for it may be quoted
    bool m_share_lines = false;           // there are several records in one
    Targets m_present;                    // the records of the file as it stands
    std::vector<std::uint64_t> m_needed;  // those that records refer to, and none has
};

}  // namespace p21
