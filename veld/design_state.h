// What a design has beside its objects. Internal.
#pragma once

#include <veld/number_index.h>
#include <veld/store.h>

class VeldDesign::State {
public:
    explicit State(VeldDesign* design) : section(design) {}

    std::string name;
    std::atomic<int> holders{1};  // the workspace and the designs that use it as a schema
    VeldDesignSection section;
    VeldAPContext* context = nullptr;
    std::vector<VeldDesign*> schemas;
    std::unordered_map<std::string, VeldObject*> names;
    std::unordered_map<std::string, VeldDomain*> domains;
    DictionaryOfString* aliases = nullptr;
    bool usable_schema = false;

    VeldNumberIndex numbers;

    // The highest number, as long as all objects are known to have one of their own, in ascending order; else 0.
    std::uint64_t last_in_order = 0;

    // Of the exchange file that the design came from.
    std::vector<VeldObject*> headers;
    void add_header(VeldObject* just_made) {
        section.store().hide_last_entity();
        headers.push_back(just_made);
    }
    VeldAPContext* file_context = nullptr;  // the protocol chosen at reading

    // What texts that were kept refer to by the numbers of the file, in their order. No record has those without
    // object.
    struct KeptReference {
        std::uint64_t number;
        VeldObject* object;
    };
    std::vector<KeptReference> kept_references;

    // Of objects that deferred references wait for.
    std::vector<std::uint64_t> awaited_numbers;

    // Of a schema: combined classes in order, those that come first when none fits exactly, and the names of
    // defined types with what stores their values.
    std::vector<VeldType*> complexes;
    std::vector<VeldType*> fit_priority;
    struct DefinedType {
        VeldDomain* stored_as;
        std::string declared_on;  // another defined type, or empty
    };
    std::unordered_map<std::string, DefinedType> defined_types;
};

std::string veld_lower(std::string text);

// The time, as headers of files have it.
std::string veld_time_stamp();
