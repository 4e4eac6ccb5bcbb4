// Aggregates: lists, sets, bags and arrays of objects, enumeration values, numbers and texts.
#pragma once

#include <veld/object.h>

#include <iterator>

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
    unsigned recordCount() override { return size(); }
    VeldDataPtr slotAddress(VeldAttribute* attribute, unsigned index) override;
    virtual char isObjectAllowed(VeldObject* object, unsigned index);
    virtual char addObject(VeldObject* object);

    VELD_TYPE(VeldAggregate)

    VeldDataPtr data();  // the elements in a row, to look at and to change; good until the next call on the aggregate
    // Of an aggregate of texts, which copies them. 0 when there is no memory.
    char put_text(unsigned i, const char* text);
    bool is_provisional() const noexcept { return m_flags & flag_provisional; }
    // A getter made it for a slot that held this.
    void make_provisional(void* held) noexcept {
        m_flags |= flag_provisional;
        m_data = held;
    }
    const void* held_before() const noexcept { return m_data; }  // by the slot of a provisional one

    // Elements that are pointers.
    void _add(void* value, VeldTypePtr& type);
    void _addIfAbsent(void* value, VeldTypePtr& type);
    unsigned _find(const void* value, VeldTypePtr& type);
    void _remove(const void* value, VeldTypePtr& type);
    // Past the end: fills up to it. A set that has the value already stays as it is. 0 when there is no memory.
    char _put(void* value, VeldTypePtr& type, unsigned index);
    void _insert(void* value, VeldTypePtr& type, unsigned index);  // past the end: at the end
    // Elements that are enumeration values.
    void _add(int value);
    void _addIfAbsent(int value);
    unsigned _find(int value);
    void _remove(int value);
    char _put(int value, unsigned index);
    void _insert(int value, unsigned index);

    // Resolves the marked element in the slot; 0 when it cannot.
    char _resolveExternal(void* slot, VeldAttribute* attribute, unsigned index);

    // Elements changed their places or values, other than by one that was added at the end.
    void moved() noexcept;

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
    void filled() noexcept { m_flags = static_cast<std::uint8_t>((m_flags | flag_modified) & ~flag_provisional); }

    void changed(unsigned index) noexcept;  // only this element did

    // Large aggregates from which objects are taken out one by one leave the places empty, until somebody needs the
    // elements in a row. Meanwhile m_count is 0, and they are reached through this.
    bool is_thinned() const noexcept { return m_flags & flag_thinned; }
    unsigned thinned_size() const noexcept;
    unsigned count() const noexcept { return m_count || !is_thinned() ? m_count : thinned_size(); }
    void** thinned_slot(unsigned i) noexcept;  // null past the end
    void** slot(unsigned i) noexcept { return i < m_count ? static_cast<void**>(m_data) + i : thinned_slot(i); }
    void settle() noexcept {
        if (is_thinned()) move_together();
    }

    // Where a walk through the elements stands. It may take out what it meets, and does not reach what is added.
    struct Walk {
        unsigned at = 0;
        unsigned left = 0;          // elements to come, with the one it is at
        std::uint16_t changes = 0;  // of the aggregate, when the walk came here
    };
    Walk walk() const noexcept { return {0, count(), changes()}; }
    void step(Walk& walk, const void* before = nullptr) noexcept {  // the object it was at
        ++walk.at;
        if (--walk.left && (changes() != walk.changes || walk.at >= m_count)) walk = arrive_after_changes(walk, before);
    }

    // Both get addresses of elements; what is the same must have the same hash.
    struct Comparison {
        unsigned element_size;
        std::uint64_t (*hash)(const void* element);
        bool (*same)(const void* a, const void* b);
    };
    // Position of the first element that is the same as the one at the address. Large sets have an index, so that
    // adding to them need not look through them all.
    unsigned search(const void* element, const Comparison& comparison);
    // What a file held instead of the simple value i, which is 0, -1 or null; without such a text null.
    const char* kept_text(unsigned i) { return is_noted() ? noted_text(i) : nullptr; }

    void* m_data = nullptr;
    unsigned m_count = 0;
    unsigned m_capacity = 0;

private:
    // The value itself or, in a set of selects, one that holds the same object.
    unsigned find_equal(const void* value, VeldTypePtr& type);

    struct Index;
    struct Thinned;
    Index** index() noexcept;
    Thinned& thinned() const noexcept { return *static_cast<Thinned*>(m_data); }
    bool thin() noexcept;
    void move_together() noexcept;
    std::uint16_t changes() const noexcept { return m_changes; }
    void note_change(unsigned place, unsigned taken_out) noexcept;      // none: one was put in
    Walk arrive_after_changes(Walk walk, const void* before) noexcept;  // by value, so that it can stay in registers
    bool is_set();
    // Memory that belongs to the aggregate.
    void* extend(void* block, std::size_t old_size, std::size_t new_size) noexcept;
    void release(void* block) noexcept;
    const char* noted_text(unsigned i);
    void forget_notes(unsigned first, unsigned end) noexcept;  // of these elements

    template <class T> friend class VeldValueIterator;
    friend class VeldSet;
    friend class VeldP21Reader;
    friend class VeldP21Emitter;
    friend class VeldNotes;
};

// Through numbers, texts or enumeration values, which may also be exchanged and sorted.
template <class T> class VeldValueIterator {
public:
    using iterator_category = std::random_access_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    VeldValueIterator() = default;
    explicit VeldValueIterator(VeldAggregate* aggregate) : m_aggregate(aggregate), m_walk(aggregate->walk()) {}
    T& operator*() const { return static_cast<T*>(m_aggregate->m_data)[m_walk.at]; }
    T* operator->() const { return &**this; }
    T& operator[](std::ptrdiff_t n) const { return *(*this + n); }

    VeldValueIterator& operator++() {
        m_aggregate->step(m_walk);
        return *this;
    }
    VeldValueIterator& operator--() { return *this -= 1; }
    VeldValueIterator operator++(int) {
        VeldValueIterator before = *this;
        ++*this;
        return before;
    }
    VeldValueIterator operator--(int) {
        VeldValueIterator before = *this;
        --*this;
        return before;
    }
    VeldValueIterator& operator+=(std::ptrdiff_t n) {
        m_walk.at += static_cast<unsigned>(n);
        m_walk.left -= static_cast<unsigned>(n);
        return *this;
    }
    VeldValueIterator& operator-=(std::ptrdiff_t n) { return *this += -n; }
    friend VeldValueIterator operator+(VeldValueIterator i, std::ptrdiff_t n) { return i += n; }
    friend VeldValueIterator operator+(std::ptrdiff_t n, VeldValueIterator i) { return i += n; }
    friend VeldValueIterator operator-(VeldValueIterator i, std::ptrdiff_t n) { return i -= n; }
    friend std::ptrdiff_t operator-(const VeldValueIterator& a, const VeldValueIterator& b) {
        return std::ptrdiff_t{b.m_walk.left} - std::ptrdiff_t{a.m_walk.left};
    }
    friend bool operator==(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b == 0; }
    friend bool operator!=(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b != 0; }
    friend bool operator<(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b < 0; }
    friend bool operator>(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b > 0; }
    friend bool operator<=(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b <= 0; }
    friend bool operator>=(const VeldValueIterator& a, const VeldValueIterator& b) { return a - b >= 0; }

private:
    VeldAggregate* m_aggregate = nullptr;
    VeldAggregate::Walk m_walk;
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

private:
    friend class VeldAggregate;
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
        Base::_put(shared(value), X::veld_type(), index);
        return self();
    }
    unsigned find(X* value) { return Base::_find(value, X::veld_type()); }
    char contains(X* value) { return find(value) != veld_not_found; }
    void removeValue(X* value) { Base::_remove(value, X::veld_type()); }

    // Past the end there is null.
    X* get(unsigned i) { return _element(i); }
    X* operator[](unsigned i) { return _element(i); }
    X* first() { return _element(0); }
    X* last() { return _element(Base::count() - 1); }
    X* _element(unsigned i) {
        auto** place = reinterpret_cast<X**>(Base::slot(i));
        if (!place) return nullptr;
        X*& slot = *place;
        if (veld_is_object(slot)) return slot;
        if (reinterpret_cast<std::uintptr_t>(slot) != veld_unresolved) return nullptr;
        return Base::_resolveExternal(&slot, nullptr, i) ? slot : nullptr;
    }
    X** _data() { return Base::data().template as<X*>(); }  // as stored: references not resolved

    // for (mek_face* face : *faces)
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = X*;
        using difference_type = std::ptrdiff_t;
        using pointer = X* const*;
        using reference = X*;

        Iterator() = default;
        explicit Iterator(VeldObjectsOf* aggregate) : m_aggregate(aggregate), m_walk(aggregate->walk()) { arrive(); }
        X* operator*() const {  // still the same when it was taken out
            return veld_is_object(m_here) ? static_cast<X*>(m_here) : m_aggregate->_element(m_walk.at);
        }
        Iterator& operator++() {
            m_aggregate->step(m_walk, m_here);
            arrive();
            return *this;
        }
        Iterator operator++(int) {
            Iterator before = *this;
            ++*this;
            return before;
        }
        friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_walk.left == b.m_walk.left; }
        friend bool operator!=(const Iterator& a, const Iterator& b) { return a.m_walk.left != b.m_walk.left; }

    private:
        void arrive() {
            if (m_walk.left) m_here = *m_aggregate->slot(m_walk.at);
        }

        VeldObjectsOf* m_aggregate = nullptr;
        typename Base::Walk m_walk;
        void* m_here = nullptr;
    };
    Iterator begin() { return Iterator(this); }
    Iterator end() { return {}; }

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return Self::veld_type(); }
    VeldTypePtr& slotType(VeldAttribute*, unsigned) override { return X::veld_type(); }
    using Base::size;
    unsigned size() override { return Base::count(); }

protected:
    Self* self() { return static_cast<Self*>(this); }
    static X* shared(X* value) {
        if constexpr (std::is_base_of_v<VeldAggregate, X> || std::is_same_v<VeldObject, X>) veld_share_aggregate(value);
        return value;
    }
};

template <class Self, class X> class VeldBagOf : public VeldObjectsOf<Self, X, VeldPtrBag> {
public:
    using veld_base = VeldBagOf;
    using VeldObjectsOf<Self, X, VeldPtrBag>::VeldObjectsOf;
    Self* add(X* value) {
        this->_add(this->shared(value), X::veld_type());
        return this->self();
    }
    Self* addIfAbsent(X* value) {
        this->_addIfAbsent(this->shared(value), X::veld_type());
        return this->self();
    }
};

template <class Self, class X> class VeldListOf : public VeldObjectsOf<Self, X, VeldPtrList> {
public:
    using veld_base = VeldListOf;
    using VeldObjectsOf<Self, X, VeldPtrList>::VeldObjectsOf;
    Self* add(X* value) {
        this->_add(this->shared(value), X::veld_type());
        return this->self();
    }
    Self* addIfAbsent(X* value) {
        this->_addIfAbsent(this->shared(value), X::veld_type());
        return this->self();
    }
    Self* insert(X* value, unsigned index) {
        this->_insert(this->shared(value), X::veld_type(), index);
        return this->self();
    }
};

template <class Self, class X> class VeldSetOf : public VeldObjectsOf<Self, X, VeldPtrSet> {
public:
    using veld_base = VeldSetOf;
    using VeldObjectsOf<Self, X, VeldPtrSet>::VeldObjectsOf;
    Self* add(X* value) {
        this->_addIfAbsent(this->shared(value), X::veld_type());
        return this->self();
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
    using Iterator = VeldValueIterator<E>;
    Iterator begin() { return Iterator(this); }
    Iterator end() { return begin() + Base::m_count; }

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
