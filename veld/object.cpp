#include <veld/store.h>
#include <veld/union.h>

#include <atomic>

void* VeldObject::_address() { return dynamic_cast<void*>(this); }
VeldTypePtr& VeldObject::classType() { return veldtype_VeldObject; }
char VeldObject::size(unsigned, int) { return 0; }
unsigned VeldObject::size() { return 0; }
unsigned VeldObject::recordSize() { return classType()->size(); }
unsigned VeldObject::recordCount() { return 1; }
void VeldObject::activate() {}
VeldDataPtr VeldObject::slotAddress(VeldAttribute*, unsigned) { return {}; }

VeldTypePtr& VeldObject::slotType(VeldAttribute* attribute, unsigned) {
    VeldType* owner = attribute ? attribute->owner() : nullptr;
    VeldTypePtr* type = owner ? owner->variables()[attribute->variable()].type : nullptr;
    return type ? *type : veldtype_VeldObject;
}

VeldObject::~VeldObject() {
    if (is_annexed()) VeldAnnexes::of(this).forget(this);
    forget_notes();
}

void VeldObject::forget_notes() noexcept {
    constexpr std::uint8_t kept = flag_noted | flag_managed;
    if (!(m_flags & kept)) return;
    m_flags &= static_cast<std::uint8_t>(~kept);
    VeldNotes::of(this).forget_all(this);
}

void* VeldObject::operator new(std::size_t size) { return ::operator new(size); }

void VeldObject::operator delete(void* start, std::size_t size) noexcept {
    if (VeldDesignSection::of(start))
        std::memset(start, 0, size);
    else
        ::operator delete(start);
}

VeldDesignSection* VeldObject::design_section() {
    VeldDesignSection* section = VeldDesignSection::of(this);
    return section && section->design() ? section : nullptr;
}

VeldDesign* VeldObject::design() {
    VeldDesignSection* section = VeldDesignSection::of(this);
    return section ? section->design() : dynamic_cast<VeldDesign*>(this);
}

bool VeldObject::isDesign() { return dynamic_cast<VeldDesign*>(this) != nullptr; }

std::uint64_t VeldObject::noted_number() const noexcept {
    if (auto* owner = VeldAnnexes::owner_of(const_cast<VeldObject*>(this)); owner != this) return owner->p21_id();
    const VeldNotes::Note* note = VeldNotes::of(this).find(this, VeldNotes::number_slot());
    return note ? note->number : large_number;
}

void VeldObject::p21_id(std::uint64_t number) {
    if (VeldObject* owner = VeldAnnexes::owner_of(this); owner != this) return owner->p21_id(number);
    if (number >= large_number) {
        VeldNotes::Note note{VeldNotes::Kind::number};
        note.number = number;
        VeldNotes::of(this).put(this, VeldNotes::number_slot(), note);
        m_number = large_number;
    } else {
        m_number = number;
    }
    if (auto* annexes = VeldAnnexes::annexes_of(this))
        for (auto& annex : *annexes) annex.object->m_number = m_number;
    VeldDesignSection* section = VeldDesignSection::of(this);
    if (!section || !section->design()) return;
    VeldDesign::State& state = section->design()->state();
    state.last_in_order = 0;
    // Until somebody asks, the entity objects themselves are the register.
    if (state.numbered || classType()->kind() != VeldKind::object) state.numbers[number] = this;
}

VeldAttribute* VeldObject::getAttribute(const char* name) {
    VeldType* type = classType().operator->();
    if (type->kind() == VeldKind::select) {
        unsigned member = name ? type->find_variable(name) : static_cast<VeldUnion*>(this)->member();
        return type->attribute(member);
    }
    if (!name) return type->aggregate_kind() == VeldAggregateKind::none ? nullptr : type->attribute(0);
    const VeldField* field = type->field(name);
    return field ? field->declared_by->attribute(field->index) : nullptr;
}

namespace {

struct Slot {
    const VeldField* field = nullptr;
    void* address = nullptr;
};

Slot slot_of(VeldObject* object, const char* name) {
    const VeldField* field = name ? object->classType()->field(name) : nullptr;
    if (!field) return {};
    return {field, static_cast<char*>(object->_address()) + field->offset};
}

bool is_reference(VeldKind kind) {
    return kind == VeldKind::object || kind == VeldKind::select || kind == VeldKind::objects ||
           kind == VeldKind::enumerations || kind == VeldKind::values;
}

}  // namespace

char VeldObject::putObject(VeldObject* value, const char* attribute, unsigned) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field || !is_reference(slot.field->kind)) return 0;
    void* part = value ? veld_cast(value, slot.field->type->pointer()) : nullptr;
    if (value && !part) return 0;
    veld_store(this, *static_cast<void**>(slot.address), part);
    return 1;
}

char VeldObject::putObject(VeldObject* value, unsigned index) {
    VeldType* type = classType().operator->();
    if (type->kind() != VeldKind::objects) return 0;
    void* part = value ? veld_cast(value, slotType(nullptr, index)) : nullptr;
    if (value && !part) return 0;
    return static_cast<VeldAggregate*>(this)->_put(part, slotType(nullptr, index), index);
}

char VeldObject::putString(const char* value, const char* attribute, unsigned) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field || (slot.field->kind != VeldKind::text && slot.field->kind != VeldKind::binary)) return 0;
    veld_update_prim(this, static_cast<char**>(slot.address), value);
    return 1;
}

char VeldObject::putString(const char* value, unsigned index) {
    VeldType* type = classType().operator->();
    if (type->kind() != VeldKind::values || type->element()->kind() != VeldKind::text) return 0;
    if (type->aggregate_kind() == VeldAggregateKind::set && static_cast<SetOfString*>(this)->contains(value)) return 1;
    return static_cast<VeldAggregate*>(this)->put_text(index, value);
}

VeldObject* VeldObject::getObject(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field || !is_reference(slot.field->kind)) return nullptr;
    if (slot.field->type->aggregate_kind() != VeldAggregateKind::none)
        return veld_aggregate(this, *static_cast<VeldAggregate**>(slot.address), slot.field->type->pointer());
    void* part = veld_reference(this, *static_cast<void**>(slot.address));
    return part ? slot.field->type->address()(part) : nullptr;
}

VeldObject* VeldObject::objectAt(unsigned index) {
    VeldType* type = classType().operator->();
    VeldType* held = nullptr;
    void* slot = nullptr;
    if (type->kind() == VeldKind::select) {
        auto* select = static_cast<VeldUnion*>(this);
        if (index || select->member() >= type->variables().size()) return nullptr;
        held = type->variables()[select->member()].type->operator->();
        slot = select->slotAddress(nullptr, 0).address();
    } else if (type->aggregate_kind() != VeldAggregateKind::none) {
        if (index >= size()) return nullptr;
        held = type->element();
        slot = slotAddress(nullptr, index).address();
    } else if (index < type->fields().size()) {
        held = type->fields()[index].type;
        slot = static_cast<char*>(_address()) + type->fields()[index].offset;
    }
    if (!held || !is_reference(held->kind())) return nullptr;
    void* part = veld_reference(this, *static_cast<void**>(slot));
    return part ? held->address()(part) : nullptr;
}

const char* VeldObject::getString(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field || (slot.field->kind != VeldKind::text && slot.field->kind != VeldKind::binary)) return nullptr;
    return *static_cast<char**>(slot.address);
}

bool VeldObject::has_value(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    return slot.field && !veld_blank(this, *slot.field, slot.address);
}

void VeldObject::clear_value(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field) return;
    modified();
    veld_keep_text(this, *slot.field, slot.address, slot.field->redeclared ? "*" : "$", 1);
}

void VeldObject::add_manager(VeldManager* manager) {
    if (manager) VeldNotes::of(this).add_manager(this, manager);
}

VeldManager* VeldObject::find_manager(unsigned type) {
    return m_flags & flag_managed ? VeldNotes::of(this).find_manager(this, type) : nullptr;
}

VeldTypePtr& VeldStructure::classType() { return veldtype_VeldStructure; }

VeldDataPtr VeldStructure::slotAddress(VeldAttribute* attribute, unsigned) {
    VeldType* owner = attribute ? attribute->owner() : nullptr;
    if (!owner) return {};
    VeldType* type = classType().operator->();
    unsigned part = type == owner ? 0 : type->offset_of(owner);
    if (part == VeldType::absent) return {};
    return static_cast<char*>(_address()) + part + owner->variables()[attribute->variable()].offset;
}

VeldManager::~VeldManager() = default;

unsigned VeldManager::new_manager_type() {
    static std::atomic<unsigned> last{0};
    return ++last;
}

void veld_delete(VeldObject* object) {
    if (!veld_is_object(object)) return;  // deleted before
    if (auto* design = dynamic_cast<VeldDesign*>(object)) return VELD.closeDesign(design);
    delete VeldAnnexes::owner_of(object);
}

void* veld_cast(VeldObject* object, VeldTypePtr& type) {
    if (!veld_is_object(object)) return nullptr;
    VeldType* of = object->classType().operator->();
    unsigned part = of == type.raw() ? 0 : of->offset_of(type.raw());
    if (part != VeldType::absent) return static_cast<char*>(object->_address()) + part;
    return object->is_annexed() ? VeldAnnexes::cast(object, type) : nullptr;
}

void veld_update_prim(VeldObject* owner, double* slot, double value) { veld_store_optional(owner, *slot, value); }
void veld_update_prim(VeldObject* owner, int* slot, int value) { veld_store_optional(owner, *slot, value); }
void veld_update_prim(VeldObject* owner, char* slot, char value) { veld_store_optional(owner, *slot, value); }

void veld_defer_object(VeldObject* owner, void* slot, VeldTypePtr& type, std::uint64_t number) {
    VeldNotes::Note note{VeldNotes::Kind::pending};
    note.number = number;
    note.type = &type;
    VeldNotes::of(owner).put(owner, slot, note);
    if (VeldDesign* design = owner->design()) design->state().awaited_numbers.push_back(number);
    *static_cast<std::uintptr_t*>(slot) = veld_unresolved;
}

void* veld_access_object(VeldObject* owner, void* slot) {
    VeldNotes& notes = VeldNotes::of(owner);
    const VeldNotes::Note* note = notes.find(owner, slot);
    VeldDesign* design = owner->design();
    if (!note || note->kind != VeldNotes::Kind::pending || !design) return nullptr;
    VeldObject* object = design->findObject(note->number);
    void* part = object ? veld_cast(object, *note->type) : nullptr;
    if (!part) return nullptr;
    *static_cast<void**>(slot) = part;
    notes.forget(owner, slot);
    if (owner->classType()->aggregate_kind() != VeldAggregateKind::none) static_cast<VeldAggregate*>(owner)->moved();
    return part;
}

void* veld_make_aggregate(VeldObject* owner, void* slot, VeldTypePtr& type) {
    void*& held = *static_cast<void**>(slot);
    VeldObject* made = type->creator()(owner->design_section(), nullptr, 0);
    owner->modified();
    if (made) static_cast<VeldAggregate*>(made)->make_provisional(VeldRemnant::at(held) ? held : nullptr);
    held = made;
    return made;
}
