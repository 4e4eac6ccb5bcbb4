// What the entity and type names of an exchange file mean to the schemas of a design.
#pragma once

#include <veld/design_state.h>
#include <veld/member_path.h>

#include <map>
#include <string>
#include <vector>

namespace p21 {

using Path = VeldMemberPath;

class Names {
public:
    explicit Names(VeldDesign* design) : m_schemas(design->schemas()) {}

    // The entity that the keyword names, by its own name, its short one or another that some protocol gives it.
    VeldType* entity(const std::string& keyword) const;

    // The class for a combined record with these entities: its own, or the one that holds most of them; null when
    // nothing fits.
    VeldType* combination(std::vector<VeldType*> entities);

    // The member for a value of the type that the keyword names.
    Path member_for(VeldType* select, const std::string& keyword) const;

    // Whether the type named first is the second one, or declared on it.
    bool is_declared_on(const char* name, const char* base) const;

private:
    VeldType* class_for(const std::vector<VeldType*>& entities);
    VeldType* best_fit(const std::vector<VeldType*>& entities) const;
    const char* declared_on(const std::string& name) const;

    const std::vector<VeldDesign*>& m_schemas;
    std::map<std::vector<VeldType*>, VeldType*> m_combinations;
    std::size_t m_searches = 0;
};

// The entities whose partial records an object of the type has, itself included unless it is a combined class.
std::vector<const VeldType*> entities_of(const VeldType* type);

// Whether one of these entities narrows the attribute, declared as a REAL, to whole numbers.
bool holds_whole_numbers(const std::vector<const VeldType*>& entities, const VeldField& field);

}  // namespace p21
