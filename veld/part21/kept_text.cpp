/*
 * Follows the references in kept texts to the objects they meant at reading time and writes the
 * texts with the numbers that those objects have now. The lookup goes through kept_references in
 * the state of the owner's design. Deleted objects are still found there, and veld_is_object()
 * tells them from living ones, so a deleted target can be reported differently from one that never
 * existed.
 */
#include <veld/part21/kept_text.h>

#include <veld/part21/numerals.h>

#include <algorithm>

namespace p21 {

// What a reference in a text of that design meant when it was read, deleted or not.
static VeldObject* meant(VeldDesign* source, std::uint64_t number) {
    if (!source) return nullptr;
    auto& known = source->state().kept_references;
    // The search halves the table, so kept_references has to be sorted by number.
    auto found = std::lower_bound(known.begin(), known.end(), number,
                                  [](const auto& entry, std::uint64_t its) { return entry.number < its; });
    return found != known.end() && found->number == number ? found->object : nullptr;
}

std::vector<VeldObject*> references_in(const char* text, VeldObject* owner) {
    std::vector<VeldObject*> found;
    const char* end = text + std::strlen(text);
    for (const char* p = text; (p = next_reference(p, end)) != end;) {
        std::uint64_t number;
        // The step over '#' comes first, so the loop moves on even where no number follows. An
        // object that is referred to twice is listed twice.
        VeldObject* object = read_number(++p, number) ? meant(owner->design(), number) : nullptr;
        if (veld_is_object(object)) found.push_back(object);
    }
    return found;
}

bool KeptTexts::is_gone(const char* text, VeldObject* owner) {
    std::uint64_t number;
    // "#12" alone passes; "#12,#13" does not, as something follows the number.
    if (*text++ != '#' || !read_number(text, number) || *text) return false;
    VeldObject* object = meant(owner->design(), number);
    return object && !veld_is_object(object);
}

void KeptTexts::write(Span text, VeldObject* owner, std::uint64_t record) {
    // What looks like a record in a comment or at the beginning of a line could be taken for one.
    std::string plain;
    if (next_record(text.begin, text.end) != text.end) {
        plain = without_layout(text);
        // From here on the text lies in `plain`, which therefore has to live until the last put().
        text = {plain.data(), trimmed(plain.data(), plain.data() + plain.size())};
    }
    VeldDesign* source = owner->design();
    const char* p = text.begin;
    while ((p = next_reference(p, text.end)) != text.end) {
        const char* reference = p++;
        std::uint64_t number;
        if (!read_number(p, number)) continue;
        VeldObject* object = meant(source, number);
        if (!object && source == m_design) continue;  // the file had no such record either
        std::uint64_t written = veld_is_object(object) ? m_numbers.of(object) : 0;
        if (written == number) continue;
        // text.begin marks what is not written yet. If in "(#5,#7)" only 7 becomes 9, #5 is passed
        // over, then "(#5," goes out, then "#9", and the put() after the loop writes ")".
        m_output.put(text.begin, static_cast<std::size_t>(reference - text.begin));
        text.begin = p;
        if (written) {
            char* out = m_output.room(longest_number);
            *out++ = '#';
            m_output.written(write_integer(out, written));
            continue;
        }
        m_output.put('$');
        m_messages.loss(record, nullptr,
                        object ? "A value that was kept as text refers to #%llu, which was deleted."
                               : "A value that was kept as text refers to #%llu, which its file did not have.",
                        static_cast<unsigned long long>(number));
    }
    m_output.put(text.begin, text.size());
}

}  // namespace p21
