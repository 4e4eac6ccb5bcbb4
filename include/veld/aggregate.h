// Aggregates: lists, sets, bags and arrays of objects, enumeration values, numbers and texts.
#pragma once

#include <veld/object.h>

#include <iterator>

class VeldChangeLog;
class VeldElementIndex;
class VeldGaps;
struct VeldLargeAggregate;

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

    // Storage for the elements, which keeps what is there. False when there is no memory; that is told if a value needs
    // it.
    bool reserve(unsigned capacity, unsigned element_size, bool is_needed = true) noexcept;
    // Room for one more element at the position (at most the count), later ones moved up.
    bool make_room(unsigned index, unsigned element_size) noexcept;
    // Somebody takes out the value, and this element is the first that has it.
    void take_out(unsigned index, unsigned element_size, const void* value) noexcept;
    void drop_texts(unsigned first, unsigned end) noexcept;  // of elements that go; those in a design stay with it
    // Makes element i exist, filling up to it.
    bool reach(unsigned index) noexcept;

    // Somebody has put something in: no longer provisional.
    void filled() noexcept { m_flags = static_cast<std::uint8_t>((m_flags | flag_modified) & ~flag_provisional); }

    // Large aggregates from which objects are taken out one by one leave the places empty, until somebody needs the
    // elements in a row or looks at many of them. Meanwhile element i is not at m_data[i].
    bool has_gaps() const noexcept { return m_flags & flag_gaps; }
    // An element that is not simply there: behind gaps, unresolved, deleted or past the end.
    [[gnu::cold]] void* other_element(unsigned i);
    void close_gaps() noexcept {
        if (has_gaps()) move_together();
    }

    // Where an iterator stands. It follows its element when others are put in or taken out, and stands at the next one
    // when its own is.
    struct Walk {
        std::size_t at, end;  // what is added behind the end is not reached
    };
    // The word that holds the flags and the number of changes.
    std::uint64_t state() const noexcept {
        static_assert(sizeof(VeldObject) == sizeof(void*) + sizeof(std::uint64_t));
        std::uint64_t state;
        std::memcpy(&state, reinterpret_cast<const char*>(this) + sizeof(void*), sizeof state);
        return state;
    }
    // For an iterator, which has nothing to follow as long as the state is this. Where there are gaps it never is.
    std::uint64_t walked_state() noexcept {
        if (!(m_flags & flag_walked)) m_flags |= flag_walked;
        return state() & ~(std::uint64_t{flag_gaps} << 40);
    }

    // What a file held instead of the simple value i, which is 0, -1 or null; without such a text null.
    const char* kept_text(unsigned i) { return is_noted() ? noted_text(i) : nullptr; }

    void* m_data = nullptr;
    unsigned m_count = 0;
    unsigned m_capacity = 0;

private:
    // These make what isn't there yet; they are null when there is no memory for it.
    struct Own;
    Own* own() noexcept;
    VeldChangeLog* changes() noexcept;
    VeldLargeAggregate* large(bool is_set) noexcept;
    VeldElementIndex* known_index() noexcept;  // of a set that has been searched, else null
    VeldGaps& gaps() noexcept;                 // of one that has some

    // Elements have places in storage, which are their positions unless there are gaps. This is that of the value
    // itself or, in a set of selects, of one that holds the same object.
    unsigned place_of(const void* value, VeldTypePtr& type);
    unsigned place_of_null();
    bool begin_gaps() noexcept;  // elements that go leave some from now on; false when that isn't worth it
    void move_together() noexcept;

    static constexpr std::uint64_t no_value = ~std::uint64_t{0};
    std::uint64_t value_at(unsigned i) noexcept;
    static std::uint64_t changes_in(std::uint64_t state) noexcept;
    void note_change(unsigned place, unsigned taken_out, std::uint64_t value = no_value) noexcept;  // 0: one was put in
    [[gnu::cold]] Walk catch_up(Walk walk, std::uint64_t state, bool is_at_element) noexcept;       // in registers
    bool is_set();
    const char* noted_text(unsigned i);
    void forget_notes(unsigned first, unsigned end) noexcept;  // of these elements

    template <class Aggregate, class Reference> friend class VeldIterator;
    friend class VeldChangeLog;
    friend class VeldSet;
    friend class VeldP21Reader;
    friend class VeldP21Emitter;
};

// Through the elements of an aggregate, which may lose what the iterator meets. Numbers, texts and enumeration values
// may also be exchanged and sorted.
template <class Aggregate, class Reference> class VeldIterator {
public:
    using iterator_category = std::random_access_iterator_tag;
    using value_type = std::remove_reference_t<Reference>;
    using difference_type = std::ptrdiff_t;
    using pointer = value_type*;
    using reference = Reference;

    VeldIterator() = default;
    VeldIterator(Aggregate* aggregate, unsigned at, unsigned end)
        : m_aggregate(aggregate), m_at(at), m_state(aggregate->walked_state()), m_end(end) {}

    Reference operator*() const {
        if constexpr (std::is_reference_v<Reference>) {
            follow();
            return static_cast<pointer>(m_aggregate->m_data)[m_at];
        } else {
            if (m_at < m_end && m_state == m_aggregate->state())
                if (Reference value = static_cast<pointer>(m_aggregate->m_data)[m_at]; veld_is_object(value))
                    return value;
            follow();
            return static_cast<Reference>(m_aggregate->other_element(static_cast<unsigned>(m_at)));
        }
    }
    pointer operator->() const { return &**this; }
    Reference operator[](std::ptrdiff_t n) const { return *(*this + n); }

    VeldIterator& operator++() { return *this += 1; }
    VeldIterator& operator--() { return *this += -1; }
    VeldIterator operator++(int) {
        VeldIterator before = *this;
        ++*this;
        return before;
    }
    VeldIterator operator--(int) {
        VeldIterator before = *this;
        --*this;
        return before;
    }
    VeldIterator& operator+=(std::ptrdiff_t n) {
        if (!m_end) m_end = static_cast<unsigned>(m_at);
        m_at += static_cast<std::size_t>(n);
        follow(n < 0);
        return *this;
    }
    VeldIterator& operator-=(std::ptrdiff_t n) { return *this += -n; }
    friend VeldIterator operator+(VeldIterator i, std::ptrdiff_t n) { return i += n; }
    friend VeldIterator operator+(std::ptrdiff_t n, VeldIterator i) { return i += n; }
    friend VeldIterator operator-(VeldIterator i, std::ptrdiff_t n) { return i += -n; }
    friend std::ptrdiff_t operator-(const VeldIterator& a, const VeldIterator& b) {
        a.follow();
        b.follow();
        return static_cast<std::ptrdiff_t>(a.m_at - b.m_at);
    }
    friend bool operator==(const VeldIterator& a, const VeldIterator& b) {
        return !b.m_end ? a.is_at_end() : !a.m_end ? b.is_at_end() : a - b == 0;
    }
    friend bool operator!=(const VeldIterator& a, const VeldIterator& b) { return !(a == b); }
    friend bool operator<(const VeldIterator& a, const VeldIterator& b) { return a - b < 0; }
    friend bool operator>(const VeldIterator& a, const VeldIterator& b) { return a - b > 0; }
    friend bool operator<=(const VeldIterator& a, const VeldIterator& b) { return a - b <= 0; }
    friend bool operator>=(const VeldIterator& a, const VeldIterator& b) { return a - b >= 0; }

private:
    // After a step forwards it isn't at its element: that one may have been taken out on purpose.
    void follow(bool is_at_element = true) const {
        if (m_state == m_aggregate->state()) return;
        auto now = m_aggregate->catch_up({m_at, m_end}, m_state, is_at_element);
        m_at = now.at;
        m_end = static_cast<unsigned>(now.end);
        m_state = m_aggregate->walked_state();
    }
    bool is_at_end() const {
        if (m_at < m_end) follow();
        return m_at >= m_end;
    }

    // Kept apart and so wide, compilers hold them in registers.
    Aggregate* m_aggregate = nullptr;
    mutable std::size_t m_at = 0;
    mutable std::uint64_t m_state = 0;
    mutable unsigned m_end = 0;  // 0 behind all elements, where an iterator need not follow to be compared
};

class VELD_API VeldSet : public VeldAggregate {
public:
    using VeldAggregate::VeldAggregate;
    VELD_TYPE(VeldSet)

private:
    friend class VeldAggregate;
    VeldLargeAggregate* m_large = nullptr;
};

#define VELD_AGGREGATE_KIND_(Class, Base)                              \
    class VELD_API Class : public Base {                               \
    public:                                                            \
        using Base::Base;                                              \
        VeldTypePtr& classType() override { return veldtype_##Class; } \
        VELD_TYPE(Class)                                               \
    };

VELD_AGGREGATE_KIND_(VeldList, VeldAggregate)
VELD_AGGREGATE_KIND_(VeldBag, VeldAggregate)
VELD_AGGREGATE_KIND_(VeldArray, VeldAggregate)
// Elements that are pointers.
VELD_AGGREGATE_KIND_(VeldPtrList, VeldList)
VELD_AGGREGATE_KIND_(VeldPtrSet, VeldSet)
VELD_AGGREGATE_KIND_(VeldPtrBag, VeldBag)
VELD_AGGREGATE_KIND_(VeldPtrArray, VeldArray)
// Elements that are enumeration values.
VELD_AGGREGATE_KIND_(VeldEnumList, VeldList)
VELD_AGGREGATE_KIND_(VeldEnumSet, VeldSet)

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
    X* last() { return _element(Base::m_count - 1); }
    X* _element(unsigned i) {
        if (i < Base::m_count && !Base::has_gaps())
            if (X* value = static_cast<X**>(Base::m_data)[i]; veld_is_object(value)) return value;
        return static_cast<X*>(Base::other_element(i));
    }
    X** _data() { return Base::data().template as<X*>(); }  // as stored: references not resolved

    // for (mek_face* face : *faces)
    using Iterator = VeldIterator<VeldObjectsOf, X*>;
    Iterator begin() { return {this, 0, Base::m_count}; }
    Iterator end() { return {this, Base::m_count, 0}; }

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return Self::veld_type(); }
    VeldTypePtr& slotType(VeldAttribute*, unsigned) override { return X::veld_type(); }

protected:
    Self* self() { return static_cast<Self*>(this); }
    static X* shared(X* value) {
        if constexpr (std::is_base_of_v<VeldAggregate, X> || std::is_same_v<VeldObject, X>) veld_share_aggregate(value);
        return value;
    }
};

template <class Self, class X, class Base = VeldPtrBag> class VeldBagOf : public VeldObjectsOf<Self, X, Base> {
public:
    using veld_base = VeldBagOf;
    using VeldObjectsOf<Self, X, Base>::VeldObjectsOf;
    Self* add(X* value) {
        this->_add(this->shared(value), X::veld_type());
        return this->self();
    }
    Self* addIfAbsent(X* value) {
        this->_addIfAbsent(this->shared(value), X::veld_type());
        return this->self();
    }
};

// Takes what a bag takes, and more.
template <class Self, class X> class VeldListOf : public VeldBagOf<Self, X, VeldPtrList> {
public:
    using veld_base = VeldListOf;
    using VeldBagOf<Self, X, VeldPtrList>::VeldBagOf;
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
    using Iterator = VeldIterator<VeldAggregate, E&>;
    Iterator begin() { return {this, 0, Base::m_count}; }
    Iterator end() { return {this, Base::m_count, 0}; }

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
