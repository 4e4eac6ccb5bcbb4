/*
 * Brings messages to one installed handler, or to stderr when there is none. An error starts in
 * VeldErrorContext as a format with arguments, becomes a string in formatted, and ends in
 * veld_send, which counts it, makes it one line and passes it on. The handler and the table of
 * errors are shared by the threads, while the counts belong to the thread that sends.
 */
#include <veld/message.h>

#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>

namespace {

using Handler = std::function<void(const VeldMessage&)>;

// Lies on the heap and is not deleted, so that a message sent while static objects are destroyed
// still finds it.
std::shared_ptr<Handler>& handler() {
    static auto* installed = new std::shared_ptr<Handler>();
    return *installed;
}

std::string formatted(const char* format, std::va_list arguments) {
    std::va_list again;
    va_copy(again, arguments);
    // Measuring uses up an argument list, hence the copy. For "a%d" with 7 the length is 2, the
    // string gets 3 bytes to hold the closing null, and pop_back leaves "a7".
    int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length < 0) return format;
    std::string text(static_cast<std::size_t>(length) + 1, '\0');
    std::vsnprintf(text.data(), text.size(), format, arguments);
    text.pop_back();
    while (!text.empty() && text.back() == '\n') text.pop_back();
    return text;
}

// What people read is one line, whatever it quotes: a name could write others into a log. Cuts off what has no room.
template <std::size_t room> void one_line(const char* text, char (&line)[room]) {
    std::snprintf(line, room, "%s", text);
    // text[end] is the first byte without room. With room for 4, "ab" and a three-byte character
    // leave "ab" and one byte of it; text[3] continues that character, so the byte goes too. Text
    // that fits has its null there, and the loop does not start.
    for (std::size_t end = std::strlen(line); end && (text[end] & 0xC0) == 0x80;)
        line[--end] = '\0';  // whole characters
    auto replace = [](char*& c, std::size_t length, char by) {
        std::memset(c, by, length);
        c += length;
    };
    for (char* c = line; *c;) {
        if (*c >= '\t' && *c <= '\r')
            replace(c, 1, ' ');
        else if ((*c > 0 && *c < ' ') || *c == 0x7F)
            replace(c, 1, '?');
        else if (*c == '\xC2' && (c[1] & 0xE0) == 0x80)  // other control characters, in UTF-8
            replace(c, 2, '?');
        else if (std::strncmp(c, "\xE2\x80\xA8", 3) == 0 || std::strncmp(c, "\xE2\x80\xA9", 3) == 0)
            replace(c, 3, ' ');  // ends a line or paragraph
        else
            ++c;
    }
}

thread_local std::uint64_t sent[3];  // by severity

VeldErrorEntry entries[] = {{veld_error_design_not_found, "There is no design \"%s\" in the workspace.", true}};

}  // namespace

// An empty function brings the messages back to stderr.
void veld_on_message(Handler installed) {
    handler() = installed ? std::make_shared<Handler>(std::move(installed)) : nullptr;
}

std::uint64_t veld_sent(VeldSeverity severity) { return sent[static_cast<int>(severity)]; }

// Takes no memory, for that may be what the message is about.
void veld_send(const VeldMessage& message) {
    // Counts before the handler runs, so a message counts even if the handler throws.
    ++sent[static_cast<int>(message.severity)];
    char text[4000], file[4000];
    one_line(message.text, text);
    try {
        if (auto current = handler())  // a copy: it may install another
            return (*current)({message.severity, text, message.file, message.line, message.instance});
    } catch (const std::bad_alloc&) {  // the handler's; at least it is said
    }
    static const char* const severities[] = {"note", "warning", "error"};
    // The largest number has 20 digits: with "#", ": " and the closing null that makes exactly 24
    // bytes.
    char line[24] = "", instance[24] = "";
    if (message.line) std::snprintf(line, sizeof line, ":%" PRIu64, message.line);
    if (message.instance) std::snprintf(instance, sizeof instance, "#%" PRIu64 ": ", message.instance);
    one_line(message.file ? message.file : "", file);
    std::fprintf(stderr, "%s%s%s%s%s: %s\n", file, line, *file || *line ? ": " : "", instance,
                 severities[static_cast<int>(message.severity)], text);
}

void VeldErrorContext::error(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    verror(format, arguments);
    va_end(arguments);
}

void VeldErrorContext::verror(const char* format, std::va_list arguments) {
    veld_send({VeldSeverity::error, formatted(format, arguments).c_str(), nullptr, 0, 0});
}

// Points into the shared table, so disabling the entry holds for both contexts. An unknown number
// gives null, which report and veld_error_disable accept.
VeldErrorEntry* VeldErrorContext::find_error(unsigned number) {
    for (VeldErrorEntry& entry : entries)
        if (entry.number == number) return &entry;
    return nullptr;
}

void VeldErrorContext::report(VeldErrorEntry* entry, const char* argument) {
    if (entry && entry->enabled) error(entry->text, argument);
}

void veld_error_disable(VeldErrorEntry* entry) {
    if (entry && entry->enabled) entry->enabled = false;  // several threads may do so again and again
}

VeldErrorContext* veld_ec() {
    static VeldErrorContext context;
    return &context;
}

VeldErrorContext* veld_io_ec() {
    static VeldErrorContext context;
    return &context;
}
