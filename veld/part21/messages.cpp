/*
 * Counts errors and warnings for the report and sends them on, but of each kind no more than
 * `shown`. A kind is a format, whatever values are filled in. The public methods format through
 * fill_in(), which passes the text to send(); beyond the limit that keeps only the latest text,
 * and the destructor sums up the rest. Line numbers are counted from the place last asked for, not
 * from the beginning of the file.
 */
#include <veld/part21/messages.h>

#include <veld/part21/text.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>

namespace p21 {

Messages::~Messages() {
    for (auto& [format, kind] : m_kinds) {
        if (kind.count <= shown) continue;
        char text[600];
        std::snprintf(text, sizeof text, "And %" PRIu64 " more of this kind, the last: %s", kind.count - shown,
                      kind.last.c_str());
        veld_send({kind.severity, text, m_file, 0, 0});
    }
}

void Messages::error(std::uint64_t instance, const char* place, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    fill_in(VeldSeverity::error, instance, place, format, arguments);
    va_end(arguments);
}

void Messages::loss(std::uint64_t instance, const char* place, const char* format, ...) {
    // A loss is an error that also marks the whole report as lossy.
    m_report.lossy = true;
    std::va_list arguments;
    va_start(arguments, format);
    fill_in(VeldSeverity::error, instance, place, format, arguments);
    va_end(arguments);
}

void Messages::warning(std::uint64_t instance, const char* place, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    fill_in(VeldSeverity::warning, instance, place, format, arguments);
    va_end(arguments);
}

void Messages::fill_in(VeldSeverity severity, std::uint64_t instance, const char* place, const char* format,
                       std::va_list arguments) {
    // A text of more than 499 bytes is cut, perhaps inside a character, so make_utf8() runs on
    // what is left.
    char text[500];
    std::vsnprintf(text, sizeof text, format, arguments);
    make_utf8(text);
    send(severity, instance, place, format, text);
}

void Messages::send(VeldSeverity severity, std::uint64_t instance, const char* place, const char* kind,
                    const char* text) {
    ++(severity == VeldSeverity::error ? m_report.errors : m_report.warnings);
    Kind& known = m_kinds[kind];
    known.severity = severity;
    // The line is looked up only for messages that are sent, so those beyond the limit cost no
    // counting.
    if (++known.count <= shown)
        veld_send({severity, text, m_file, place ? line_of(place) : 0, instance});
    else
        known.last = (instance ? "#" + std::to_string(instance) + ": " : "") + text;
}

// Like std::count, but with sums of one byte, of which a processor adds many at once.
static std::uint64_t count(const char* p, const char* end, char wanted) {
    std::uint64_t all = 0;
    while (p != end) {
        unsigned char some = 0;
        // At most 255 bytes are taken at once, so the small sum cannot overflow even if all of
        // them match: 600 bytes go as 255, 255 and 90.
        for (const char* stop = p + std::min<std::ptrdiff_t>(end - p, 255); p != stop; ++p) some += *p == wanted;
        all += some;
    }
    return all;
}

std::uint64_t Messages::line_of(const char* place) {
    if (place < m_text.begin || place > m_text.end) return m_line;  // in a value that was put together
    if (!m_break) {
        // Very old files have lines that end with a carriage return alone.
        bool has_feeds = std::memchr(m_text.begin, '\n', m_text.size()) != nullptr;
        m_break = has_feeds ? '\n' : '\r';
    }
    auto [first, last] = std::minmax(m_place, place);
    std::uint64_t lines = count(first, last, m_break);
    m_line = place == last ? m_line + lines : m_line - lines;
    m_place = place;
    return m_line;
}

}  // namespace p21
