// Designs: where objects live.
#pragma once

#include <veld/dictionary.h>
#include <veld/message.h>
#include <veld/text.h>

#include <iterator>
#include <memory>
#include <utility>

// An application protocol: a schema name and a number. Contexts stay for the life of the process.
class VELD_API VeldAPContext {
public:
    VeldAPContext(const char* name, int number);
    VeldAPContext(const VeldAPContext&) = delete;
    VeldAPContext& operator=(const VeldAPContext&) = delete;

    const char* name() const { return m_name; }
    int number() const { return m_number; }

    static VeldAPContext* find(const char* name);  // the whole name, case ignored
    static VeldAPContext* find(int number);        // the first one registered under the number

protected:
    ~VeldAPContext() = default;

private:
    VeldStringObject m_name;
    int m_number;
};

// Owns the memory of its objects, their texts and the elements of their aggregates. A design makes its own.
class VELD_API VeldDesignSection {
public:
    ~VeldDesignSection();
    VeldDesignSection(const VeldDesignSection&) = delete;
    VeldDesignSection& operator=(const VeldDesignSection&) = delete;

    VeldDesign* design() const { return m_design; }

    // Its own protocol context, or else its design's.
    VeldAPContext* ap_context() const;
    void own_ap_context(VeldAPContext* context);

    // The section whose memory holds the address; null for any other memory.
    static VeldDesignSection* of(const void* address) noexcept;

    class Store;  // the memory itself, internal
    Store& store() { return *m_store; }

private:
    friend class VeldDesign;
    explicit VeldDesignSection(VeldDesign* design);
    // Holds what belongs to no design. It lives as long as the process.
    static VeldDesignSection& process();

    VeldDesign* m_design;
    VeldAPContext* m_context = nullptr;
    std::unique_ptr<Store> m_store;
};

class VELD_API VeldDesign : public VeldObject {
public:
    const char* design_name() const;
    VeldDesignSection* dflt_section();

    // Its own protocol context.
    VeldAPContext* own_ap_context() const;
    void own_ap_context(VeldAPContext* context);

    // An instance of the domain; an aggregate with room for that many elements.
    VeldObject* pnewInstance(VeldDomain* domain, unsigned capacity);

    void addName(const char* name, VeldObject* object);
    VeldObject* findObject(const char* name);
    // By p21_id or oid. Of several with one number the first made has it, and keeps it when the design is written.
    VeldObject* findObject(std::uint64_t number);

    // As a user of schemas.
    void addSchema(VeldDesign* schema);  // one that it has already is not added again
    const std::vector<VeldDesign*>& schemas() const;

    // As a schema: its domains, the aliases of their names, and whether it is fit for use.
    VeldDomain* findDomain(const char* name);  // case ignored
    DictionaryOfString* aliases();
    void aliases(DictionaryOfString* dictionary);  // owned by the design from then on
    // Binds the dictionary's domains to the registered classes. A domain that does not resolve is reported.
    void activate() override;
    bool is_schema() const;

    // A record of the header section: "file_description", "file_name", "file_schema". The first two are made for a
    // design that has none yet; null stands for others that it lacks.
    VeldObject* header(const char* name);

    void* _address() override { return this; }

    class State;  // internal
    State& state() { return *m_state; }

private:
    friend class VeldDesignSection;
    friend class VeldInterface;
    explicit VeldDesign(const char* name);
    ~VeldDesign() override;
    void release();

    std::unique_ptr<State> m_state;
};

// A new object in the design, which owns it: veld_make<mek_product>(design). Without a design it is made with new, as
// the objects are that have none.
template <class T> T* veld_make(VeldDesign* design) { return design ? new (design->dflt_section(), nullptr) T : new T; }

// The prefix of an object identifier as exchange between designs uses it, and the numbers it stands for here.
struct VeldOIDPrefix {
    unsigned char bytes[20];
    unsigned base;
};

class VELD_API VeldDesignIndex {
public:
    VeldDesignIndex() = default;
    VeldDesignIndex(const VeldDesignIndex&) = delete;  // Windows exports what there is, and this could not be made
    VeldDesignIndex& operator=(const VeldDesignIndex&) = delete;

    const VeldOIDPrefix* findPrefix(const VeldOIDPrefix* prefix) const;
    const VeldOIDPrefix* addPrefix(const VeldOIDPrefix* prefix);

private:
    std::vector<std::unique_ptr<VeldOIDPrefix>> m_prefixes;
};

// The one way to designs.
class VELD_API VeldInterface {
public:
    VeldDesign* newDesign(const char* name, void* unused = nullptr);
    // Gives all of its memory back; that of a schema with the last design that uses it. Nothing may refer to its
    // objects any more, from other designs neither.
    void closeDesign(VeldDesign* design);
    // Both look in memory only; the second reports a design that is not there, unless that message is switched off.
    VeldDesign* findDesignInWorkspace(const char* name);
    VeldDesign* findDesign(const char* name);
    void error(const char* format, ...) VELD_PRINTF(2, 3);
    VeldDesignIndex* design_index();
};
extern VELD_API VeldInterface VELD;

// Sets the short names of the schema's domains from its alias dictionary.
VELD_API void veld_merge_aliases(VeldDesign* schema, DictionaryOfString* aliases);

// Walks the entity objects that a design has when the walk begins, in the order in which they came to be. Those that
// are deleted meanwhile are not reached. A null design has none.
class VELD_API VeldWalk {
public:
    VeldWalk(VeldDesign* design, VeldType* type);  // a null type: all of them
    VeldWalk(VeldWalk&&) noexcept;
    ~VeldWalk();
    // Start of the next object and its type; false at the end.
    bool next();
    void* start() const { return m_start; }
    VeldType* type() const { return m_type; }
    // The part of the type that was asked for.
    void* part() const { return m_part; }
    VeldObject* object() const;

private:
    struct State;
    std::unique_ptr<State> m_state;
    void* m_start = nullptr;
    void* m_part = nullptr;
    VeldType* m_type = nullptr;
};

template <class T> class VeldInstances {
public:
    explicit VeldInstances(VeldDesign* design) : m_design(design) {
        static_assert(std::is_same_v<typename T::veld_self, T>, "this class is not registered");
    }

    class Iterator {
    public:
        using iterator_category = std::input_iterator_tag;
        using value_type = T*;
        using difference_type = std::ptrdiff_t;
        using pointer = T* const*;
        using reference = T*;

        Iterator() = default;
        explicit Iterator(VeldWalk walk) : m_walk(std::make_shared<VeldWalk>(std::move(walk))) { ++*this; }
        T* operator*() const { return m_object; }
        Iterator& operator++() {
            m_object = m_walk->next() ? static_cast<T*>(m_walk->part()) : nullptr;
            return *this;
        }
        Iterator operator++(int) {
            Iterator before = *this;
            ++*this;
            return before;
        }
        friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_object == b.m_object; }
        friend bool operator!=(const Iterator& a, const Iterator& b) { return a.m_object != b.m_object; }

    private:
        std::shared_ptr<VeldWalk> m_walk;
        T* m_object = nullptr;
    };
    Iterator begin() const { return Iterator(VeldWalk(m_design, T::veld_type().operator->())); }
    Iterator end() const { return {}; }

private:
    VeldDesign* m_design;
};

// for (mek_product* product : veld_instances<mek_product>(design))
template <class T> VeldInstances<T> veld_instances(VeldDesign* design) { return VeldInstances<T>(design); }
