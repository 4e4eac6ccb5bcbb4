// Messages about one exchange file.
#pragma once

#include <veld/message.h>
#include <veld/part21.h>
#include <veld/part21/scan.h>

#include <cstdarg>
#include <map>
#include <string>

namespace p21 {

// Sends the first messages of each kind, and a sum of the others at the end; the report counts all of them.
class Messages {
public:
    Messages(const char* file, VeldP21Report& report, Span text = {})
        : m_file(file), m_report(report), m_text(text), m_place(text.begin) {}
    ~Messages();
    Messages(const Messages&) = delete;
    Messages& operator=(const Messages&) = delete;

    // A message's kind is its format. The place is where in the text it happened, or null.
    void error(std::uint64_t instance, const char* place, const char* format, ...) VELD_PRINTF(4, 5);
    // An error that costs something of the file or design.
    void loss(std::uint64_t instance, const char* place, const char* format, ...) VELD_PRINTF(4, 5);
    void warning(std::uint64_t instance, const char* place, const char* format, ...) VELD_PRINTF(4, 5);
    // A sentence that stands as it is, and is a kind of its own.
    void tell(VeldSeverity severity, std::uint64_t instance, const char* place, const char* sentence) {
        send(severity, instance, place, sentence, sentence);
    }

    // The text before the place is about to go.
    void forget_before(const char* place) {
        if (m_place < place) line_of(place);
    }
    // What follows is about a text that was put together from the one here.
    void come_to(const char* place) { line_of(place); }

    VeldP21Report& report() { return m_report; }

private:
    struct Kind {
        VeldSeverity severity;
        std::uint64_t count = 0;
        std::string last;
    };
    void fill_in(VeldSeverity severity, std::uint64_t instance, const char* place, const char* format,
                 std::va_list arguments);
    void send(VeldSeverity severity, std::uint64_t instance, const char* place, const char* kind, const char* text);
    std::uint64_t line_of(const char* place);

    static constexpr std::uint64_t shown = 20;

    const char* m_file;
    VeldP21Report& m_report;
    Span m_text;
    const char* m_place;  // the place whose line was asked for last
    std::uint64_t m_line = 1;
    char m_break = '\0';  // what ends a line
    std::map<const char*, Kind> m_kinds;
};

}  // namespace p21
