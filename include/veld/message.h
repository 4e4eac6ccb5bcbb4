// Messages to people.
#pragma once

#include <veld/api.h>

#include <cstdarg>
#include <functional>

enum class VeldSeverity : unsigned char { note, warning, error };

struct VeldMessage {
    VeldSeverity severity;
    const char* text;        // reaches people as one line without control characters
    const char* file;        // by the name that the program gave; null when it concerns none
    std::uint64_t line;      // 0 when unknown
    std::uint64_t instance;  // the record's instance number, 0 when it concerns none
};

// Where messages go instead of standard error; an empty handler brings that back. A handler must not throw.
VELD_API void veld_on_message(std::function<void(const VeldMessage&)> handler);
VELD_API void veld_send(const VeldMessage& message);
VELD_API std::uint64_t veld_sent(VeldSeverity severity);  // by this thread so far

// A message of the runtime that can be switched off.
struct VeldErrorEntry {
    unsigned number;
    const char* text;  // printf-style
    bool enabled;
};
inline constexpr unsigned veld_error_design_not_found = 1064;

#if defined(__GNUC__)
#define VELD_PRINTF(text, arguments) __attribute__((format(printf, text, arguments)))
#else
#define VELD_PRINTF(text, arguments)
#endif

class VELD_API VeldErrorContext {
public:
    void error(const char* format, ...) VELD_PRINTF(2, 3);
    VeldErrorEntry* find_error(unsigned number);
    void verror(const char* format, std::va_list arguments);
    // Reports an entry unless it is switched off.
    void report(VeldErrorEntry* entry, const char* argument);
};

VELD_API VeldErrorContext* veld_ec();
VELD_API VeldErrorContext* veld_io_ec();
VELD_API void veld_error_disable(VeldErrorEntry* entry);
