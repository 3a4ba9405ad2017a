#include "Ifc.h"

#include "common/Saturate.h"
#include "IfcShape.h"
#include "Limits.h"
#include "Looks.h"
#include "Matrix.h"
#include "Welding.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <stdexcept>
#include <string>

namespace
{

// Which of a product's values is what.
enum : size_t { ID = 0, NAME = 2, PLACE = 5, SHAPE = 6 };

// Files have kinds in capitals alone. These are of several words: "IfcRampFlight".
constexpr std::string_view NAMES =
    " AirTerminal BeamStandardCase BuildingElementPart BuildingElementProxy BuildingStorey "
    "CableCarrierSegment CableSegment ColumnStandardCase CurtainWall DiscreteAccessory "
    "DistributionChamberElement DistributionControlElement DistributionElement "
    "DistributionFlowElement DuctFitting DuctSegment ElementAssembly EnergyConversionDevice "
    "FacilityPart FlowController FlowFitting FlowMovingDevice FlowSegment FlowStorageDevice "
    "FlowTerminal FlowTreatmentDevice FurnishingElement GeographicElement LightFixture "
    "MechanicalFastener MemberStandardCase PipeFitting PipeSegment PlateStandardCase "
    "ProjectionElement RampFlight ReinforcingBar ReinforcingMesh SanitaryTerminal ShadingDevice "
    "SlabStandardCase SpaceHeater SpatialZone StairFlight SystemFurnitureElement TransportElement "
    "VirtualElement WallStandardCase WasteTerminal ";

std::string GetKindName(std::string_view kind)
{
    constexpr size_t START = 3; // behind "IFC"
    static const std::string capitals = [] {
        std::string names(NAMES);
        std::ranges::transform(names, names.begin(), toupper);
        return names;
    }();
    std::string name(kind.substr(std::min(START, kind.size())));
    if (const size_t at = capitals.find(' ' + name + ' '); at != capitals.npos)
        return "Ifc" + std::string(NAMES.substr(at + 1, name.size()));
    std::transform(name.begin() + !name.empty(), name.end(), name.begin() + !name.empty(), tolower);
    return "Ifc" + name;
}

// Rooms and holes would hide what people look for.
bool IsSeen(std::string_view kind)
{
    constexpr std::string_view HIDDEN[] = {
        "IFCSPACE", "IFCSPATIALZONE", "IFCOPENING",    "IFCVOIDING",         "IFCANNOTATION",
        "IFCGRID",  "IFCVIRTUAL",     "IFCSTRUCTURAL", "IFCEXTERNALSPATIAL", "IFCDISTRIBUTIONPORT"};
    return kind == "IFCSPACEHEATER" ||
           std::ranges::none_of(HIDDEN, [=](auto start) { return kind.starts_with(start); });
}

bool IsProduct(const STEPENTITY& entity, const STEPVALUES& values)
{
    constexpr size_t IDSIZE = 24; // with its marks
    return values[ID].size() == IDSIZE && !entity.kind.starts_with("IFCREL") &&
           (values[PLACE].starts_with('#') || values[SHAPE].starts_with('#'));
}

class READER
{
public:
    explicit READER(std::string_view text) : file(text), shapes(file) {}

    void Read()
    {
        for (const STEPENTITY& entity : file.entities)
            Note(entity);
        for (const STEPENTITY* const project : projects)
            SetUnits(*project);
        FindMaterials();

        model.unit = 1;
        MODELNODE& top = model.nodes.emplace_back();
        for (int i = 0; i < 3; ++i)
            top.matrix.m[i][i] = shapes.curves.metre;
        for (const STEPENTITY* const project : projects)
            AddChildren(*project, 0, {}, 0);
        AddParts();
        for (const STEPENTITY* const product : products) // some hang nowhere
            if (!added.contains(product->number) && product->Split()[SHAPE] != "$" &&
                IsSeen(product->kind)) {
                steps.push_back({product, 0, 1, {}});
                AddParts();
            }
        if (model.meshes.empty())
            throw std::runtime_error(shapes.isPartial ? "its shapes are of kinds that can't be read"
                                                      : "the file holds no model");
        model.fault = file.isCut         ? MODEL_CUT
                      : file.isDamaged   ? "is damaged"
                      : shapes.isPartial ? "has shapes that can't be read"
                                         : "";
    }

    const STEPFILE file;
    MODEL model;

private:
    struct STEP {
        const STEPENTITY* product;
        uint32_t parent, level;
        MATRIX above;       // where the parent stands
        uint64_t whole = 0; // the parent's number in the file
    };

    struct MESH {
        uint32_t number = MODEL_NONE;
        MATRIX place;
    };

    using LINKS = std::multimap<uint64_t, const STEPENTITY*>;

    // Entities that say something of others are found by these.
    void Note(const STEPENTITY& entity)
    {
        static constexpr struct {
            std::string_view kind;
            LINKS READER::*links;
            size_t from, to; // which of its values
        } RELATIONS[] = {{"IFCRELAGGREGATES", &READER::children, 4, 5},
                         {"IFCRELNESTS", &READER::children, 4, 5},
                         {"IFCRELPROJECTSELEMENT", &READER::children, 4, 5},
                         {"IFCRELCONTAINEDINSPATIALSTRUCTURE", &READER::children, 5, 4},
                         {"IFCRELVOIDSELEMENT", &READER::openings, 4, 5},
                         {"IFCRELASSOCIATESMATERIAL", &READER::substances, 4, 5},
                         {"IFCRELDEFINESBYTYPE", &READER::types, 4, 5},
                         {"IFCMATERIALDEFINITIONREPRESENTATION", &READER::looksOfSubstances, 3, 2}};
        const std::string_view kind = entity.kind;
        for (const auto& relation : RELATIONS)
            if (kind == relation.kind) {
                const STEPVALUES values = entity.Split();
                for (const STEPENTITY* const one : file.GetAll(values[relation.from]))
                    for (const STEPENTITY* const other : file.GetAll(values[relation.to]))
                        (this->*relation.links).emplace(one->number, other);
                return;
            }
        if (kind == "IFCPROJECT")
            projects.push_back(&entity);
        else if (kind == "IFCSTYLEDITEM")
            styled.push_back(&entity);
        else if (kind == "IFCINDEXEDCOLOURMAP")
            colored.push_back(&entity);
        else if (!kind.starts_with("IFCPROPERTY") && entity.text.starts_with('\'') &&
                 IsProduct(entity, entity.Split()))
            products.push_back(&entity);
    }

    // --- Units

    void SetUnits(const STEPENTITY& project)
    {
        for (const STEPENTITY* const unit : file.GetAll(file.Get(project.Split()[8]).text)) {
            const std::string_view kind = unit->Split()[1];
            if (kind == ".LENGTHUNIT.")
                shapes.curves.metre = GetUnit(*unit);
            else if (kind == ".PLANEANGLEUNIT.")
                shapes.curves.degree = GetUnit(*unit);
        }
    }

    // In metres or radians. Feet and degrees are so many of another unit.
    double GetUnit(const STEPENTITY& unit) const
    {
        constexpr std::pair<std::string_view, double> PREFIXES[] = {{".KILO.", 1e3},
                                                                    {".DECI.", 0.1},
                                                                    {".CENTI.", 0.01},
                                                                    {".MILLI.", 1e-3},
                                                                    {".MICRO.", 1e-6}};
        const STEPVALUES values = unit.Split();
        double size = 1;
        if (unit.kind.starts_with("IFCCONVERSIONBASEDUNIT")) {
            const STEPVALUES measure = file.Get(values[3]).Split();
            const STEPENTITY& other = file.Get(measure[1]);
            size = GetStepNumber(measure[0], 1) * (other.kind == "IFCSIUNIT" ? GetUnit(other) : 1);
        }
        for (const auto& [prefix, factor] : PREFIXES)
            if (unit.kind == "IFCSIUNIT" && values[2] == prefix)
                size = factor;
        return size > 0 ? size : 1;
    }

    // --- Colours

    void FindMaterials()
    {
        for (const STEPENTITY* const item : styled) {
            const STEPVALUES values = item->Split();
            const uint32_t material = GetMaterial(values[1]);
            if (material && values[0].starts_with('#'))
                shapes.materials.emplace(file.Get(values[0]).number, material);
        }
        for (const STEPENTITY* const map : colored) {
            const STEPVALUES values = map->Split(); // faces, opacity, colours, numbers of these
            const double opacity = GetStepNumber(values[1], 1);
            const auto numbers = GetStepNumbers<double>(file.Get(values[2]).text);
            IFCSHAPES::COLORS& colors = shapes.colors[file.Get(values[0]).number];
            for (size_t i = 0; i + 3 <= numbers.size(); i += 3)
                colors.materials.push_back(
                    AddMaterial("", {numbers[i], numbers[i + 1], numbers[i + 2]}, opacity));
            colors.faces = GetStepNumbers<uint32_t>(values[3]);
        }
    }

    uint32_t AddMaterial(std::string name, const VECTOR& color, double opacity, float highlight = 1)
    {
        uint32_t bits = 0;
        for (const double part : {color.x, color.y, color.z, opacity})
            bits = bits << 8 | Saturate<uint8_t>(255 * part + 0.5);
        return looks.GetMaterial(Keep(std::move(name)), bits, highlight);
    }

    // The first of these styles that a surface has, or 0. Older files have lists of styles in
    // between.
    uint32_t GetMaterial(std::string_view styles)
    {
        for (const STEPENTITY* const style : file.GetAll(styles)) {
            const bool isList = style->kind == "IFCPRESENTATIONSTYLEASSIGNMENT";
            for (const STEPENTITY* const its :
                 isList ? file.GetAll(style->text) : std::vector{style})
                if (its->kind == "IFCSURFACESTYLE")
                    for (const STEPENTITY* const part : file.GetAll(its->Split()[2]))
                        if (part->kind.starts_with("IFCSURFACESTYLESHADING") ||
                            part->kind.starts_with("IFCSURFACESTYLERENDERING"))
                            return GetMaterial(*its, *part);
        }
        return 0;
    }

    // The shading has a colour, transparency, a diffuse colour and, as the seventh, that of
    // highlights. Both may be shares of the first.
    uint32_t GetMaterial(const STEPENTITY& style, const STEPENTITY& shading)
    {
        const STEPVALUES values = shading.Split();
        const auto getColor = [&](std::string_view reference) {
            const STEPVALUES color = file.Get(reference).Split(); // a name comes first
            return VECTOR(GetStepNumber(color[1]), GetStepNumber(color[2]),
                          GetStepNumber(color[3]));
        };
        const double share = GetStepNumber(values[2]); // none for mirrors
        const VECTOR color = values[2].starts_with('#')
                                 ? getColor(values[2])
                                 : getColor(values[0]) * (share > 0 ? share : 1);
        const bool hasShare = !values[6].starts_with('#');
        const double highlight = hasShare ? GetStepNumber(values[6], 1) : 1;
        return AddMaterial(GetStepText(style.Split()[0]), color, 1 - GetStepNumber(values[1]),
                           float(std::clamp(highlight, 0., 1.)));
    }

    // By what a part or its type is made of; 0 when that has no colour.
    uint32_t GetMaterialOf(const STEPENTITY& part)
    {
        std::vector<uint64_t> owners{part.number};
        for (auto [it, end] = types.equal_range(part.number); it != end; ++it)
            owners.push_back(it->second->number);
        for (const uint64_t owner : owners)
            for (auto [it, end] = substances.equal_range(owner); it != end; ++it)
                if (const uint32_t material = GetMaterialOfSubstance(*it->second, 0))
                    return material;
        return 0;
    }

    // It may consist of layers and the like: the first that has a colour shows it.
    uint32_t GetMaterialOfSubstance(const STEPENTITY& substance, uint32_t level)
    {
        CheckLevel(level);
        const auto [place, isNew] = materialsOfSubstances.try_emplace(substance.number, 0);
        if (!isNew)
            return place->second;
        for (auto [it, end] = looksOfSubstances.equal_range(substance.number); it != end; ++it)
            for (const STEPENTITY* const item : file.GetAll(it->second->Split()[3]))
                if (const uint32_t material = GetMaterial(item->Split()[1]))
                    return place->second = material;
        for (const STEPENTITY* const inner : file.GetAll(substance.text))
            if (inner->kind.starts_with("IFCMATERIAL"))
                if (const uint32_t material = GetMaterialOfSubstance(*inner, level + 1))
                    return place->second = material;
        return 0;
    }

    // --- Parts

    MATRIX GetPlace(std::string_view reference) const
    {
        MATRIX matrix;
        for (uint32_t level = 0; reference.starts_with('#'); ++level) {
            CheckLevel(level);
            const STEPENTITY& place = file.Get(reference);
            const STEPVALUES values = place.Split(); // beside which other place, and where
            const bool isAlongLine = place.kind == "IFCLINEARPLACEMENT";
            matrix = shapes.curves.GetPlace(values[isAlongLine ? 2 : 1]) * matrix;
            reference = isAlongLine ? "" : values[0];
        }
        return matrix;
    }

    void AddChildren(const STEPENTITY& part, uint32_t node, const MATRIX& place, uint32_t level)
    {
        const auto [begin, end] = children.equal_range(part.number);
        for (auto it = end; it != begin;) // the last step is taken first
            steps.push_back({(--it)->second, node, level + 1, place, part.number});
    }

    void AddParts()
    {
        while (!steps.empty()) {
            const STEP step = steps.back();
            steps.pop_back();
            const STEPENTITY& part = *step.product;
            const STEPVALUES values = part.Split();
            if (!added.insert(part.number).second || part.kind == "IFCANNOTATION" ||
                part.kind == "IFCDISTRIBUTIONPORT")
                continue;
            CheckParts(step.level, model.nodes.size());
            const auto node = uint32_t(model.nodes.size());
            const std::string name = values[NAME] == "$" ? "Unnamed" : GetStepText(values[NAME]);
            model.nodes.emplace_back().name =
                Keep(GetKindName(part.kind) + '_' + name + '_' + GetStepText(values[ID]));
            MATRIX place = GetPlace(values[PLACE]);
            uint32_t mesh = MODEL_NONE;
            if (IsSeen(part.kind))
                mesh = GetMesh(part, GetHoles(step), place);
            model.nodes[node].mesh = mesh;
            model.nodes[node].parent = step.parent;
            model.nodes[node].matrix = ToRows(MATRIX(step.above).Inverse() * place);
            AddChildren(part, node, place, step.level);
        }
    }

    // Those of a wall go through its layers, too.
    std::vector<const STEPENTITY*> GetHoles(const STEP& step) const
    {
        std::vector<const STEPENTITY*> holes;
        for (const uint64_t owner : {step.product->number, step.whole})
            for (auto [it, end] = openings.equal_range(owner); it != end; ++it)
                holes.push_back(it->second);
        return holes;
    }

    // The place moves with the mesh.
    uint32_t GetMesh(const STEPENTITY& part, const std::vector<const STEPENTITY*>& holes,
                     MATRIX& place)
    {
        const uint32_t material = GetMaterialOf(part);
        for (const STEPENTITY* const shape : GetShapes(part.Split()[SHAPE])) {
            const std::vector<const STEPENTITY*> items = shapes.GetItems(*shape);
            MESH mesh;
            if (items.size() == 1 && items[0]->kind == "IFCMAPPEDITEM" && holes.empty() &&
                !shapes.materials.contains(items[0]->number)) {
                mesh = GetSharedMesh(*items[0], material);
            } else {
                SOLID solid;
                solid.material = material;
                shapes.AddItems(solid, *shape);
                for (const STEPENTITY* const hole : holes)
                    if (!solid.faces.empty())
                        CutHole(solid, *hole, place);
                mesh = AddMesh(solid);
            }
            if (mesh.number != MODEL_NONE) {
                place = place * mesh.place;
                return mesh.number;
            }
        }
        return MODEL_NONE;
    }

    // Windows of one type have the same shape, which a map moves.
    MESH GetSharedMesh(const STEPENTITY& item, uint32_t material)
    {
        const IFCSHAPES::MAPPED mapped = shapes.GetMapped(item);
        const auto [mesh, isNew] = meshes.try_emplace({mapped.shape.number, material});
        if (isNew) {
            SOLID solid;
            solid.material = material;
            shapes.AddItems(solid, mapped.shape);
            mesh->second = AddMesh(solid);
        }
        return {mesh->second.number, mapped.place * mesh->second.place};
    }

    // Those that show the body come first; of others the first that has faces counts.
    std::vector<const STEPENTITY*> GetShapes(std::string_view reference) const
    {
        constexpr std::string_view OTHERS[] = {"'Box'", "'Clearance'", "'FootPrint'", "'Axis'"};
        std::vector<const STEPENTITY*> all = file.GetAll(file.Get(reference).Split()[2]);
        std::erase_if(all, [&](const STEPENTITY* shape) {
            return std::ranges::count(OTHERS, shape->Split()[1]) > 0;
        });
        std::ranges::stable_partition(
            all, [](const STEPENTITY* shape) { return shape->Split()[1] == "'Body'"; });
        return all;
    }

    void CutHole(SOLID& solid, const STEPENTITY& opening, const MATRIX& place)
    {
        const STEPVALUES values = opening.Split();
        const MATRIX toPart = MATRIX(place).Inverse() * GetPlace(values[PLACE]);
        for (const STEPENTITY* const shape : GetShapes(values[SHAPE]))
            for (const SOLID& own : shapes.GetBodies(*shape)) {
                SOLID hole;
                hole.Add(own, toPart);
                if (hole.faces.empty())
                    continue;
                // Many lean a little or end just before the wall does, and mean no film there.
                const double nothing = shapes.curves.GetNothing();
                Align(hole, solid, 10 * nothing);
                shapes.isPartial |= !Combine(CUT::DIFFERENCE, solid, std::move(hole), nothing);
            }
    }

    // Some programs tell points as they lie in the country, too far for small numbers.
    MESH AddMesh(const SOLID& solid)
    {
        MESH result;
        if (solid.faces.empty())
            return result;
        MATRIX3D place;
        const e3_LARGEARRAY<POINT3D> points = BringNear(solid.corners, place);
        result.place = ToColumns<double>(place);
        result.number = uint32_t(model.meshes.size());
        MODELMESH& mesh = model.meshes.emplace_back();
        WELDER welder(mesh, points, {});
        welder.Reserve(solid.faces.size());
        std::vector<uint32_t> corners; // 0, 1, 2 and so on
        for (const auto& [first, size, material] : solid.faces) {
            while (corners.size() < size)
                corners.push_back(uint32_t(corners.size()));
            welder.AddFace(std::span(corners).first(size), first, material);
        }
        welder.EndFaces();
        return result;
    }

    IFCSHAPES shapes;
    std::vector<const STEPENTITY*> projects, products, styled, colored;
    LINKS children, openings, types, substances, looksOfSubstances;
    std::map<uint64_t, uint32_t> materialsOfSubstances;
    std::set<uint64_t> added;
    std::vector<STEP> steps;
    std::map<std::pair<uint64_t, uint32_t>, MESH> meshes; // of shapes, by material
    LOOKS looks{model};
};

} // namespace

MODEL ReadIfc(std::span<const char> bytes)
{
    const std::string_view text(bytes.data(), bytes.size());
    const size_t schema = text.substr(0, text.find("ENDSEC")).find("FILE_SCHEMA");
    if (schema != text.npos &&
        text.substr(schema, text.find(';', schema) - schema).find("IFC") == text.npos)
        throw std::runtime_error("it is a STEP file, of which only buildings (IFC) can be read");
    READER reader(text);
    reader.Read();
    return std::move(reader.model);
}
