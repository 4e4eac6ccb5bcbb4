// The reader's first pass: where the records are, and what stands for each.
#include <veld/part21/numbering.h>
#include <veld/part21/reader.h>
#include <veld/part21/text.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

using namespace p21;

// Turns the text of an exchange file into a design. Control runs from find_header over
// choose_schemas to find_records, which makes an empty object for each record and notes where its
// text stands; attribute values come after that, in read_records. The schemas have to be chosen
// first, since records find their classes through the names and tables that choose_schemas sets
// up. The methods share the position m_next, the limits in m_bounds and the latest result in
// m_scan, which the next scan overwrites. What can not be scanned is mended in a copy, kept as
// text or left out, with a message.
unsigned (*VeldP21Parser::set_schemas_fn)(VeldDesign* design, ListOfString* names) = nullptr;

// What `read` answers, or null and a message when there is not enough memory.
template <class Read> static VeldDesign* within_memory(const char* name, VeldP21Report* report, Read read) {
    // Without a report from the caller the counts go to `own` and end with it. A report that is
    // given is emptied first, so counts of an earlier file never add to this one.
    VeldP21Report own;
    VeldP21Report& result = report ? * report = {} : own;
    try {
        return read(result);
    } catch (const std::bad_alloc&) {
        // This message goes straight to veld_send and not through Messages, so the report has to
        // be counted up here. Counts from before the memory ran out stay in it.
        ++result.errors;
        veld_send({VeldSeverity::error, "There is not enough memory to read the file.", name, 0, 0});
        return nullptr;
    }
}

VeldDesign* VeldP21Parser::read(const char* path, VeldP21Report* report) {
    return within_memory(path, report, [path](VeldP21Report& result) -> VeldDesign* {
        // Contents tells of failure through errno, so an old value must not remain. If it is still
        // zero afterwards and the file is not open, memory is taken as the reason.
        errno = 0;
        Contents file(path);
        const char* reason = errno ? std::strerror(errno) : "there is not enough memory";
        // The reader is a temporary of this statement, so it is gone before `file`, whose text it
        // points into.
        if (file.is_open()) return VeldP21Reader(file.text(), path, result, &file).read();
        Messages(path, result).error(0, nullptr, "The file can not be read: %s.", reason);
        return nullptr;
    });
}

// Nothing is copied here: the bytes have to stay until this returns. The name serves for messages
// and as the name of the design.
VeldDesign* VeldP21Parser::read(const char* data, std::size_t size, const char* name, VeldP21Report* report) {
    return within_memory(name, report, [data, size, name](VeldP21Report& result) {
        return VeldP21Reader({data, data + size}, name, result).read();
    });
}

VeldP21Reader::VeldP21Reader(Span text, const char* name, VeldP21Report& report, Contents* file)
    : m_next(text.begin), m_bounds(text.end), m_name(name), m_file(file), m_messages(name, report, text) {
    // Sets how much text may be scanned in vain, in proportion to the size: 1000 bytes give 16000.
    m_bounds.patience = 16 * text.size();  // a file whose records are all damaged needs it once
    while (m_bounds.end > m_next && m_bounds.end[-1] != ';') --m_bounds.end;
    if (m_bounds.end - m_next > 3 && std::memcmp(m_next, "\xEF\xBB\xBF", 3) == 0) m_next += 3;  // the mark of UTF-8
    // Needs the final start and end, hence after the two steps above. The bounds then point into
    // this member, so whoever makes it anew must set the pointer again, as find_beginning does.
    m_lost_records.emplace(m_next, m_bounds);
    m_bounds.lost_records = &*m_lost_records;
}

VeldDesign* VeldP21Reader::read() {
    // No design exists yet, so there is nothing to close. From the next line on, each way out
    // either returns the design or closes it.
    if (!find_header()) return nullptr;
    m_design = VELD.newDesign(m_name, nullptr);
    try {
        m_section = m_design->dflt_section();
        m_store = &m_section->store();
        if (!choose_schemas()) {
            VELD.closeDesign(m_design);
            return nullptr;
        }
        read_headers();
        find_records();
        // All records have been found by now, so a reference can also mean a record that stands
        // further on. The function given here runs for a record whose number is already taken: its
        // object loses the number, and give_numbers supplies another.
        m_targets.enter(m_records, [this](const Record& record) {
            object_of(record.target)->p21_id(0);
            m_lacks_numbers = true;
            m_messages.loss(
                record.number, record.text,
                "Another record has this number; references mean that one, and this one gets a new number.");
        });
        read_records();
        find_kept_references();
        // With >= a repeated number counts as out of order, too: 5, 7, 7 is found by
        // adjacent_find, 5, 7, 9 is not. As the first number must not be zero, a strictly rising
        // row has no record without a number in it.
        auto in_order = [](const Record& a, const Record& b) { return a.number >= b.number; };
        constexpr std::uint64_t large = std::uint64_t{1} << 40;
        if (!m_records.empty() && m_records.front().number && m_records.back().number < large &&
            std::adjacent_find(m_records.begin(), m_records.end(), in_order) == m_records.end())
            m_design->state().last_in_order = m_records.back().number;
        // Comes last, when the numbers that the file itself uses are all known.
        if (m_lacks_numbers) give_numbers(m_design);
        m_messages.report().records = m_records.size();
        return m_design;
    } catch (const std::bad_alloc&) {
        // The half-made design is closed here, because within_memory, which catches this next,
        // knows nothing of it.
        VELD.closeDesign(m_design);
        throw;
    }
}

// What a file is that begins in this way, as far as exchange files come in such forms; null for all others.
static const char* kind_of(Span file) {
    static constexpr struct {
        std::string_view beginning;
        const char* kind;
    } kinds[] = {
        {"\x1F\x8B", "compressed by gzip"},
        {"BZh", "compressed by bzip2"},
        {"\xFD\x37zXZ", "compressed by xz"},
        {"PK\3\4", "a ZIP archive"},
        {"7z\xBC\xAF", "a 7z archive"},
        {"Rar!", "a RAR archive"},
        {"\xFF\xFE", "in UTF-16 instead of UTF-8"},
        {"\xFE\xFF", "in UTF-16 instead of UTF-8"},
    };
    // For a file shorter than the beginning, substr gives just what is there, which is then
    // unequal: "BZ" does not match "BZh".
    for (auto& one : kinds)
        if (std::string_view(file.begin, file.size()).substr(0, one.beginning.size()) == one.beginning) return one.kind;
    return nullptr;
}

// What somebody wrote before the header makes no other file of it, and neither do words before each line.
const char* VeldP21Reader::find_beginning(const char* p) {
    // A file may start with its data section right away; then there is no header to look for.
    if (begins_data(word_at(p))) return p;
    for (;;) {
        const char* next = p;
        // Goes from gap to gap rather than from character to character, and ends at m_bounds.end
        // if neither word begins a statement.
        while (next != m_bounds.end && !is(word_at(next), "ISO-10303-21") && !is(word_at(next), "HEADER"))
            next = gap_after(next, m_bounds).end;
        const std::string_view text(p, static_cast<std::size_t>(m_bounds.end - p));
        // A second round is worth it only if the word stands somewhere in the text but not where a
        // statement begins, as in "> ISO-10303-21;". Since has_margins is set before it, there is
        // no third.
        if (next != m_bounds.end || m_bounds.has_margins || text.find("ISO-10303-21;") == text.npos) return next;
        m_bounds.has_margins = true;
        // What was collected before did not reckon with margins, so it is made anew under the
        // changed bounds.
        m_lost_records.emplace(p, m_bounds);
        m_bounds.lost_records = &*m_lost_records;
    }
}

// Notes the records of the header and stops after the beginning of the first section with data.
bool VeldP21Reader::find_header() {
    const char* begin = m_next;
    // `known` says that the beginning was found; until then no word is judged. `in_header` falls
    // with the first ENDSEC and does not rise again.
    bool known = false, in_header = true;
    while (m_next < m_bounds.end) {
        const char* p = skip(m_next);
        if (*p == ';') {
            m_next = p + 1;
            continue;
        }
        // A record can come before any DATA. After ENDSEC its head is enough; inside the header it
        // must also scan to its end, and m_lost_records must know of no data. m_next stays at the
        // record so that find_records reads it.
        if (Head head; known && head_at(p, m_bounds, head)) {
            scan_record(head.text, m_bounds, m_scan);
            if (!in_header || (m_scan.next && !m_lost_records->has_data())) {
                m_messages.error(0, p, "There is no DATA; before these records.");
                m_next = p;
                return true;
            }
        }
        Span word = word_at(p);
        if (!known) {
            // Once the beginning is found the loop starts again from there, so that its first word
            // goes through the cases below like any other.
            m_next = find_beginning(p);
            if (m_next == m_bounds.end) break;
            if (m_next != p) m_messages.warning(0, p, "The file does not begin with ISO-10303-21.");
            known = true;
            continue;
        }
        if (is(word, "END-ISO-10303-21")) break;
        if (begins_data(word)) {
            begin_data(word);
            return true;
        }
        if (is(word, "ISO-10303-21") || is(word, "HEADER") || is(word, "ENDSEC")) {
            m_next = past(word);
            // `&=` keeps the flag down once it is down: a second HEADER after ENDSEC does not open
            // the header again.
            in_header &= !is(word, "ENDSEC");
        } else if (word.size() && *skip(word.end) == '(' && !is(word, "DATA")) {
            // A DATA that begins_data has refused must not pass for a header record either; it
            // falls through to leave_out.
            find_header_record(word);
        } else if (word.size() && !in_header && *skip(word.end) == ';') {
            // After the header, a name with a semicolon begins a section. keep_section changes
            // nothing when it answers false, so leave_out_section still finds everything as it
            // was.
            if (!keep_section(word)) leave_out_section(word);
        } else {
            leave_out(word.begin);
        }
    }
    // The kind is sought in the bytes up to file_end, because a compressed file may have its last
    // semicolon anywhere or none at all.
    if (const char* kind = known ? nullptr : kind_of({begin, m_bounds.file_end}))
        m_messages.error(0, nullptr, "The file is %s; only exchange files (ISO 10303-21) as they are can be read.",
                         kind);
    else
        m_messages.error(0, nullptr,
                         known ? "The file has no data section." : "This is not an exchange file (ISO 10303-21).");
    return false;
}

// Accepts the record if a semicolon follows, or else if something begins that can only be the next
// statement, such as "FILE_SCHEMA(" behind "FILE_NAME(...)". Otherwise the text up to the next gap
// is mended.
void VeldP21Reader::find_header_record(Span keyword) {
    scan_record(keyword.begin, m_bounds, m_scan);
    const char* next = m_scan.end ? skip(m_scan.end) : nullptr;
    bool ended = next && *next == ';';
    if (ended || (next && (begins_statement(next) || (is_letter(*next) && *skip(name_end(next)) == '(')))) {
        if (!ended) m_messages.error(0, keyword.begin, "This record does not end with a semicolon.");
        tell_doubt(m_scan);
        // `ended` counts as 0 or 1: a semicolon is passed over, the beginning of the next
        // statement is not.
        m_next = next + ended;
        // The copy gets its own semicolon whether the file had one or not; choose_schemas goes
        // through the text until it meets one.
        m_headers.push_back({keyword.begin, std::string(keyword.begin, m_scan.end) + ';'});
        return;
    }
    Span gap = gap_after(keyword.begin, m_bounds);
    m_next = gap.end;
    Mended mended = mend({keyword.begin, gap.begin});
    tell(mended, keyword.begin);
    if (!mended.text.empty()) m_headers.push_back({keyword.begin, std::move(mended.text)});
}

// Past the word that begins or ends a section, and its semicolon.
const char* VeldP21Reader::past(Span section) {
    const char* p = skip(section.end);
    if (*p == ';') return p + 1;
    // A missing semicolon is reported but stops nothing: reading goes on at whatever stands there.
    m_messages.error(0, section.begin, "There is no semicolon after %.*s.", static_cast<int>(section.size()),
                     section.begin);
    return p;
}

// The semicolon behind the name may be missing. But it is also a word that people use: "Data of the plant".
bool VeldP21Reader::begins_data(Span word) {
    Head head;
    // Both "DATA;" and "DATA #1=..." are accepted, the second because the head of a record
    // follows.
    return is(word, "DATA") && (begins_statement(word.begin) || head_at(skip(word.end), m_bounds, head));
}

// m_scan.end is set when a list follows the word, as in DATA('a',('B')); then the word is
// stretched to the end of that list, so that `past` looks for the semicolon behind it.
void VeldP21Reader::begin_data(Span word) {
    scan_record(word.begin, m_bounds, m_scan);
    if (m_scan.end) {
        m_messages.loss(0, skip(word.end),
                        "The name and schemas of this data section were left out: all sections become one.");
        word.end = m_scan.end;
    }
    m_next = past(word);
}

// What is no record where one should be.
void VeldP21Reader::leave_out(const char* p) {
    // m_next moves on before anything is judged, so the caller's loop gets past this place
    // whatever the message will be.
    Span gap = gap_after(p, m_bounds);
    m_next = gap.end;
    const char* end = trimmed(p, gap.begin);
    // Of a lost record, a parenthesis or a zero may be all that remains.
    const char* rest = p;
    // Looks for a first character that could come from a record. strchr also finds the zero that
    // ends its list, so a zero byte stops the loop as '#' does. "~~" runs through to the end and
    // is an error without loss; "~)" stops at the parenthesis and counts as loss.
    while (rest < end && !is_name(*rest) && !std::strchr("#$*'\"(),;=./!", *rest))
        rest += std::max<std::size_t>(odd_blank(rest), 1);
    // Zeros are asked for first, since the text could not be printed: it would end at its first
    // byte.
    if (!*p)
        m_messages.loss(0, p, "A part of the file is overwritten with zeros: what was there is lost.");
    else if (rest >= end)
        m_messages.error(0, p, "These characters belong to nothing and were left out: \"%.*s\".", printed(end - p), p);
    else
        m_messages.loss(0, p, "This is no record and was left out: \"%.*s\".", printed(end - p), p);
}

void VeldP21Reader::leave_out_section(Span name) {
    // The caller has to have seen the semicolon, for the 1 skips it unchecked.
    const char* first = m_next = skip(name.end) + 1;  // past the semicolon
    while (m_next < m_bounds.end) {
        const char* p = skip(m_next);
        if (Head head; head_at(p, m_bounds, head)) {
            // m_next still equals `first` only if nothing was passed over. Then the section is not
            // reported as left out, and the caller goes on with its records.
            if (m_next == first) return;  // the name was a broken DATA
            break;
        }
        Span word = word_at(p);
        // These words are not passed: m_next stays before them, and the caller's loop deals with
        // them.
        if (is(word, "ENDSEC") || begins_data(word) || is(word, "END-ISO-10303-21")) break;
        m_next = gap_after(p, m_bounds).end;
    }
    m_messages.loss(0, name.begin, "The section %.*s was left out.", printed(name.end - name.begin), name.begin);
}

// Lasting names of what the file holds, and what it refers to in others, stay beside the header as they are.
bool VeldP21Reader::keep_section(Span name) {
    const char* p = definitions_end(name, m_bounds);
    if (!p) return false;
    Span end = word_at(p);
    // A section with a zero byte in it is refused, and the caller leaves it out.
    if (std::memchr(name.begin, '\0', static_cast<std::size_t>(end.end - name.begin))) return false;
    // The copy runs from the name through the closing word and ends with a semicolon, even where
    // the file lacks one.
    m_headers.push_back({name.begin, std::string(name.begin, end.end) + ';'});
    m_next = past(end);
    return true;
}

bool VeldP21Reader::choose_schemas() {
    auto& names = *made(new (m_section, nullptr) ListOfString);
    for (const Copy& header : m_headers) {
        if (!is(word_at(header.text.data()), "FILE_SCHEMA")) continue;
        // The limits have to be those of the copy; m_bounds describes the file.
        const Bounds bounds(header.text.data() + header.text.size());
        // Takes each quoted text and steps over all else, so nesting does not matter:
        // FILE_SCHEMA(('A','B')); adds A and B. Comments are skipped first, as a quote in one
        // begins no name.
        for (const char* p = header.text.data(); *p != ';';) {
            if (*p == '/') p = p21::skip(p, bounds);
            if (*p != '\'') {
                // Adds nothing if skipping a comment has led to the final semicolon, so that the
                // loop ends there and does not run past the text.
                p += *p != ';';
                continue;
            }
            const char* end = text_end(p, bounds);
            // text_end answers the place behind the closing quote, hence the 1 off at both ends. A
            // name that can not be decoded is not added.
            if (decode_text({p + 1, end - 1}, m_decoded)) names.add(m_decoded.c_str());
            p = end;
        }
    }
    // What that function has to say is about the file, too.
    const std::uint64_t errors = veld_sent(VeldSeverity::error), warnings = veld_sent(VeldSeverity::warning);
    // An answer of 0 means success. Without a function nothing is called, and the file is refused
    // like one with an unknown schema.
    bool chosen = VeldP21Parser::set_schemas_fn && VeldP21Parser::set_schemas_fn(m_design, &names) == 0;
    // Messages sent by that function do not pass through m_messages; the difference brings them
    // into the report. If 3 errors had been sent before and 5 after, 2 are added.
    m_messages.report().errors += veld_sent(VeldSeverity::error) - errors;
    m_messages.report().warnings += veld_sent(VeldSeverity::warning) - warnings;
    if (!chosen) {
        m_messages.error(0, nullptr,
                         "There is no schema to read the file by: initialise the library that has one first.");
        return false;
    }
    m_design->state().file_context = m_design->own_ap_context();
    // From here on names can be looked up, so all this has to be ready before the first record.
    // The table of class ids covers the types that exist now; class_of enlarges it for those made
    // later, such as combinations.
    m_names = std::make_unique<Names>(m_design);
    m_class_ids.assign(VeldType::all().size(), no_class);
    m_keywords.resize(std::size_t{1} << keyword_bits);
    return true;
}

void VeldP21Reader::find_records() {
    // Room for more than most files need; what is not used costs nothing.
    m_records.reserve(static_cast<std::size_t>(m_bounds.end - m_next) / 40 + 1);
    bool in_data = true;
    // Where look_at_the_rest will begin if the file has no proper end.
    const char* rest = m_bounds.end;
    while (m_next < m_bounds.end) {
        const char* p = skip(m_next);
        // Skipping blanks may have raised a doubt about a comment. It is taken out as it is told,
        // so that it is not told again in the next round.
        tell_doubt(std::exchange(m_lost_records->doubt, {}));
        // Does not ask for in_data: records between or behind sections are read as well.
        if (*p == '#') {
            m_next = p;
            find_record();
            continue;
        }
        if (*p == ';') {
            // m_next still stands before the skipped blanks and comments, so the rest includes the
            // comment that may hold this semicolon.
            if (p + 1 == m_bounds.end) rest = m_next;  // the last semicolon may be one in a comment
            m_next = p + 1;
            continue;
        }
        Span word = word_at(p);
        if (is(word, "END-ISO-10303-21")) {
            m_next = past(word);
            if (!goes_on()) return;
            in_data = false;
            continue;
        }
        if (is(word, "ENDSEC")) {
            m_next = past(word);
            in_data = false;
        } else if (begins_data(word)) {
            begin_data(word);
            in_data = true;
        } else if (in_data || !word.size() || *skip(word.end) != ';') {
            leave_out(p);
        } else {
            leave_out_section(word);
        }
    }
    // Reached when the text ran out; a file that ends with END-ISO-10303-21; has returned above.
    look_at_the_rest(rest, in_data);
}

// The file has no proper end. Is it only the last semicolon that is missing, or did something get lost?
void VeldP21Reader::look_at_the_rest(const char* rest, bool in_data) {
    std::string text(rest, m_bounds.file_end);
    // With a semicolon added, the copy can be scanned like any complete text. For
    // "ENDSEC;\nEND-ISO-10303-21" without the last semicolon, the rest is the second line; the
    // word is found and nothing is reported.
    text += ';';
    Bounds bounds(text.data() + text.size());
    const char* p = p21::skip(text.data(), bounds);
    while (*p == ';' && p + 1 < bounds.end) p = p21::skip(p + 1, bounds);
    if (is(word_at(p), "ENDSEC")) {
        // Places in messages are given in the file, never by p, which points into the copy.
        m_messages.error(0, m_bounds.end, "There is no semicolon after ENDSEC.");
        p = p21::skip(word_at(p).end, bounds);
        in_data = false;
    }
    if (is(word_at(p), "END-ISO-10303-21")) return;
    // The added semicolon is what p meets when nothing else is left. Any other character belongs
    // to something that was cut off.
    if (*p != ';')
        m_messages.loss(0, m_bounds.end, "The file breaks off in the middle of a record.");
    else if (in_data)
        m_messages.loss(0, m_bounds.end - 1, "The file breaks off: its data section has no end.");
    else
        m_messages.warning(0, m_bounds.end - 1, "The file ends without END-ISO-10303-21.");
}

// Many files have some text after their last line; only what was meant to be read is worth a word. Records are read.
bool VeldP21Reader::goes_on() {
    if (m_next >= m_bounds.end) return false;
    const char* p = skip(m_next);
    // If neither kind of text begins right here, one step to the next gap passes over a few stray
    // words.
    if (!follows_file(p) && !begins_statement(p)) p = gap_after(p, m_bounds).end;
    if (p == m_bounds.end) return false;
    if (follows_file(p)) {
        m_messages.loss(0, p, "What follows the end of the file was left out: %.*s.", printed(word_at(p).end - p), p);
        return false;
    }
    m_messages.warning(0, p, "The file goes on after END-ISO-10303-21.");
    // Moves to where something readable begins, so that find_records does not report the text in
    // between as left out.
    m_next = p;
    return true;
}

void VeldP21Reader::find_record() {
    Head head;
    if (head_at(m_next, m_bounds, head)) {
        scan_record(head.text, m_bounds, m_scan);
        // `line` marks a line inside a text that may be a record of its own, swallowed because a
        // quote is missing. Such a record is taken as it stands only if its number of values is
        // right.
        if (m_scan.next && (!m_scan.line || has_usual_length(head.text))) {
            enter(head, head.text);
            // After `enter`, because the message uses m_number, which is set there.
            tell_doubt(m_scan);
            m_next = m_scan.next;
            return;
        }
        // This stretch was scanned without result and is gone through again for mending, so it
        // counts against the patience set at the start.
        if (m_scan.next) m_bounds.lose_patience(m_next, m_scan.next);
    }
    find_broken_record();
}

void VeldP21Reader::tell_doubt(const Scan& scan) {
    if (scan.line && m_lost_records->first_in({scan.line, scan.end}))
        m_messages.loss(m_number, scan.line,
                        "This line is read as a part of a text. If a quote is missing before it, records are lost.");
}

void VeldP21Reader::tell_doubt(const LostRecords::Doubt& doubt) {
    // With `record` set, reading resumes there and little is lost; with a comment alone, the
    // comment was believed, and records may be missing. An empty doubt, the usual case, says
    // nothing.
    if (doubt.record)
        m_messages.error(0, doubt.comment, "This comment has no end: reading goes on at %.*s, which is nowhere else.",
                         printed(name_end(doubt.record + 1) - doubt.record), doubt.record);
    else if (doubt.comment)
        m_messages.loss(0, doubt.comment,
                        "This comment holds a record, and another comment begins behind that. If its own end is "
                        "missing, records are lost.");
}

// Its end is settled first, so that mending it touches no other.
void VeldP21Reader::find_broken_record() {
    const char* begin = m_next;
    Span gap = gap_after(begin, m_bounds);
    Mended mended = mend({begin, gap.begin});
    m_messages.come_to(begin);
    const std::string& text = m_mended.emplace_back(Copy{begin, std::move(mended.text)}).text;
    {
        // For the length of this block m_bounds belongs to the mended copy. Scanning, counting
        // values and making the object all need that; what follows the block works on the file
        // again.
        Elsewhere there(m_bounds, text);
        Head head;
        // If head_at finds no head, nothing is scanned, and the result of an earlier record would
        // pass for this one's.
        m_scan.next = nullptr;
        if (head_at(text.data(), m_bounds, head)) scan_record(head.text, m_bounds, m_scan);
        if (m_scan.next) {
            // Values may be those of other attributes.
            mended.lossy |= mended.is_changed && !has_usual_length(head.text);
            // The place handed on is the one in the file, not in the copy, so that messages can
            // point to it.
            enter(head, begin);
        }
    }
    if (!m_scan.next) {
        // No record came of it, so the copy goes, too. leave_out then reports the text and moves
        // m_next itself.
        m_mended.pop_back();
        return leave_out(begin);
    }
    tell(mended, begin);
    m_next = gap.end;
}

// Expects m_number to be that of the record concerned. Text that was left out is shown, up to 60
// characters, and replaces the general message about damage, so one record is not reported as lost
// twice.
void VeldP21Reader::tell(const Mended& mended, const char* place) {
    for (const char* slip : mended.slips) m_messages.tell(VeldSeverity::warning, m_number, place, slip);
    for (const char* damage : mended.damage) m_messages.tell(VeldSeverity::error, m_number, place, damage);
    if (!mended.lost.empty())
        m_messages.loss(m_number, place, "This can not be read and was left out: \"%.60s\".", mended.lost.c_str());
    else if (mended.lossy)
        m_messages.loss(m_number, place, "The record is damaged: values are lost or in the place of others.");
}

// Whether the record that was scanned has as many values as its entities.
bool VeldP21Reader::has_usual_length(const char* text) {
    // In a combined record each part holds just the values its own entity declares; a simple
    // record holds the inherited ones, too. If B adds one attribute to the two of A, B(...) needs
    // three values, but (A(...)B(...)) needs two and one. An entity that the schema lacks passes,
    // as there is nothing to compare with.
    auto is_usual = [this, combined = *text == '('](Span name) {
        unsigned id = class_of_keyword(name);
        if (id == no_class) return true;
        const Class& of = *m_classes[id];
        auto counts = [&](const Field& field) { return !combined || field.field->declared_by == of.type; };
        auto usual = std::count_if(of.fields.begin(), of.fields.end(), counts);
        return static_cast<std::ptrdiff_t>(list_size(skip(name.end), m_bounds)) == usual;
    };
    return std::all_of(m_scan.names.begin(), m_scan.names.end(), is_usual);
}

// Notes the record that was scanned and makes its object.
void VeldP21Reader::enter(const Head& head, const char* place) {
    // Set before the object is made, since make_object may send messages about this record. m_scan
    // must still hold the scan of this very text.
    m_number = head.number;
    Target target = make_object(head.text);
    VeldObject* object = object_of(target);
    if (m_number < VeldObject::large_number)
        object->m_number = m_number;  // a new design has no register of numbers that would have to learn of it
    else
        object->p21_id(m_number);
    if (!m_number) {
        m_messages.loss(0, head.begin, "No record can have the number %.*s; it gets a new one.",
                        printed(name_end(head.begin + 1) - head.begin), head.begin);
        // A number of 0 has two causes: the file says #0, or the number did not fit. Just the
        // first record with a real zero is remembered.
        if (head.begin[1] == '0' && !m_zero) m_zero = target;  // others are beyond 64 bits
        m_lacks_numbers = true;
    }
    // One at a time: a whole Record would be copied as soon as it is made, for which a processor waits.
    Record& record = m_records.emplace_back();
    record.number = m_number;
    record.target = target;
    record.text = place;
}

// Relies on the names in m_scan. The object is created empty; its attributes are not read here.
Target VeldP21Reader::make_object(const char* text) {
    unsigned id = *text == '(' ? class_of_parts() : class_of_keyword(m_scan.names.front());
    if (id == no_class) return make_text_record({text, m_scan.end});
    const Class& of = *m_classes[id];
    VeldObject* object = made(of.type->creator()(m_section, nullptr, 0));
    // The creator answers the VeldObject within the object, which need not be at its beginning. If
    // it lies 16 bytes in, 16 are taken off, because the offsets of fields count from the
    // beginning.
    return Target(reinterpret_cast<char*>(object) - of.object, id);
}

// The class for a record with several entities; none when there is none for them.
unsigned VeldP21Reader::class_of_parts() {
    std::vector<VeldType*> entities;
    // Entities the schema lacks are passed over, so the class is sought for the others. If none is
    // known, the caller keeps the whole record as text.
    for (Span part : m_scan.names)
        if (unsigned id = class_of_keyword(part); id != no_class) entities.push_back(m_classes[id]->type);
    VeldType* type = entities.empty() ? nullptr : m_names->combination(entities);
    return type ? class_of(type) : no_class;
}

// Keeps the text of a record that the schema has no class for.
Target VeldP21Reader::make_text_record(Span text) {
    unsigned id = class_of(VeldTextRecord::veld_type().operator->());
    VeldTextRecord* record = text_record(text);
    // A name may begin with '!', which is stepped over to find the end of the name but is printed
    // with it.
    const char* end = name_end(text.begin + (*text.begin == '!'));
    if (*text.begin == '(')
        m_messages.warning(m_number, text.begin,
                           "The schema has no class for this combination; the record is kept as text.");
    else
        m_messages.warning(m_number, text.begin, "The schema has no entity %.*s; the record is kept as text.",
                           printed(end - text.begin), text.begin);
    return Target(record, id);
}

VeldTextRecord* VeldP21Reader::text_record(Span text) {
    note_references(text);
    // The text points into the file or a mended copy, so the section's store gets one of its own.
    const char* copy = made(m_store->text(text.begin, text.size()));
    auto* record = made(new (m_section, nullptr) VeldTextRecord);  // last, so that a header's can be hidden
    record->record = copy;
    return record;
}

unsigned VeldP21Reader::class_of_keyword(Span keyword) {
    // Length, beginning and end tell most names apart; of those with up to 16 characters they are all.
    std::size_t size = keyword.size();
    std::uint64_t first = 0, last = 0;
    // Up to 7 characters fit into one number. From 8 on, the first and the last 8 are taken, which
    // overlap below 16: with 10 characters they are 0 to 7 and 2 to 9, so nothing is missed.
    if (size < 8) {
        for (const char* p = keyword.begin; p != keyword.end; ++p) first = first << 8 | static_cast<unsigned char>(*p);
    } else {
        std::memcpy(&first, keyword.begin, 8);
        std::memcpy(&last, keyword.end - 8, 8);
    }
    std::uint64_t hash = (first ^ last * 31 ^ size) * 0x9E3779B97F4A7C15u;
    // The top bits of the product choose the slot, so the index stays below the size given to
    // m_keywords. Each slot holds one name; another with the same hash replaces it, which costs a
    // new search but never gives a wrong class.
    Keyword& met = m_keywords[hash >> (64 - keyword_bits)];
    if (met.first == first && met.last == last && met.text.size() == size &&
        (size <= 16 || std::memcmp(met.text.data(), keyword.begin, size) == 0))
        return met.class_id;
    std::string name(keyword.begin, keyword.end);
    VeldType* type = m_names->entity(name);
    // A name without a class is noted as well, so repeated records of an unknown entity need no
    // new search while the slot is theirs.
    met = {first, last, name, type ? class_of(type) : no_class};
    auto is_called = [&name](const char* known) { return known && veld_strcasecmp(known, name.c_str()) == 0; };
    // The file uses a name that is neither the type's own nor its short one, ignoring case. The
    // mark is set on the class and so holds for all its records.
    if (type && type->domain() && !is_called(type->name()) && !is_called(type->domain()->short_name()))
        m_classes[met.class_id]->hooked = true;
    return met.class_id;
}

unsigned VeldP21Reader::class_of(VeldType* type) {
    // Types can be made while records are read, with an index beyond the table.
    if (type->index() >= m_class_ids.size()) m_class_ids.resize(type->index() + 1, no_class);
    // A reference into the table, valid to the end because nothing below enlarges it.
    unsigned& id = m_class_ids[type->index()];
    if (id != no_class) return id;
    auto made = std::make_unique<Class>();
    made->type = type;
    made->domain = type->domain();
    made->object = type->offset_of(veldtype_VeldObject.raw());
    made->hooked = made->domain && (made->domain->p21_read_attributes || made->domain->p21_write_name);
    made->entities = entities_of(type);
    for (const VeldField& field : type->fields()) {
        // A type may have no prototype; its fields then get '\0' for their blank, as do those
        // whose blank is longer than one character.
        char* prototype = static_cast<char*>(type->prototype_start());
        const char* blank = nullptr;
        if (prototype)
            blank =
                veld_blank(reinterpret_cast<VeldObject*>(prototype + made->object), field, prototype + field.offset);
        const VeldDomain* domain = field.declared_by->domain();
        made->fields.push_back({&field, &shape_of(field.type), field.offset, blank && !blank[1] ? blank[0] : '\0',
                                field.optional || field.redeclared, holds_whole_numbers(made->entities, field),
                                domain ? domain->p21_longest_list : ~0u});
    }
    // The id is the place the class is about to take in m_classes, so it must be set directly
    // before the push_back. Classes are never removed here, and ids stay valid.
    id = static_cast<unsigned>(m_classes.size());
    m_classes.push_back(std::move(made));
    return id;
}

VeldP21Reader::Shape& VeldP21Reader::shape_of(VeldType* type) {
    // Each type has one shape, made at first use and shared by all fields of that type. A list of
    // lists of numbers leads to three: the outer list, the inner one and the number.
    std::unique_ptr<Shape>& shape = m_shapes[type];
    if (!shape) {
        shape = std::make_unique<Shape>();
        shape->type = type;
        shape->kind = type->kind();
        // The shape is in the map before its element is asked for, so a type that leads back to
        // itself finds it there instead of recursing without end.
        Shape& made = *shape;  // the map may move while the element's shape is made
        if (type->aggregate_kind() != VeldAggregateKind::none) made.element = &shape_of(type->element_value());
        return made;
    }
    return *shape;
}
