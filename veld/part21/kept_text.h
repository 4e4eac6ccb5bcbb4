// Texts that the reader kept because nothing could be made of them.
#pragma once

#include <veld/part21/messages.h>
#include <veld/part21/output.h>
#include <veld/store.h>

namespace p21 {

// Writes them again, with an eye on the records that they refer to.
class KeptTexts {
public:
    KeptTexts(VeldDesign* design, Output& output, Messages& messages)
        : m_design(design), m_output(output), m_messages(messages) {}

    // Whether a text has numbers in it that mean records of another file.
    bool refers_elsewhere(const char* text, VeldObject* owner) const;

    // As a part of the record with that number. References to what was deleted meanwhile become '$'.
    void write(Span text, std::uint64_t record);

private:
    VeldDesign* m_design;
    Output& m_output;
    Messages& m_messages;
};

}  // namespace p21
