// Generated from schema/representation/representations.exp.
#pragma once

#include <meklib/declarations.h>
#include <veld/schema_class.h>

// A named set of items with the context they belong to. The three members start as null, and the
// setters pass this object along as the owner instead of assigning the members directly.
class VELD_CLASS mek_representation : public virtual VeldStructure {
    VELD_ENTITY(MEKLIB_API, mek_representation, VeldStructure)
public:
    char* name() { return m_name; }
    // Takes the address of the member because the runtime changes the pointer itself.
    void name(const char* value) { veld_update_prim(this, &m_name, value); }
    SetOfmek_representation_item* items() {
        // The set is fetched with its runtime type, whereas the single reference to the context
        // below needs none.
        return veld_aggregate(this, m_items, veldtype_SetOfmek_representation_item);
    }
    void items(SetOfmek_representation_item* value) { veld_store_aggregate(this, m_items, value); }
    mek_representation_context* context_of_items() { return veld_reference(this, m_context_of_items); }
    void context_of_items(mek_representation_context* value) { veld_store(this, m_context_of_items, value); }

private:
    char* m_name = nullptr;
    SetOfmek_representation_item* m_items = nullptr;
    mek_representation_context* m_context_of_items = nullptr;
};

VELD_LIST(MEKLIB_API, ListOfmek_representation, mek_representation)
VELD_SET(MEKLIB_API, SetOfmek_representation, mek_representation)
