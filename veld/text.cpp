/*
 * Holds text that can be unset as well as empty, and compares names without regard to case. The
 * string object keeps its own copy, but lets callers write into that buffer, which appending has
 * to allow for.
 */
#include <veld/text.h>

#include <cstring>
#include <string_view>

namespace {

bool blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

std::string_view schema_name(const char* text) {
    std::string_view name(text, std::strcspn(text, "{"));
    while (!name.empty() && blank(name.front())) name.remove_prefix(1);
    while (!name.empty() && blank(name.back())) name.remove_suffix(1);
    return name;
}

}  // namespace

VeldStringObject::VeldStringObject(const char* text) { copy(text); }

// A NUL written through this pointer leaves the stored length too large until cat() measures
// again.
char* VeldStringObject::stop_sharing() { return m_set ? m_text.data() : nullptr; }

VeldStringObject& VeldStringObject::copy(const char* text) {
    m_set = text != nullptr;
    std::string copied(text ? text : "");  // the text may be our own
    m_text.swap(copied);
    return *this;
}

VeldStringObject& VeldStringObject::cat(const char* text) {
    if (text) {
        m_text.resize(std::strlen(m_text.c_str()));  // it may have been shortened in place
        m_text += text;
        m_set = true;
    }
    return *this;
}

// If b ends first, its NUL differs from the character in a and stops the loop. Neither may be
// null.
int veld_strcasecmp(const char* a, const char* b) {
    while (*a && veld_lower(*a) == veld_lower(*b)) ++a, ++b;
    return static_cast<unsigned char>(veld_lower(*a)) - static_cast<unsigned char>(veld_lower(*b));
}

char* veld_strtoupper(char* text) {
    for (char* c = text; c && *c; ++c) *c = veld_upper(*c);
    return text;
}

// Only what precedes a brace counts, without outer blanks: "Veld_A {1 0}" equals "veld_a". If one
// name begins the other, the shorter comes first.
int veld_p21_schema_name_cmp(const char* a, const char* b) {
    std::string_view left = schema_name(a), right = schema_name(b);
    for (std::size_t i = 0; i < left.size() && i < right.size(); ++i)
        if (int difference = veld_lower(left[i]) - veld_lower(right[i])) return difference;
    return left.size() == right.size() ? 0 : left.size() < right.size() ? -1 : 1;
}
