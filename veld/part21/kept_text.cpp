#include <veld/part21/kept_text.h>

namespace p21 {

bool KeptTexts::refers_elsewhere(const char* text, VeldObject* owner) const {
    const char* end = text + std::strlen(text);
    return VeldDesignSection::of(owner) != m_design->dflt_section() && next_reference(text, end) != end;
}

void KeptTexts::write(Span text, std::uint64_t record) {
    const auto& deleted = m_design->state().deleted_numbers;
    for (const char* p = text.begin; !deleted.empty() && (p = next_reference(p, text.end)) != text.end;) {
        const char* reference = p++;
        std::uint64_t number;
        if (!read_number(p, number) || !deleted.count(number) || m_design->findObject(number)) continue;
        m_output.put(text.begin, static_cast<std::size_t>(reference - text.begin));
        m_output.put('$');
        text.begin = p;
        m_messages.report().lossy = true;
        m_messages.error(record, nullptr, "A value that was kept as text refers to #%llu, which was deleted.",
                         static_cast<unsigned long long>(number));
    }
    m_output.put(text.begin, text.size());
}

}  // namespace p21
