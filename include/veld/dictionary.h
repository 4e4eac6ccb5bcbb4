// Data dictionaries: the domains and attributes of a schema, and dictionaries of texts.
#pragma once

#include <veld/values.h>

#include <memory>
#include <string>
#include <vector>

class VELD_API VeldAttribute : public VeldStructure {
public:
    VeldAttribute() noexcept;

    const char* name() const { return m_name; }
    VeldDomain* domain();

    // The variable of a registered type that this attribute stands for; null when it stands for none.
    VeldType* owner() const { return m_owner; }
    unsigned variable() const { return m_variable; }
    void bind(VeldType* owner, unsigned variable);

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return veldtype_VeldAttribute; }
    VELD_ALLOCATION(VeldAttribute)

private:
    friend struct VeldBuiltinTypes;
    char* m_name = nullptr;
    VeldDomain* m_domain = nullptr;
    VeldType* m_owner = nullptr;
    unsigned m_variable = 0;
};

VELD_RUNTIME_AGGREGATE(ListOfVeldAttribute, VeldListOf, VeldAttribute, veldtype_VeldAttribute)

class VELD_API VeldDomain : public VeldStructure {
public:
    VeldDomain() noexcept;
    explicit VeldDomain(VeldType* type);

    const char* name() const { return m_name; }
    // The name under which exchange files may abbreviate this one; null when it has none.
    const char* short_name() const { return m_short_name; }
    void short_name(const char* name) { veld_update_prim(this, &m_short_name, name); }
    // That of another name that some protocol has for the entity.
    void add_short_name(const char* name);
    bool has_short_name(const char* name) const;

    ListOfVeldDomain* supers() const { return m_supers; }
    ListOfVeldAttribute* attributes() const { return m_attributes; }
    // All attributes of a record: those of the ancestors and its own, in record order. A class that no dictionary
    // describes has none here.
    ListOfVeldAttribute* typeAttributes();

    // The class behind the domain. One without a class of its own gets a type of generic records.
    VeldType* type();
    void type(VeldType* type) { m_type = type; }

    // The entity name to write for an object, or null for the schema's own.
    const char* (*p21_write_name)(VeldDomain* domain, VeldObject* object) = nullptr;
    // The attributes that a record read under this name holds.
    ListOfVeldAttribute* (*p21_read_attributes)(VeldDomain* domain, VeldObject* object, const char* name) = nullptr;
    // The REALs that the entity inherits hold whole numbers here, which exchange files write without a point.
    bool p21_whole_numbers = false;
    // Longer lists of the entity are a mistake, mostly commas for decimal points.
    unsigned p21_longest_list = ~0u;

    void* _address() override { return this; }
    VeldTypePtr& classType() override { return veldtype_VeldDomain; }
    VELD_ALLOCATION(VeldDomain)

private:
    friend struct VeldBuiltinTypes;
    char* m_name = nullptr;
    char* m_short_name = nullptr;
    ListOfString* m_other_short_names = nullptr;
    ListOfVeldDomain* m_supers = nullptr;
    ListOfVeldAttribute* m_attributes = nullptr;
    ListOfVeldAttribute* m_record = nullptr;
    VeldType* m_type = nullptr;
};

VELD_RUNTIME_AGGREGATE(ListOfVeldDomain, VeldListOf, VeldDomain, veldtype_VeldDomain)

// Finds the position of a key.
class VELD_API VeldDictionary : public VeldObject {
public:
    VeldDictionary();
    ~VeldDictionary() override;

    void caseSensitive(char sensitive);   // a new dictionary is
    unsigned findIndex(const char* key);  // veld_not_found when it is absent
    const char* key(unsigned i) const;
    unsigned size() override;
    using VeldObject::size;
    void* _address() override { return this; }

protected:
    unsigned index_for(const char* key);  // its position, new or old

private:
    struct Index;
    std::unique_ptr<Index> m_index;
};

class VELD_API DictionaryOfString : public VeldDictionary {
public:
    DictionaryOfString();
    void put(const char* key, const char* value);  // keeps copies of both
    ListOfString* listOfValues() { return &m_values; }
    const char* get(const char* key) { return m_values.get(findIndex(key)); }

private:
    ListOfString m_values;
};
