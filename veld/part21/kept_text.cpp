#include <veld/part21/kept_text.h>

#include <veld/part21/number.h>

#include <algorithm>

namespace p21 {

void KeptTexts::write(Span text, VeldObject* owner, std::uint64_t record) {
    VeldDesign* source = owner->design();
    const char* p = text.begin;
    while ((p = next_reference(p, text.end)) != text.end) {
        const char* reference = p++;
        std::uint64_t number;
        if (!read_number(p, number)) continue;
        VeldObject* object = nullptr;
        if (source) {
            auto& known = source->state().kept_references;
            auto found = std::lower_bound(known.begin(), known.end(), number,
                                          [](const auto& entry, std::uint64_t its) { return entry.number < its; });
            if (found != known.end() && found->number == number) object = found->object;
        }
        if (!object && source == m_design) continue;  // the file had no such record either
        std::uint64_t written = veld_is_object(object) ? m_numbers.of(object) : 0;
        if (written == number) continue;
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
