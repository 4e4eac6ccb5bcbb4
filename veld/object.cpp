/*
 * Gives objects access to their values by name or index, and follows the references among them. A
 * name or index first becomes a Slot, the type and address of a value; getters and setters then
 * act on the kind of that type. What has no room in the object, such as large numbers, kept texts
 * and managers, lies in VeldNotes, and flags in the object tell when to look there. A reference
 * whose object is not there yet is a marker with a note, which veld_access_object replaces once
 * the object can be found.
 */
#include <veld/blank.h>
#include <veld/member_path.h>
#include <veld/part21/kept_text.h>
#include <veld/part21/text_record.h>
#include <veld/store.h>

#include <algorithm>
#include <atomic>

// The start of the whole object, whichever base this points to. Offsets of fields and parts count
// from there.
void* VeldObject::_address() { return dynamic_cast<void*>(this); }
VeldTypePtr& VeldObject::classType() { return veldtype_VeldObject; }
char VeldObject::size(unsigned, int) { return 0; }
unsigned VeldObject::size() { return 0; }
unsigned VeldObject::recordSize() { return classType()->size(); }
unsigned VeldObject::recordCount() { return 1; }
void VeldObject::activate() {}
VeldDataPtr VeldObject::slotAddress(VeldAttribute*, unsigned) { return {}; }

VeldTypePtr& VeldObject::slotType(VeldAttribute* attribute, unsigned) {
    // Falls back to the type of VeldObject, so that the result can be a reference even without an
    // attribute or type.
    VeldType* owner = attribute ? attribute->owner() : nullptr;
    VeldTypePtr* type = owner ? owner->variables()[attribute->variable()].type : nullptr;
    return type ? *type : veldtype_VeldObject;
}

VeldObject::~VeldObject() { forget_notes(); }

void VeldObject::forget_notes() noexcept {
    constexpr std::uint8_t kept = flag_noted | flag_managed;
    if (!(m_flags & kept)) return;
    // The flags go first: a manager that asks for its owner's managers while it is deleted then
    // gets null, and no search starts in a register that is being changed.
    m_flags &= static_cast<std::uint8_t>(~kept);
    VeldNotes::of(this).forget_all(this);
}

void* VeldObject::operator new(std::size_t size) { return ::operator new(size); }

void VeldObject::operator delete(void* start, std::size_t size) noexcept {
    // Memory in a section is not given back to the heap one object at a time; it is zeroed, so
    // that a pointer still leading there finds zeros.
    if (VeldDesignSection::of(start))
        std::memset(start, 0, size);
    else
        ::operator delete(start);
}

VeldDesignSection* VeldObject::design_section() {
    // A section without a design counts as none, so callers need not check for the design
    // themselves.
    VeldDesignSection* section = VeldDesignSection::of(this);
    return section && section->design() ? section : nullptr;
}

VeldDesign* VeldObject::design() {
    VeldDesignSection* section = VeldDesignSection::of(this);
    // A design can lie outside the sections, and is then its own design.
    return section ? section->design() : dynamic_cast<VeldDesign*>(this);
}

bool VeldObject::isDesign() { return dynamic_cast<VeldDesign*>(this) != nullptr; }

std::uint64_t VeldObject::noted_number() const noexcept {
    const VeldNotes::Note* note = is_noted() ? VeldNotes::of(this).find(this, VeldNotes::number_slot()) : nullptr;
    return note ? note->number : 0;
}

void VeldObject::p21_id(std::uint64_t number) {
    // Read before anything is stored, because the index needs the old number to find the entry.
    std::uint64_t before = p21_id();
    // A number too large for m_number goes into a note, and m_number then marks that. The mark
    // stays: if such an object later gets number 5, the 5 goes into the note as well, since
    // m_number is still large.
    if (std::max<std::uint64_t>(number, m_number) >= large_number) {
        VeldNotes::Note note{VeldNotes::Kind::number};
        note.number = number;
        VeldNotes::of(this).put(this, VeldNotes::number_slot(), note);
        if (m_number < large_number) m_number = large_number;
    } else {
        m_number = number;
    }
    VeldDesignSection* section = VeldDesignSection::of(this);
    // Without a design there is neither an order nor an index to bring up to date.
    if (!section || !section->design()) return;
    VeldDesign::State& state = section->design()->state();
    state.last_in_order = 0;
    state.numbers.changed(this, before, number);
}

VeldAttribute* VeldObject::getAttribute(const char* name) {
    VeldType* type = classType().operator->();
    if (type->kind() == VeldKind::select) {
        // Without a name, a select answers for the member it holds now.
        unsigned member = name ? type->find_variable(name) : static_cast<VeldUnion*>(this)->member();
        return type->attribute(member);
    }
    // The elements of an aggregate have one attribute, the first. An entity has no such default,
    // so without a name the result is null.
    if (!name) return type->aggregate_kind() == VeldAggregateKind::none ? nullptr : type->attribute(0);
    const VeldField* field = type->field(name);
    // An inherited field belongs to the type that declares it, and its index counts there, not in
    // the type of this object.
    return field ? field->declared_by->attribute(field->index) : nullptr;
}

namespace {

struct Slot {
    VeldType* type = nullptr;  // null when there is no such slot
    void* address = nullptr;
    const VeldField* field = nullptr;  // of an entity object
};

Slot slot_of(VeldObject* object, const VeldField* field) {
    if (!field) return {};
    // The offset counts from the start of the whole object, hence _address and not the pointer
    // itself.
    return {field->type, static_cast<char*>(object->_address()) + field->offset, field};
}

Slot slot_of(VeldObject* object, const char* name) { return slot_of(object, object->classType()->field(name)); }

// What an index means depends on the type: the field in an entity, the element in an aggregate,
// and in a select just 0, for its value. An index out of range, or a select without a member,
// gives a slot without type, which the callers take as a refusal.
Slot slot_at(VeldObject* object, unsigned index) {
    VeldType* type = object->classType().operator->();
    if (type->kind() == VeldKind::select) {
        unsigned member = static_cast<VeldUnion*>(object)->member();
        if (index || member >= type->variables().size()) return {};
        return {type->variables()[member].type->operator->(), object->slotAddress(nullptr, 0).address()};
    }
    if (type->aggregate_kind() == VeldAggregateKind::none)
        return slot_of(object, index < type->fields().size() ? &type->fields()[index] : nullptr);
    if (index >= object->size()) return {};
    return {type->element(), object->slotAddress(nullptr, index).address()};
}

// Kinds whose slot holds a pointer that object_in can follow, among them aggregates. Text is none,
// though its slot holds a pointer too.
bool is_reference(VeldKind kind) {
    return kind == VeldKind::object || kind == VeldKind::select || kind == VeldKind::objects ||
           kind == VeldKind::enumerations || kind == VeldKind::values;
}

bool is_text(const VeldType* type) {
    return type && (type->kind() == VeldKind::text || type->kind() == VeldKind::binary);
}

// False when the type is no enumeration that has this item. A null name stands for no item.
bool find_item(const VeldType* type, const char* name, int& item) {
    if (!type || type->kind() != VeldKind::enumeration) return false;
    unsigned found = type->find_variable(name);
    // Without a name this is the value for absent, which lies beyond the items; string_in reads it
    // back as null.
    item = static_cast<int>(found);
    return !name || found != VeldType::absent;
}

VeldObject* object_in(VeldObject* owner, const Slot& slot) {
    if (!slot.type || !is_reference(slot.type->kind())) return nullptr;
    void* part = veld_reference(owner, *static_cast<void**>(slot.address));
    // The slot points to the part of its type, which need not be where the VeldObject lies, so the
    // type converts the address.
    return part ? slot.type->address()(part) : nullptr;
}

const char* string_in(const Slot& slot) {
    if (is_text(slot.type)) return *static_cast<char**>(slot.address);
    if (!slot.type || slot.type->kind() != VeldKind::enumeration) return nullptr;
    // As unsigned, a negative item is out of range too, and one comparison covers both ends.
    auto item = static_cast<unsigned>(*static_cast<int*>(slot.address));
    return item < slot.type->variables().size() ? slot.type->variables()[item].name : nullptr;
}

}  // namespace

char VeldObject::putObject(VeldObject* value, const char* attribute, unsigned) {
    Slot slot = slot_of(this, attribute);
    if (!slot.type || !is_reference(slot.type->kind())) return 0;
    void* part = veld_value_for(slot.type->pointer(), value, design_section());
    // Null in, null stored: that empties the slot. A null part for a real object means that it
    // does not fit, and the slot stays as it was.
    if (value && !part) return 0;
    void*& held = *static_cast<void**>(slot.address);
    // Storing the aggregate that is already there must not replace it first, or the slot would be
    // given what has just been put aside.
    if (held != part && slot.type->aggregate_kind() != VeldAggregateKind::none) veld_replace_aggregate(this, held);
    veld_store(this, held, part);
    return 1;
}

char VeldObject::putObject(VeldObject* value, unsigned index) {
    if (classType()->kind() != VeldKind::objects) return 0;
    VeldTypePtr& type = slotType(nullptr, index);
    void* part = veld_value_for(type, value, design_section());
    // As above, null is a value to store, while an object that does not fit is refused.
    if (value && !part) return 0;
    return static_cast<VeldAggregate*>(this)->_put(part, type, index);
}

char VeldObject::putString(const char* value, const char* attribute, unsigned) {
    Slot slot = slot_of(this, attribute);
    int item;
    if (is_text(slot.type))
        veld_update_prim(this, static_cast<char**>(slot.address), value);
    else if (find_item(slot.type, value, item))
        veld_store(this, *static_cast<int*>(slot.address), item);
    else
        return 0;
    return 1;
}

char VeldObject::putString(const char* value, unsigned index) {
    VeldType* type = classType().operator->();
    if (type->aggregate_kind() == VeldAggregateKind::none) return 0;
    auto* aggregate = static_cast<VeldAggregate*>(this);
    int item;
    if (find_item(type->element(), value, item)) return aggregate->_put(item, index);
    // An unknown item name arrives here as well and is refused, because an enumeration is no text.
    if (!is_text(type->element())) return 0;
    // A set that has the text already needs no second one, and this counts as success.
    if (type->aggregate_kind() == VeldAggregateKind::set && static_cast<SetOfString*>(this)->contains(value)) return 1;
    return aggregate->put_text(index, value);
}

VeldObject* VeldObject::getObject(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    // An aggregate is fetched through its slot, not just through the pointer in it, so
    // veld_aggregate gets the owner and type too.
    if (slot.type && slot.type->aggregate_kind() != VeldAggregateKind::none)
        return veld_aggregate(this, *static_cast<VeldAggregate**>(slot.address), slot.type->pointer());
    return object_in(this, slot);
}

VeldObject* VeldObject::objectAt(unsigned index) { return object_in(this, slot_at(this, index)); }
const char* VeldObject::getString(const char* attribute) { return string_in(slot_of(this, attribute)); }
const char* VeldObject::stringAt(unsigned index) { return string_in(slot_at(this, index)); }

using References = std::function<void(const char* attribute, VeldObject* object)>;

// What the reader could make nothing of refers to objects too.
static void pass_on_kept(const References& f, const char* attribute, VeldObject* owner, const char* text) {
    // Text without "#" names no instance in a Part 21 file, so the search for references is
    // spared.
    if (std::strchr(text, '#'))
        for (VeldObject* object : p21::references_in(text, owner)) f(attribute, object);
}

static void pass_on(const References& f, const char* attribute, VeldObject* object, std::vector<VeldObject*>& around) {
    VeldKind kind = object ? object->classType()->kind() : VeldKind::none;
    if (kind == VeldKind::object) f(attribute, object);
    if (kind != VeldKind::select && kind != VeldKind::objects) return;
    // Holds just the containers on the way here, not those done with. If A holds B and B holds A,
    // the second A ends the descent; a container reached in two separate ways is gone through
    // twice.
    if (std::count(around.begin(), around.end(), object)) return;  // it contains itself
    around.push_back(object);
    // A select has one value, at index 0. An element of an aggregate that gives no object may
    // still be a remnant, whose text can name some.
    for (unsigned i = 0, count = kind == VeldKind::select ? 1 : object->size(); i < count; ++i)
        if (VeldObject* held = object->objectAt(i))
            pass_on(f, attribute, held, around);
        else if (kind == VeldKind::objects)
            if (auto* remnant = VeldRemnant::at(*object->slotAddress(nullptr, i).as<void*>()))
                pass_on_kept(f, attribute, object, remnant->text);
    around.pop_back();
}

void VeldObject::each_reference(const References& f) {
    // Collected in full before the first call, so that what the callback changes cannot disturb
    // the walk. An object referred to twice is passed twice, unless it is gone by then.
    std::vector<std::pair<const char*, VeldObject*>> found;
    find_references([&found](const char* attribute, VeldObject* object) { found.emplace_back(attribute, object); });
    for (auto [attribute, object] : found)
        if (veld_is_object(object)) f(attribute, object);  // which may delete them, and this object
}

void VeldObject::find_references(const References& f) {
    std::vector<VeldObject*> around;
    // A select or an aggregate has no attribute names, so its objects are passed with an empty
    // one.
    if (classType()->kind() != VeldKind::object) return pass_on(f, "", this, around);
    for (const VeldField& field : classType()->fields())
        if (is_reference(field.kind) && field.kind != VeldKind::values && field.kind != VeldKind::enumerations) {
            Slot slot = slot_of(this, &field);
            // A slot without a value may have kept the text from a file, and its references count
            // instead of those in the slot.
            if (const char* text = veld_blank(this, field, slot.address))
                pass_on_kept(f, field.name(), this, text);
            else
                pass_on(f, field.name(), object_in(this, slot), around);
        }
    // Texts in the notes are not tied to a field here, hence the empty name.
    if (is_noted())
        for (const char* text : VeldNotes::of(this).texts(this)) pass_on_kept(f, "", this, text);
    // Such an object holds a whole record as text, so its references are found there and not in
    // fields.
    if (classType().raw() == VeldTextRecord::veld_type().raw())
        pass_on_kept(f, "", this, static_cast<VeldTextRecord*>(_address())->record);
}

bool VeldObject::has_value(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    // An unknown attribute has no value either, so false does not tell the two apart.
    return slot.field && !veld_blank(this, *slot.field, slot.address);
}

void VeldObject::clear_value(const char* attribute) {
    Slot slot = slot_of(this, attribute);
    if (!slot.field) return;
    // Text and aggregates are let go before the slot is marked as blank.
    if (slot.field->kind == VeldKind::text || slot.field->kind == VeldKind::binary)
        veld_update_prim(this, static_cast<char**>(slot.address), nullptr);
    if (slot.type->aggregate_kind() != VeldAggregateKind::none)
        veld_replace_aggregate(this, *static_cast<void**>(slot.address));
    modified();
    // In a Part 21 file "$" stands for a value left out and "*" for one redeclared as derived;
    // either is one character long.
    veld_keep_text(this, *slot.field, slot.address, slot.field->redeclared ? "*" : "$", 1);
}

void VeldObject::add_manager(VeldManager* manager) {
    // The notes take over the manager. Null is ignored, so find_manager has no empty entries to
    // skip.
    if (manager) VeldNotes::of(this).add_manager(this, manager);
}

VeldManager* VeldObject::find_manager(unsigned type) {
    // The flag spares objects without managers the search.
    return m_flags & flag_managed ? VeldNotes::of(this).find_manager(this, type) : nullptr;
}

VeldTypePtr& VeldStructure::classType() { return veldtype_VeldStructure; }

VeldDataPtr VeldStructure::slotAddress(VeldAttribute* attribute, unsigned) {
    VeldType* owner = attribute ? attribute->owner() : nullptr;
    if (!owner) return {};
    VeldType* type = classType().operator->();
    // Adds two offsets: that of the declaring type's part in the whole object, and that of the
    // variable in the part. With the part at 16 and the variable at 8, the value lies 24 bytes
    // from the start. If this type has no such part, the result is empty.
    unsigned part = type == owner ? 0 : type->offset_of(owner);
    if (part == VeldType::absent) return {};
    return static_cast<char*>(_address()) + part + owner->variables()[attribute->variable()].offset;
}

VeldManager::~VeldManager() = default;

unsigned VeldManager::new_manager_type() {
    static std::atomic<unsigned> last{0};
    // The first type is 1, and threads that ask at the same time get different ones.
    return ++last;
}

void veld_delete(VeldAnyPart part) {
    // A design is closed through VELD instead of being deleted directly.
    if (auto* design = dynamic_cast<VeldDesign*>(part.object())) return VELD.closeDesign(design);
    delete part.object();
}

void* veld_cast(VeldObject* object, VeldTypePtr& type) {
    if (!veld_is_object(object)) return nullptr;
    // Gives the address of the part, not of the VeldObject. A select that has no such part is
    // asked for its value, and so on inwards: with a select in a select around an object, the
    // third call finds the part.
    VeldType* of = object->classType().operator->();
    unsigned part = of == type.raw() ? 0 : of->offset_of(type.raw());
    if (part != VeldType::absent) return static_cast<char*>(object->_address()) + part;
    return of->kind() == VeldKind::select ? veld_cast(object->objectAt(0), type) : nullptr;
}

void veld_update_prim(VeldObject* owner, double* slot, double value) { veld_store_optional(owner, *slot, value); }
void veld_update_prim(VeldObject* owner, int* slot, int value) { veld_store_optional(owner, *slot, value); }
void veld_update_prim(VeldObject* owner, char* slot, char value) { veld_store_optional(owner, *slot, value); }

void veld_defer_object(VeldObject* owner, void* slot, VeldTypePtr& type, std::uint64_t number) {
    VeldNotes::Note note{VeldNotes::Kind::pending};
    note.number = number;
    // Keeps the address of the caller's reference, so what it refers to must outlive the note.
    note.type = &type;
    VeldNotes::of(owner).put(owner, slot, note);
    // The design gathers the numbers that are waited for; without a design the note alone
    // remembers this one.
    if (VeldDesign* design = owner->design()) design->state().awaited_numbers.push_back(number);
    *static_cast<std::uintptr_t*>(slot) = veld_unresolved;
}

void* veld_access_object(VeldObject* owner, void* slot) {
    VeldNotes& notes = VeldNotes::of(owner);
    const VeldNotes::Note* note = notes.find(owner, slot);
    VeldDesign* design = owner->design();
    // A note of another kind means that the slot waits for nothing.
    if (!note || note->kind != VeldNotes::Kind::pending || !design) return nullptr;
    VeldObject* object = design->findObject(note->number);
    void* part = object ? veld_cast(object, *note->type) : nullptr;
    // The object may be missing still, or be of a type that does not fit. Note and marker stay, so
    // a later call tries again.
    if (!part) return nullptr;
    *static_cast<void**>(slot) = part;
    // The note is erased here, so its number and type must be used before this.
    notes.forget(owner, slot);
    VeldType* type = owner->classType().operator->();
    // The slot was filled from outside their own methods, so an aggregate or a select has to be
    // told.
    if (type->aggregate_kind() != VeldAggregateKind::none) static_cast<VeldAggregate*>(owner)->moved();
    if (type->kind() == VeldKind::select) static_cast<VeldUnion*>(owner)->changed();
    return part;
}

// Overwrites the slot without deleting what it points to, so it is for slots that hold no
// aggregate. If none can be made, the slot becomes null.
void* veld_make_aggregate(VeldObject* owner, void* slot, VeldTypePtr& type) {
    void*& held = *static_cast<void**>(slot);
    VeldDesignSection* section = owner->design_section();
    VeldObject* made = type->creator()(section, nullptr, 0);
    owner->modified();
    if (made) {
        auto* aggregate = static_cast<VeldAggregate*>(made);
        // Hands a remnant in the slot to the new aggregate before the slot is overwritten, or its
        // text would be lost.
        aggregate->make_provisional(VeldRemnant::at(held) ? held : nullptr);
        // In a section the memory belongs to that section; outside, the aggregate is marked as
        // owned.
        aggregate->owned(!section);
    }
    held = made;
    return made;
}
