// Texts and comparisons.
#pragma once

#include <veld/api.h>

#include <string>

// A text of one's own that can be put together and changed.
class VELD_API VeldStringObject {
public:
    VeldStringObject(const char* text = nullptr);
    char* stop_sharing();  // the text itself, to be changed in place; null when there is none
    VeldStringObject& copy(const char* text);
    VeldStringObject& cat(const char* text);
    const char* text() const { return m_set ? m_text.c_str() : nullptr; }
    operator const char*() const { return text(); }

private:
    std::string m_text;
    bool m_set = false;
};

// Letters are those of ASCII, whatever the locale.
inline char veld_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
inline char veld_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
VELD_API int veld_strcasecmp(const char* a, const char* b);
VELD_API char* veld_strtoupper(char* text);

// 0 when two schema names of a file header mean the same schema: what stands before an object identifier in
// braces is compared, without regard to case and surrounding blanks.
VELD_API int veld_p21_schema_name_cmp(const char* a, const char* b);
