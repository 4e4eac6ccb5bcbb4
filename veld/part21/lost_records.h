// Whether what looks like a record in a text, comment or remark is one.
//
// No valid file refers to a record that it lacks. So a text or comment goes on too far when it holds one that others
// refer to and that is nowhere else: its own end is missing. And people and programs write lines that quote records,
// which stand elsewhere. The file is looked over for that once, at the first such place: most files have none.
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

    // Whether the file has a data section, so that records in the header are only quoted.
    bool has_data();
    // The first record in a text or comment that is nowhere else in the file; null when there is none.
    const char* first_in(Span text);
    // Whether the record, which stands behind values or words, is no quotation of one that stands elsewhere. Of those
    // that somebody took out only such are missing that others refer to.
    bool is_missing(const char* record, bool taken_out);

    // Whether the text goes on too far. Where quotes are missing, all do that have a record in a later line, or behind
    // a semicolon in files with several records in one line.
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
    bool is_needed(const char* record);
    bool hold_needed(Span text);

    const char* m_file;
    Bounds m_bounds;
    enum { not_yet, now, done } m_looked_over = not_yet;
    bool m_are_in_texts = false, m_are_in_comments = false;
    bool m_has_data = false;
    bool m_share_lines = false;           // there are several records in one
    const char* m_quoted = nullptr;       // the last record that may only be quoted
    Targets m_present;                    // the records of the file as it stands, with their places
    std::vector<std::uint64_t> m_needed;  // those that records refer to, and none has
};

}  // namespace p21
