/*
 * Finds the types, classes and members of a design's schemas that the keywords of an exchange file
 * stand for. A keyword becomes an entity by its name or an alias. The entities of a combined
 * record become one class, by an exact match or else by the best score, and the answer is
 * remembered for that set. A value finds its member by following what its type is declared on.
 * Outside the scoring, schemas are asked in order and the first answer counts.
 */
#include <veld/part21/names.h>

#include <algorithm>
#include <tuple>

namespace p21 {

namespace {

bool contains(const std::vector<const VeldType*>& types, const VeldType* type) {
    return std::find(types.begin(), types.end(), type) != types.end();
}

// Goes up before it adds, so supertypes come before their subtypes. An entity reached on two ways
// is listed once, and a combined class is passed through without being listed itself.
void add_entities(const VeldType* type, std::vector<const VeldType*>& entities) {
    if (type == veldtype_VeldStructure.raw() || contains(entities, type)) return;
    for (VeldTypePtr* super : type->supers()) add_entities(super->operator->(), entities);
    if (!type->is_complex()) entities.push_back(type);
}

}  // namespace

std::vector<const VeldType*> entities_of(const VeldType* type) {
    std::vector<const VeldType*> entities;
    add_entities(type, entities);
    return entities;
}

// The entity that declares the attribute doesn't count, only one below it whose domain has the
// mark.
bool holds_whole_numbers(const std::vector<const VeldType*>& entities, const VeldField& field) {
    return field.kind == VeldKind::real && std::any_of(entities.begin(), entities.end(), [&](const VeldType* entity) {
               return entity->domain() && entity->domain()->p21_whole_numbers && entity != field.declared_by &&
                      entity->is_a(field.declared_by);
           });
}

VeldType* Names::entity(const std::string& keyword) const {
    for (VeldDesign* schema : m_schemas) {
        VeldDomain* domain = schema->findDomain(keyword.c_str());
        VeldType* type = domain ? domain->type() : nullptr;
        if (type && type->kind() == VeldKind::object && !type->is_complex()) return type;
        // The alias is tried before the next schema, so an alias in an earlier schema wins over a
        // proper name in a later one.
        const char* other = schema->aliases() ? schema->aliases()->get(keyword.c_str()) : nullptr;
        domain = other ? schema->findDomain(other) : nullptr;
        type = domain ? domain->type() : nullptr;
        if (type && type->kind() == VeldKind::object && !type->is_complex()) return type;
    }
    return nullptr;
}

// Those of which no other one is a subtype.
static std::vector<VeldType*> leaves_of(const std::vector<VeldType*>& entities) {
    std::vector<VeldType*> leaves;
    for (VeldType* type : entities) {
        auto below = [type](const VeldType* other) { return other != type && other->is_a(type); };
        if (std::none_of(entities.begin(), entities.end(), below) &&
            std::find(leaves.begin(), leaves.end(), type) == leaves.end())
            leaves.push_back(type);
    }
    return leaves;
}

VeldType* Names::combination(std::vector<VeldType*> entities) {
    // Real records combine some ten entities.
    constexpr std::size_t most_entities = 100;
    if (entities.size() > most_entities) return nullptr;
    // The class must not depend on the order of the parts, nor on that in which a system registers types.
    std::sort(entities.begin(), entities.end());
    // The map has its own copy of the key, which stays in address order when the sort below
    // changes entities. A null result is kept too, so a set that fits nothing isn't searched for
    // again.
    auto [known, added] = m_combinations.emplace(entities, nullptr);
    if (!added) return known->second;
    std::sort(entities.begin(), entities.end(), [](auto* a, auto* b) { return std::strcmp(a->name(), b->name()) < 0; });
    return known->second = class_for(entities);
}

VeldType* Names::class_for(const std::vector<VeldType*>& entities) {
    std::vector<VeldType*> leaves = leaves_of(entities);
    // A single leaf has all the others as supertypes, so it is the class.
    if (leaves.size() == 1) return leaves.front();
    for (VeldDesign* schema : m_schemas)
        for (VeldType* type : schema->state().complexes) {
            auto is_leaf = [&leaves](VeldTypePtr* super) {
                return std::find(leaves.begin(), leaves.end(), super->raw()) != leaves.end();
            };
            // The sizes must agree, or a class of B and C alone would pass for the leaves B, C and
            // D.
            if (type->supers().size() == leaves.size() &&
                std::all_of(type->supers().begin(), type->supers().end(), is_leaf))
                return type;
        }
    constexpr std::size_t most_searches = 1000;  // real files combine them in some ten ways
    // Only searches without an exact match count towards the limit. Past it a new set gets null,
    // while known sets still get their answer from the map.
    return m_searches++ < most_searches ? best_fit(entities) : nullptr;
}

VeldType* Names::best_fit(const std::vector<VeldType*>& entities) const {
    VeldType* best = nullptr;
    // Entities that it holds: of the priority list, of the record, and of those that have no attributes, as they are
    // only there to tell what the object is.
    std::tuple<std::size_t, std::size_t, std::size_t> best_score;
    // Scores compare from left to right: if one class holds B and C and another B and D, having D
    // on the priority list decides before the other counts matter. On a tie the class met first
    // stays, so the entities have to come in a fixed order.
    auto consider = [&](VeldType* type, const std::vector<VeldType*>& priority) {
        std::size_t held = 0, prior = 0, telling = 0;
        for (const VeldType* entity : entities_of(type)) {
            // Nor may it hold what the record is not.
            auto is_one = [entity](const VeldType* other) { return other->is_a(entity); };
            if (std::none_of(entities.begin(), entities.end(), is_one)) return;
            held += std::find(entities.begin(), entities.end(), entity) != entities.end();
            prior += std::find(priority.begin(), priority.end(), entity) != priority.end();
            telling += entity->variables().empty();
        }
        std::tuple score(prior, held, telling);
        if (!best || score > best_score) {
            best = type;
            best_score = score;
        }
    };
    for (VeldDesign* schema : m_schemas)
        for (VeldType* type : schema->state().complexes) consider(type, schema->state().fit_priority);
    for (VeldType* type : entities)
        for (VeldDesign* schema : m_schemas) {
            consider(type, schema->state().fit_priority);
            for (VeldType* subtype : type->subtypes())  // a dictionary need not list all of them
                if (subtype->is_complex()) consider(subtype, schema->state().fit_priority);
        }
    return best;
}

Path Names::member_for(VeldType* select, const std::string& keyword) const {
    std::string name = veld_lower(keyword);
    for (bool renamed = false;; renamed = true) {
        // A member's name is compared without its first character, and a member that is an object
        // never matches.
        Path path = VeldMemberPath::nearest(select, [&name](const VeldVariable& member, const VeldType* type) {
            return type->kind() != VeldKind::object && name == member.name + 1 ? 0 : VeldType::absent;
        });
        path.renamed = renamed;
        // Without a match, the type that this one is declared on is tried next, and so on. An
        // empty path comes back when nothing is left to follow.
        const char* base = path.steps.empty() ? declared_on(name) : nullptr;
        if (!base) return path;
        name = base;
    }
}

const char* Names::declared_on(const std::string& name) const {
    for (VeldDesign* schema : m_schemas) {
        auto& types = schema->state().defined_types;
        auto found = types.find(name);
        if (found != types.end() && !found->second.declared_on.empty()) return found->second.declared_on.c_str();
    }
    return nullptr;
}

bool Names::is_declared_on(const char* name, const char* base) const {
    // Only the first name is made lower case here, so the base must come in lower case. A type
    // counts as declared on itself.
    for (std::string type = veld_lower(name); type != base;) {
        const char* next = declared_on(type);
        if (!next) return false;
        type = next;
    }
    return true;
}

}  // namespace p21
