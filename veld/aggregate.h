// Aggregates: lists, sets, bags and arrays of objects, enumeration values, numbers and texts.
#pragma once

#include <veld/object.h>

// Position that find answers for a value that is not there.
inline constexpr unsigned veld_not_found = ~0u;

class VELD_API VeldAggregate : public VeldObject {
public:
    explicit VeldAggregate(unsigned capacity = 0) noexcept;
    ~VeldAggregate() override;

    VeldTypePtr& classType() override;
    char size(unsigned count, int fill) override;  // what is new is null, or -1 in aggregates of enumeration values
    unsigned size() override { return m_count; }
    unsigned recordSize() override;
    unsigned recordCount() override { return m_count; }
    VeldDataPtr slotAddress(VeldAttribute* attribute, unsigned index) override;
    virtual char isObjectAllowed(VeldObject* object, unsigned index);
    virtual char addObject(VeldObject* object);

    VELD_TYPE(VeldAggregate)

    VeldDataPtr data() { return m_data; }
    // Address of element i to put a value there; makes it exist. Null when there is no memory.
    VeldDataPtr place_for(unsigned i);
    // Of an aggregate of texts, which copies them.
    void put_text(unsigned i, const char* text);
    bool is_provisional() const noexcept { return m_flags & flag_provisional; }
    // A getter made it for a slot that held this.
    void make_provisional(void* held) noexcept {
        m_flags |= flag_provisional;
        m_data = held;
    }

    // Elements that are pointers.
    void _add(void* value, VeldTypePtr& type);
    void _addIfAbsent(void* value, VeldTypePtr& type);
    unsigned _find(const void* value, VeldTypePtr& type);
    void _remove(const void* value, VeldTypePtr& type);
    void _put(void* value, VeldTypePtr& type, unsigned index);     // past the end: fills up to it
    void _insert(void* value, VeldTypePtr& type, unsigned index);  // past the end: at the end
    // Elements that are enumeration values.
    void _add(int value);
    void _addIfAbsent(int value);
    unsigned _find(int value);
    void _remove(int value);
    void _put(int value, unsigned index);
    void _insert(int value, unsigned index);

    // Resolves the marked element in the slot; 0 when it cannot.
    char _resolveExternal(void* slot, VeldAttribute* attribute, unsigned index);

protected:
    virtual void _allocateElements(unsigned capacity);

    // Storage for the elements, which keeps what is there. False when there is no memory.
    bool reserve(unsigned capacity, unsigned element_size) noexcept;
    // Room for one more element at the position (at most the count), later ones moved up.
    bool open_gap(unsigned index, unsigned element_size) noexcept;
    void close_gap(unsigned index, unsigned element_size) noexcept;
    // Gives back the texts of elements that go; those in a design stay with it.
    void drop_texts(unsigned first, unsigned end) noexcept;
    // Makes element i exist, filling up to it.
    bool reach(unsigned index) noexcept;

    // Somebody has put something in: no longer provisional.
    void filled() noexcept { m_flags = static_cast<std::uint16_t>((m_flags | flag_modified) & ~flag_provisional); }

    // Who looks for an object needs those that are still to be resolved.
    void resolve_pending() {
        if (is_noted()) resolve_all();
    }
    // Elements changed their places or values, other than by one that was added at the end.
    void moved() noexcept;

    void* m_data = nullptr;
    unsigned m_count = 0;
    unsigned m_capacity = 0;

private:
    void resolve_all();

    friend class VeldP21Reader;
    friend class VeldP21Emitter;
    friend class VeldNotes;
};

class VELD_API VeldList : public VeldAggregate {
public:
    using VeldAggregate::VeldAggregate;
    VELD_TYPE(VeldList)
};

class VELD_API VeldSet : public VeldAggregate {
public:
    using VeldAggregate::VeldAggregate;
    ~VeldSet() override;
    VELD_TYPE(VeldSet)

protected:
    // Both get addresses of elements; what is the same must have the same hash.
    struct Comparison {
        unsigned element_size;
        std::uint64_t (*hash)(const void* element);
        bool (*same)(const void* a, const void* b);
    };
    // Position of the element that is the same as the one at the address. Large sets have an index, so that adding to
    // them need not look through them all.
    unsigned search(const void* element, const Comparison& comparison);

private:
    friend class VeldAggregate;
    struct Index;
    Index* m_index = nullptr;
};

class VELD_API VeldBag : public VeldAggregate {
public:
    using VeldAggregate::VeldAggregate;
    VELD_TYPE(VeldBag)
};

class VELD_API VeldArray : public VeldAggregate {
public:
    using VeldAggregate::VeldAggregate;
    VELD_TYPE(VeldArray)
};

// Elements that are pointers, and elements that are enumeration values.

class VELD_API VeldPtrList : public VeldList {
public:
    using VeldList::VeldList;
    VeldTypePtr& classType() override { return veldtype_VeldPtrList; }
    VELD_TYPE(VeldPtrList)
};

class VELD_API VeldPtrSet : public VeldSet {
public:
    using VeldSet::VeldSet;
    VeldTypePtr& classType() override { return veldtype_VeldPtrSet; }
    VELD_TYPE(VeldPtrSet)
};

class VELD_API VeldPtrBag : public VeldBag {
public:
    using VeldBag::VeldBag;
    VeldTypePtr& classType() override { return veldtype_VeldPtrBag; }
    VELD_TYPE(VeldPtrBag)
};

class VELD_API VeldPtrArray : public VeldArray {
public:
    using VeldArray::VeldArray;
    VeldTypePtr& classType() override { return veldtype_VeldPtrArray; }
    VELD_TYPE(VeldPtrArray)
};

class VELD_API VeldEnumList : public VeldList {
public:
    using VeldList::VeldList;
    VeldTypePtr& classType() override { return veldtype_VeldEnumList; }
    VELD_TYPE(VeldEnumList)
};

class VELD_API VeldEnumSet : public VeldSet {
public:
    using VeldSet::VeldSet;
    VeldTypePtr& classType() override { return veldtype_VeldEnumSet; }
    VELD_TYPE(VeldEnumSet)
};

// The typed members of an aggregate class over objects: Self is the class, X the element's class, Base one of the
// VeldPtr classes. Which of add, addIfAbsent and insert there are depends on the kind; see the four classes below.
template <class Self, class X, class Base> class VeldObjectsOf : public Base {
public:
    using veld_slots = Base;
    explicit VeldObjectsOf(unsigned capacity = 0) noexcept : Base(capacity) {}

    Self* put(X* value, unsigned index) {
        Base::_put(value, X::veld_type(), index);
        return self();
    }
    unsigned find(X* value) { return Base::_find(value, X::veld_type()); }
    char contains(X* value) { return find(value) != veld_not_found; }
    void removeValue(X* value) { Base::_remove(value, X::veld_type()); }

    // Past the end there is null.
    X* get(unsigned i) { return _element(i); }
    X* operator[](unsigned i) { return _element(i); }
    X* first() { return _element(0); }
    X* last() { return _element(Base::m_count - 1); }
    X* _element(unsigned i) {
        if (i >= Base::m_count) return nullptr;
        X*& slot = _data()[i];
        if (veld_is_object(slot)) return slot;
        if (reinterpret_cast<std::uintptr_t>(slot) != veld_unresolved) return nullptr;
        return Base::_resolveExternal(&slot, nullptr, i) ? slot : nullptr;
    }
    X** _data() { return static_cast<X**>(Base::m_data); }  // as stored: references not resolved

    // for (mek_face* face : *faces)
    class Iterator {
    public:
        Iterator(VeldObjectsOf* aggregate, unsigned i) : m_aggregate(aggregate), m_i(i) {}
        X* operator*() const { return m_aggregate->get(m_i); }
        Iterator& operator++() {
            ++m_i;
            return *this;
        }
        // The aggregate may lose elements on the way.
        bool operator!=(const Iterator&) const { return m_i < m_aggregate->m_count; }

    private:
        VeldObjectsOf* m_aggregate;
        unsigned m_i;
    };
    Iterator begin() { return Iterator(this, 0); }
    Iterator end() { return Iterator(this, Base::m_count); }

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return Self::veld_type(); }
    VeldTypePtr& slotType(VeldAttribute*, unsigned) override { return X::veld_type(); }

protected:
    Self* self() { return static_cast<Self*>(this); }
};

template <class Self, class X> class VeldBagOf : public VeldObjectsOf<Self, X, VeldPtrBag> {
public:
    using veld_base = VeldBagOf;
    using VeldObjectsOf<Self, X, VeldPtrBag>::VeldObjectsOf;
    Self* add(X* value) {
        this->_add(value, X::veld_type());
        return this->self();
    }
    Self* addIfAbsent(X* value) {
        this->_addIfAbsent(value, X::veld_type());
        return this->self();
    }
};

template <class Self, class X> class VeldListOf : public VeldObjectsOf<Self, X, VeldPtrList> {
public:
    using veld_base = VeldListOf;
    using VeldObjectsOf<Self, X, VeldPtrList>::VeldObjectsOf;
    Self* add(X* value) {
        this->_add(value, X::veld_type());
        return this->self();
    }
    Self* addIfAbsent(X* value) {
        this->_addIfAbsent(value, X::veld_type());
        return this->self();
    }
    Self* insert(X* value, unsigned index) {
        this->_insert(value, X::veld_type(), index);
        return this->self();
    }
};

template <class Self, class X> class VeldSetOf : public VeldObjectsOf<Self, X, VeldPtrSet> {
public:
    using veld_base = VeldSetOf;
    using VeldObjectsOf<Self, X, VeldPtrSet>::VeldObjectsOf;
    Self* add(X* value) {
        this->_addIfAbsent(value, X::veld_type());
        return this->self();
    }
    X** _data() {
        this->moved();  // as far as we know: the address is good until the next call on the set
        return VeldObjectsOf<Self, X, VeldPtrSet>::_data();
    }
};

template <class Self, class X> class VeldArrayOf : public VeldObjectsOf<Self, X, VeldPtrArray> {
public:
    using veld_base = VeldArrayOf;
    using VeldObjectsOf<Self, X, VeldPtrArray>::VeldObjectsOf;
};

// The same over enumeration values; -1 stands for none.
template <class Self, class E, class Base> class VeldEnumsOf : public Base {
public:
    using veld_slots = Base;
    explicit VeldEnumsOf(unsigned capacity = 0) noexcept : Base(capacity) {}

    Self* put(E value, unsigned index) {
        Base::_put(static_cast<int>(value), index);
        return self();
    }
    unsigned find(E value) { return Base::_find(static_cast<int>(value)); }
    char contains(E value) { return find(value) != veld_not_found; }
    void removeValue(E value) { Base::_remove(static_cast<int>(value)); }

    E get(unsigned i) { return _element(i); }
    E operator[](unsigned i) { return _element(i); }
    E first() { return _element(0); }
    E last() { return _element(Base::m_count - 1); }
    E _element(unsigned i) { return i < Base::m_count ? _data()[i] : static_cast<E>(-1); }
    E* _data() { return static_cast<E*>(Base::m_data); }
    E* begin() { return _data(); }
    E* end() { return _data() + Base::m_count; }

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return Self::veld_type(); }
    VeldTypePtr& slotType(VeldAttribute*, unsigned) override { return Self::veld_element_type(); }

protected:
    Self* self() { return static_cast<Self*>(this); }
};

template <class Self, class E> class VeldEnumListOf : public VeldEnumsOf<Self, E, VeldEnumList> {
public:
    using veld_base = VeldEnumListOf;
    using VeldEnumsOf<Self, E, VeldEnumList>::VeldEnumsOf;
    Self* add(E value) {
        this->_add(static_cast<int>(value));
        return this->self();
    }
    Self* addIfAbsent(E value) {
        this->_addIfAbsent(static_cast<int>(value));
        return this->self();
    }
    Self* insert(E value, unsigned index) {
        this->_insert(static_cast<int>(value), index);
        return this->self();
    }
};

template <class Self, class E> class VeldEnumSetOf : public VeldEnumsOf<Self, E, VeldEnumSet> {
public:
    using veld_base = VeldEnumSetOf;
    using VeldEnumsOf<Self, E, VeldEnumSet>::VeldEnumsOf;
    Self* add(E value) {
        this->_addIfAbsent(static_cast<int>(value));
        return this->self();
    }
};
