// Selects: an object that holds at most one of several members.
#pragma once

#include <veld/object.h>

class VELD_API VeldUnion : public VeldObject {
public:
    VeldUnion() noexcept : m_value{} {}

    VeldTypePtr& classType() override;
    VeldDataPtr slotAddress(VeldAttribute* attribute, unsigned index) override;
    VELD_TYPE(VeldUnion)

    // Makes the member of that name ("_length_measure") the current one; 0 when the select has no such member.
    // A change of member clears the value.
    char putAttribute(const char* name);

    static constexpr unsigned no_member = ~0u;
    // Position of the current member among the type's variables.
    unsigned member() const noexcept { return m_member; }
    void member(unsigned member) noexcept;

    void changed();  // it has got another object: indexes may not know that yet

protected:
    // What the accessors of generated selects call, with the member's position.
    char holds(unsigned member) const noexcept { return m_member == member; }

    template <class T> T* reference(unsigned member) { return reference<T>(member, T::veld_type()); }
    template <class T> T* reference(unsigned member, VeldTypePtr& type) {  // T may be declared only
        if (m_member != member) return static_cast<T*>(other_reference(type));
        if (veld_is_object(m_value.pointer)) return static_cast<T*>(m_value.pointer);
        if (reinterpret_cast<std::uintptr_t>(m_value.pointer) != veld_unresolved) return nullptr;
        return veld_access_object(this, &m_value.pointer) ? static_cast<T*>(m_value.pointer) : nullptr;
    }
    double real(unsigned member) { return m_member == member ? m_value.real : other_number(); }
    int integer(unsigned member) { return m_member == member ? m_value.integer : other_integer(); }
    char byte(unsigned member) { return m_member == member ? m_value.byte : static_cast<char>(other_byte()); }
    char* text(unsigned member) { return m_member == member ? m_value.text : other_text(); }
    int enumeration(unsigned member) { return m_member == member ? m_value.integer : -1; }

    void drop_text() noexcept;  // of a select outside all designs

    void put(unsigned member, void* value);
    void put(unsigned member, double value);
    void put(unsigned member, int value);
    void put(unsigned member, char value);
    void put(unsigned member, const char* value);

private:
    friend class VeldElementIndex;
    friend struct VeldMemberPath;
    friend class VeldP21Reader;
    friend class VeldP21Emitter;

    // A member that is not held: its value as far as the one that is held has it, else null or 0.
    void* other_reference(VeldTypePtr& type);
    double other_number();
    int other_integer();
    char other_byte();
    char* other_text();

    union Value {
        void* pointer;
        char* text;
        double real;
        int integer;
        char byte;
    } m_value;
    unsigned m_member = no_member;
};
