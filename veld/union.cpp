#include <veld/aggregate.h>
#include <veld/store.h>
#include <veld/union.h>

#include <climits>
#include <cstdlib>

VeldTypePtr& VeldUnion::classType() { return veldtype_VeldUnion; }

VeldDataPtr VeldUnion::slotAddress(VeldAttribute*, unsigned) { return &m_value; }

void VeldUnion::changed() {
    if (!(m_flags & flag_indexed)) return;
    m_flags &= static_cast<std::uint8_t>(~flag_indexed);  // until an index has seen it, it need not be told again
    VeldDesignSection::Store::of(this).selects()->add(this);
}

static VeldKind member_kind(VeldObject* select, unsigned member) {
    const auto& members = select->classType()->variables();
    return member < members.size() ? members[member].type->operator->()->kind() : VeldKind::none;
}

void VeldUnion::drop_text() noexcept {
    if (design_section()) return;
    VeldKind held = member_kind(this, m_member);
    if (held == VeldKind::text || held == VeldKind::binary) std::free(m_value.text);
}

void VeldUnion::member(unsigned member) noexcept {
    // The name that a file gave to a value says more than the member's, and need not be true of another one.
    if (is_noted()) VeldNotes::of(this).forget(this, VeldNotes::keyword_slot());
    if (member == m_member) return;
    drop_text();
    m_member = member;
    m_value = {};
    if (member_kind(this, member) == VeldKind::enumeration) m_value.integer = -1;
}

char VeldUnion::putAttribute(const char* name) {
    unsigned member = classType()->find_variable(name);
    if (member == no_member) return 0;
    this->member(member);
    return 1;
}

void VeldUnion::put(unsigned member, void* value) {
    if (classType()->variables()[member].type->operator->()->aggregate_kind() != VeldAggregateKind::none)
        veld_share_aggregate(value);
    this->member(member);
    veld_store(this, m_value.pointer, value);
    changed();
}

void VeldUnion::put(unsigned member, double value) {
    this->member(member);
    veld_store(this, m_value.real, value);
}

void VeldUnion::put(unsigned member, int value) {
    this->member(member);
    veld_store(this, m_value.integer, value);
}

void VeldUnion::put(unsigned member, char value) {
    this->member(member);
    veld_store(this, m_value.byte, value);
}

void VeldUnion::put(unsigned member, const char* value) {
    char* text = member == m_member ? m_value.text : nullptr;
    veld_update_prim(this, &text, value);  // the value may be the text that changing the member drops
    this->member(member);
    veld_store(this, m_value.text, text);
}

void* VeldUnion::other_reference(VeldTypePtr& type) {
    VeldKind held = member_kind(this, m_member);
    if (held != VeldKind::object && held != VeldKind::select && held != VeldKind::objects) return nullptr;
    void* part = veld_reference(this, m_value.pointer);
    if (!part) return nullptr;
    VeldType* member = classType()->variables()[m_member].type->operator->();
    return veld_cast(member->address()(part), type);
}

double VeldUnion::other_number() {
    switch (member_kind(this, m_member)) {
        case VeldKind::real:
            return m_value.real;
        case VeldKind::integer:
            return m_value.integer;
        default:
            return 0;
    }
}

int VeldUnion::other_integer() {
    double number = other_number();
    return number >= INT_MIN && number <= INT_MAX ? static_cast<int>(number) : 0;
}

char VeldUnion::other_byte() {
    VeldKind held = member_kind(this, m_member);
    return held == VeldKind::boolean || held == VeldKind::logical ? m_value.byte : 0;
}

char* VeldUnion::other_text() {
    VeldKind held = member_kind(this, m_member);
    return held == VeldKind::text || held == VeldKind::binary ? m_value.text : nullptr;
}
