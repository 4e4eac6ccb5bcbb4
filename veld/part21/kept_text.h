// Texts that the reader kept because nothing could be made of them.
#pragma once

#include <veld/part21/messages.h>
#include <veld/part21/numbering.h>
#include <veld/part21/output.h>

namespace p21 {

// The objects that the owner's text meant when it was read, without those that were deleted.
std::vector<VeldObject*> references_in(const char* text, VeldObject* owner);

// Writes them again. Their references follow the objects that they meant when they were read.
class KeptTexts {
public:
    KeptTexts(VeldDesign* design, Numbering& numbers, Output& output, Messages& messages)
        : m_design(design), m_numbers(numbers), m_output(output), m_messages(messages) {}

    // The owner is the object that has the text, the record the one that it becomes a part of.
    void write(Span text, VeldObject* owner, std::uint64_t record);
    void write(const char* text, VeldObject* owner, std::uint64_t record) {
        write({text, text + std::strlen(text)}, owner, record);
    }
    // Whether the text is nothing but a reference to what was deleted.
    static bool is_gone(const char* text, VeldObject* owner);

private:
    VeldDesign* m_design;
    Numbering& m_numbers;
    Output& m_output;
    Messages& m_messages;
};

}  // namespace p21
