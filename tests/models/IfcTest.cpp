// Buildings, in the words of IFC 2x3 and IFC 4.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <cstring>
#include <string>

namespace
{

std::string Id(int number)
{
    std::string digits = std::to_string(number);
    return "'" + std::string(22 - digits.size(), '0') + digits + "'";
}

// Entities from 1 to 99 are the building's. Parts hang in it by what they add.
std::string MakeBuilding(const std::string& parts, const std::string& unit = "")
{
    return R"(ISO-10303-21;
        HEADER;FILE_SCHEMA(('IFC4'));ENDSEC;
        DATA;
        /* the project's own; #1=IFCWALL() */ #1=IFCPROJECT()" +
           Id(1) + R"(,$,'Project',$,$,$,$,(#2),#3);
        #2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,$,#4,$);
        #3=IFCUNITASSIGNMENT((#10,#11));
        #4=IFCAXIS2PLACEMENT3D(#5,$,$);
        #5=IFCCARTESIANPOINT((0.,0.,0.));
        #6=IFCDIRECTION((0.,0.,1.));
        #7=IFCLOCALPLACEMENT($,#4);
        #8=IFCSITE()" +
           Id(8) + R"(,$,'Site',$,$,#7,$,$,$,$,$,$,$,$);
        #9=IFCRELAGGREGATES()" +
           Id(9) + R"(,$,$,$,#1,(#8));
        #10=)" +
           (unit.empty() ? "IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.)" : unit) + R"(;
        #11=IFCCONVERSIONBASEDUNIT($,.PLANEANGLEUNIT.,'DEGREE',#12);
        #12=IFCMEASUREWITHUNIT(IFCPLANEANGLEMEASURE(0.0174532925),#13);
        #13=IFCSIUNIT(*,.PLANEANGLEUNIT.,$,.RADIAN.);
        #20=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,2.,1.);
        #21=IFCEXTRUDEDAREASOLID(#20,$,#6,3.);
        #22=IFCSURFACESTYLE('Red',.BOTH.,(#23));
        #23=IFCSURFACESTYLESHADING(#24,0.);
        #24=IFCCOLOURRGB($,1.,0.,0.);
        #30=IFCCARTESIANPOINTLIST3D(((9.,9.,9.),(0.,0.,0.),(1.,0.,0.),(1.,1.,0.),(0.,1.,0.),
            (0.,0.,1.),(1.,0.,1.),(1.,1.,1.),(0.,1.,1.)));
        #31=IFCPOLYGONALFACESET(#30,.T.,(#32,#33,#34,#35,#36,#37),(2,3,4,5,6,7,8,9));
        #32=IFCINDEXEDPOLYGONALFACE((4,3,2,1));
        #33=IFCINDEXEDPOLYGONALFACE((5,6,7,8));
        #34=IFCINDEXEDPOLYGONALFACE((1,2,6,5));
        #35=IFCINDEXEDPOLYGONALFACE((2,3,7,6));
        #36=IFCINDEXEDPOLYGONALFACE((3,4,8,7));
        #37=IFCINDEXEDPOLYGONALFACE((4,1,5,8));
        )" +
           parts + "\nENDSEC;\nEND-ISO-10303-21;\n";
}

// The part is the entity with this number; the next three are its shape and how it hangs.
std::string MakePart(int number, const std::string& item, const std::string& kind = "IFCCOLUMN",
                     const std::string& name = "Part")
{
    const auto get = [=](int i) { return '#' + std::to_string(number + i); };
    return get(0) + '=' + kind + '(' + Id(number) + ",$,'" + name + "',$,$,#7," + get(1) +
           ",$,$);\n" + get(1) + "=IFCPRODUCTDEFINITIONSHAPE($,$,(" + get(2) + "));\n" + get(2) +
           "=IFCSHAPEREPRESENTATION(#2,'Body','x',(" + item + "));\n" + get(3) +
           "=IFCRELCONTAINEDINSPATIALSTRUCTURE(" + Id(number + 3) + ",$,$,$,(" + get(0) +
           "),#8);\n";
}

class IfcTest : public ModelTest
{
protected:
    bool Load(const std::string& building)
    {
        folder.Write("a.ifc", building);
        return ModelTest::Load(folder.File("a.ifc"));
    }

    // Of a closed mesh whose faces look outwards.
    static double GetVolume(const TOBJ3D& mesh)
    {
        double volume = 0;
        for (uint32_t i = 0; i < mesh.facecount; ++i) {
            const int size = mesh.fixedfacesize > 0 ? mesh.fixedfacesize : mesh.facesizes[i];
            const auto get = [&](int corner) { return mesh.points[mesh.faces[i][corner]]; };
            for (int corner = 2; corner < size; ++corner) {
                const POINT3D a = get(0), b = get(corner - 1), c = get(corner);
                volume += a.x * (b.y * c.z - b.z * c.y) + a.y * (b.z * c.x - b.x * c.z) +
                          a.z * (b.x * c.y - b.y * c.x);
            }
        }
        return volume / 6;
    }

    static double GetArea(const TOBJ3D& mesh)
    {
        double area = 0;
        for (uint32_t i = 0; i < mesh.facecount; ++i) {
            const int size = mesh.fixedfacesize > 0 ? mesh.fixedfacesize : mesh.facesizes[i];
            const auto get = [&](int corner) { return mesh.points[mesh.faces[i][corner]]; };
            POINT3D normal;
            for (int corner = 2; corner < size; ++corner)
                normal += Cross(get(corner - 1) - get(0), get(corner) - get(0));
            area += normal.Length() / 2;
        }
        return area;
    }

    POINT3D GetColor(const std::string& name, uint32_t face = 0) const
    {
        for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList)) {
            char its[100];
            node->GetDisplayNameA(its, sizeof(its));
            if (node->CastObject(e3_TYPE_MESH) && strstr(its, name.c_str()))
                return static_cast<MATERIAL3D*>(
                           static_cast<TOBJ3D*>(node->object.get())->GetFaceMaterial(face))
                    ->diffuse;
        }
        return {-1, -1, -1};
    }

    const TempFolder folder;
};

TEST_F(IfcTest, EveryKindOfBodyHasItsVolume)
{
    const auto extrude = [](const std::string& profile) {
        return "#100=IFCEXTRUDEDAREASOLID(#101,#4,#6,3.);#101=" + profile + ';';
    };
    const std::string cut = ",#21,#101);#101=";
    const struct {
        const char* name;
        std::string entities; // #100 is the body
        double volume;
    } cases[] = {
        {"rectangle",
         extrude("IFCRECTANGLEPROFILEDEF(.AREA.,$,#102,2.,1.);"
                 "#102=IFCAXIS2PLACEMENT2D(#5,$)"),
         6},
        {"tube", extrude("IFCRECTANGLEHOLLOWPROFILEDEF(.AREA.,$,$,2.,1.,0.2,$,$)"), 3.12},
        {"I", extrude("IFCISHAPEPROFILEDEF(.AREA.,$,$,1.,2.,0.1,0.2,$,$,$)"), 1.68},
        {"L", extrude("IFCLSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.2,$,$,$)"), 1.68},
        {"U", extrude("IFCUSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.1,0.2,$,$,$)"), 1.68},
        {"T", extrude("IFCTSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.1,0.2,$,$,$,$,$)"), 1.14},
        {"C", extrude("IFCCSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.1,0.3,$)"), 1.26},
        {"Z", extrude("IFCZSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.1,0.2,$,$)"), 1.68},
        {"two profiles",
         extrude("IFCCOMPOSITEPROFILEDEF(.AREA.,$,(#20,#102),$);"
                 "#102=IFCRECTANGLEPROFILEDEF(.AREA.,$,#103,1.,1.);"
                 "#103=IFCAXIS2PLACEMENT2D(#104,$);#104=IFCCARTESIANPOINT((0.,1.))"),
         9},
        {"half a disc, of an arc and a line",
         extrude("IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#102);#102=IFCINDEXEDPOLYCURVE(#103,"
                 "(IFCARCINDEX((1,2,3)),IFCLINEINDEX((3,1))),$);"
                 "#103=IFCCARTESIANPOINTLIST2D(((1.,0.),(0.,1.),(-1.,0.)))"),
         4.69},
        {"half a disc, of a trimmed circle",
         extrude("IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#102);#102=IFCTRIMMEDCURVE(#103,"
                 "(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(180.)),.T.,.PARAMETER.);"
                 "#103=IFCCIRCLE(#4,1.)"),
         4.69},
        {"whole disc, told a bit too long",
         extrude("IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#102);#102=IFCTRIMMEDCURVE(#103,"
                 "(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(360.0003)),.T.,.PARAMETER.);"
                 "#103=IFCCIRCLE(#4,1.)"),
         9.38},
        {"bit of a large disc",
         extrude("IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#102);#102=IFCTRIMMEDCURVE(#103,"
                 "(IFCPARAMETERVALUE(0.)),(IFCPARAMETERVALUE(20.)),.T.,.PARAMETER.);"
                 "#103=IFCCIRCLE(#4,100.)"),
         105.6},
        {"quarter of a disc, of a spline and lines",
         extrude("IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#102);"
                 "#102=IFCCOMPOSITECURVE((#103,#104),.F.);"
                 "#103=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.T.,#105);"
                 "#104=IFCCOMPOSITECURVESEGMENT(.CONTINUOUS.,.F.,#106);"
                 "#105=IFCRATIONALBSPLINECURVEWITHKNOTS(2,(#107,#108,#109),.CIRCULAR_ARC.,.F.,.F.,"
                 "(3,3),(0.,1.),.UNSPECIFIED.,(1.,0.70710678,1.));"
                 "#106=IFCPOLYLINE((#107,#5,#109));#107=IFCCARTESIANPOINT((1.,0.));"
                 "#108=IFCCARTESIANPOINT((1.,1.));#109=IFCCARTESIANPOINT((0.,1.))"),
         2.35},
        {"narrowing",
         "#100=IFCEXTRUDEDAREASOLIDTAPERED(#20,$,#6,3.,#101);"
         "#101=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,1.,0.5);",
         3.5},
        {"narrowing from a large disc",
         "#100=IFCEXTRUDEDAREASOLIDTAPERED(#101,$,#6,3.,#102);"
         "#101=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#103);#103=IFCCIRCLE(#4,5.);"
         "#102=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#104);#104=IFCCIRCLE(#4,1.5);",
         108.6},
        {"narrowing to a hole with other corners",
         "#100=IFCEXTRUDEDAREASOLIDTAPERED(#101,$,#6,3.,#102);"
         "#101=IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,#103,(#104));"
         "#102=IFCARBITRARYPROFILEDEFWITHVOIDS(.AREA.,$,#103,(#105));"
         "#103=IFCINDEXEDPOLYCURVE(#106,$,$);#104=IFCCIRCLE(#4,0.5);"
         "#105=IFCINDEXEDPOLYCURVE(#107,$,$);"
         "#106=IFCCARTESIANPOINTLIST2D(((-1.,-1.),(1.,-1.),(1.,1.),(-1.,1.)));"
         "#107=IFCCARTESIANPOINTLIST2D(((0.,0.),(0.1,0.),(0.,0.1)));",
         9.66},
        {"turned",
         "#100=IFCREVOLVEDAREASOLID(#101,$,#103,360.);"
         "#101=IFCRECTANGLEPROFILEDEF(.AREA.,$,#102,1.,1.);"
         "#102=IFCAXIS2PLACEMENT2D(#104,$);#103=IFCAXIS1PLACEMENT(#5,#105);"
         "#104=IFCCARTESIANPOINT((2.,0.));#105=IFCDIRECTION((0.,1.,0.));",
         12.5},
        {"pipe round a corner",
         "#100=IFCSWEPTDISKSOLID(#101,0.1,$,$,$);"
         "#101=IFCPOLYLINE((#5,#102,#103));"
         "#102=IFCCARTESIANPOINT((0.,0.,2.));"
         "#103=IFCCARTESIANPOINT((2.,0.,2.));",
         0.125},
        {"faces of a list",
         "#100=IFCMAPPEDITEM(#101,#102);#101=IFCREPRESENTATIONMAP(#4,#103);"
         "#102=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#5,1.,$);"
         "#103=IFCSHAPEREPRESENTATION(#2,'Body','x',(#31));",
         1},
        {"cut by a plane",
         "#100=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE." + cut +
             "IFCHALFSPACESOLID(#102,.F.);#102=IFCPLANE(#103);"
             "#103=IFCAXIS2PLACEMENT3D(#104,#105,$);"
             "#104=IFCCARTESIANPOINT((0.,0.,2.));#105=IFCDIRECTION((1.,0.,1.));",
         4},
        {"cut by half a plane",
         "#100=IFCBOOLEANCLIPPINGRESULT(.DIFFERENCE." + cut +
             "IFCPOLYGONALBOUNDEDHALFSPACE(#102,.F.,#4,#105);#102=IFCPLANE(#103);"
             "#103=IFCAXIS2PLACEMENT3D(#104,$,$);"
             "#104=IFCCARTESIANPOINT((0.,0.,2.));#105=IFCINDEXEDPOLYCURVE(#106,$,$);"
             "#106=IFCCARTESIANPOINTLIST2D(((0.,-2.),(3.,-2.),(3.,2.),(0.,2.)));",
         5},
        {"difference", "#100=IFCBOOLEANRESULT(.DIFFERENCE." + cut + "IFCBLOCK(#4,0.5,0.25,9.);",
         5.625},
        {"difference from a mirrored body",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#104);#101=IFCMAPPEDITEM(#102,#103);"
         "#102=IFCREPRESENTATIONMAP(#4,#106);#106=IFCSHAPEREPRESENTATION(#2,'Body','x',(#21));"
         "#103=IFCCARTESIANTRANSFORMATIONOPERATOR3DNONUNIFORM($,#105,#5,1.,$,1.,1.);"
         "#104=IFCBLOCK(#4,0.5,0.25,9.);#105=IFCDIRECTION((0.,-1.,0.));",
         5.625},
        {"difference beside the web",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#103);"
         "#101=IFCEXTRUDEDAREASOLID(#102,$,#6,3.);"
         "#102=IFCUSHAPEPROFILEDEF(.AREA.,$,$,2.,1.,0.1,0.2,$,$,$);"
         "#103=IFCBLOCK(#104,0.2,0.2,1.);#104=IFCAXIS2PLACEMENT3D(#105,$,$);"
         "#105=IFCCARTESIANPOINT((0.,0.,1.));",
         1.68},
        {"differences whose faces lie in the same planes",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#105);"
         "#101=IFCBOOLEANRESULT(.DIFFERENCE.,#102,#104);"
         "#102=IFCBOOLEANRESULT(.DIFFERENCE.,#103,#106);#103=IFCBLOCK(#4,6.,6.,6.);"
         "#104=IFCBLOCK(#107,1.,2.,2.);#107=IFCAXIS2PLACEMENT3D(#108,$,$);"
         "#108=IFCCARTESIANPOINT((5.,4.,4.));#105=IFCBLOCK(#109,1.,5.,1.);"
         "#109=IFCAXIS2PLACEMENT3D(#110,$,$);#110=IFCCARTESIANPOINT((5.,1.,4.));"
         "#106=IFCBLOCK(#111,2.,2.,2.);#111=IFCAXIS2PLACEMENT3D(#112,$,$);"
         "#112=IFCCARTESIANPOINT((3.,2.,2.));",
         201},
        {"difference from a body that leans a bit",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#104);#101=IFCEXTRUDEDAREASOLID(#20,#102,#6,3.);"
         "#102=IFCAXIS2PLACEMENT3D(#5,#6,#103);#103=IFCDIRECTION((1.,0.00001,0.));"
         "#104=IFCBLOCK(#105,0.4,1.,2.);#105=IFCAXIS2PLACEMENT3D(#106,$,$);"
         "#106=IFCCARTESIANPOINT((-0.2,-0.5,0.5));",
         5.2},
        {"differences side by side that lean a bit",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#102);"
         "#101=IFCBOOLEANRESULT(.DIFFERENCE.,#103,#104);#103=IFCBLOCK(#4,2.,1.,3.);"
         "#104=IFCBLOCK(#105,1.,1.,1.5);#105=IFCAXIS2PLACEMENT3D(#106,$,#107);"
         "#106=IFCCARTESIANPOINT((1.5,0.,1.));#107=IFCDIRECTION((1.,0.0005,0.));"
         "#102=IFCBLOCK(#108,1.5,1.,1.5);#108=IFCAXIS2PLACEMENT3D(#109,$,#107);"
         "#109=IFCCARTESIANPOINT((0.,0.,1.));",
         3},
        {"difference of a body with a face the wrong way round",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#21,#101);"
         "#101=IFCPOLYGONALFACESET(#30,.T.,(#32,#33,#102,#35,#36,#37),(2,3,4,5,6,7,8,9));"
         "#102=IFCINDEXEDPOLYGONALFACE((5,6,2,1));",
         5.5},
        {"difference of a profile that crosses itself",
         "#100=IFCBOOLEANRESULT(.DIFFERENCE.,#101,#102);#101=IFCBLOCK(#4,190.,12.,300.);"
         "#102=IFCEXTRUDEDAREASOLID(#103,#106,#6,12.);"
         "#103=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#104);#104=IFCINDEXEDPOLYCURVE(#105,$,$);"
         "#105=IFCCARTESIANPOINTLIST2D(((0.,0.),(2.53,0.),(1.91,2.45),(0.0021,-0.0046)));"
         "#106=IFCAXIS2PLACEMENT3D(#107,#108,#109);#107=IFCCARTESIANPOINT((93.4,0.,0.));"
         "#108=IFCDIRECTION((0.,1.,0.));#109=IFCDIRECTION((0.61454,0.,0.78889));",
         683963},
        {"intersection", "#100=IFCBOOLEANRESULT(.INTERSECTION." + cut + "IFCBLOCK(#4,0.5,0.25,9.);",
         0.375},
        {"union", "#100=IFCBOOLEANRESULT(.UNION." + cut + "IFCBLOCK(#4,0.5,0.25,9.);", 6.75},
        {"union of a body that is cut away and another one",
         "#100=IFCBOOLEANRESULT(.UNION.,#101,#21);#101=IFCBOOLEANRESULT(.DIFFERENCE.,#102,#21);"
         "#102=IFCBOOLEANRESULT(.DIFFERENCE.,#21,#21);",
         6},
        {"cylinder with curved edges", R"(
            #100=IFCADVANCEDBREP(#101);#101=IFCCLOSEDSHELL((#102,#103,#104));
            #102=IFCADVANCEDFACE((#105),#120,.F.);#103=IFCADVANCEDFACE((#106),#121,.T.);
            #104=IFCADVANCEDFACE((#107),#122,.T.);
            #105=IFCFACEOUTERBOUND(#108,.T.);#106=IFCFACEOUTERBOUND(#109,.T.);
            #107=IFCFACEOUTERBOUND(#110,.F.);
            #108=IFCEDGELOOP((#112));#109=IFCEDGELOOP((#113));#110=IFCEDGELOOP((#114,#113,#116,#112));
            #112=IFCORIENTEDEDGE(*,*,#117,.F.);
            #113=IFCORIENTEDEDGE(*,*,#118,.T.);#114=IFCORIENTEDEDGE(*,*,#119,.T.);
            #116=IFCORIENTEDEDGE(*,*,#119,.F.);
            #117=IFCEDGECURVE(#125,#125,#123,.T.);#118=IFCEDGECURVE(#126,#126,#124,.T.);
            #119=IFCEDGECURVE(#125,#126,#131,.T.);
            #120=IFCPLANE(#4);#121=IFCPLANE(#129);#122=IFCCYLINDRICALSURFACE(#4,1.);
            #123=IFCCIRCLE(#4,1.);#124=IFCCIRCLE(#129,1.);
            #125=IFCVERTEXPOINT(#127);#126=IFCVERTEXPOINT(#128);
            #127=IFCCARTESIANPOINT((1.,0.,0.));#128=IFCCARTESIANPOINT((1.,0.,2.));
            #129=IFCAXIS2PLACEMENT3D(#130,$,$);#130=IFCCARTESIANPOINT((0.,0.,2.));
            #131=IFCLINE(#127,#132);#132=IFCVECTOR(#6,1.);)",
         6.25},
        {"whole ring", R"(
            #100=IFCADVANCEDBREP(#101);#101=IFCCLOSEDSHELL((#102));
            #102=IFCADVANCEDFACE((#103),#104,.T.);#103=IFCFACEBOUND(#105,.T.);
            #104=IFCTOROIDALSURFACE(#4,2.,0.5);#105=IFCEDGELOOP((#106,#107,#108,#109));
            #106=IFCORIENTEDEDGE(*,*,#110,.F.);#107=IFCORIENTEDEDGE(*,*,#111,.T.);
            #108=IFCORIENTEDEDGE(*,*,#110,.T.);#109=IFCORIENTEDEDGE(*,*,#111,.F.);
            #110=IFCEDGECURVE(#112,#112,#113,.T.);#111=IFCEDGECURVE(#112,#112,#114,.T.);
            #112=IFCVERTEXPOINT(#115);#113=IFCCIRCLE(#4,2.5);#114=IFCCIRCLE(#116,0.5);
            #115=IFCCARTESIANPOINT((2.5,0.,0.));#116=IFCAXIS2PLACEMENT3D(#117,#118,#119);
            #117=IFCCARTESIANPOINT((2.,0.,0.));#118=IFCDIRECTION((0.,-1.,0.));
            #119=IFCDIRECTION((1.,0.,0.));)",
         9.8},
        {"whole ball", R"(
            #100=IFCADVANCEDBREP(#101);#101=IFCCLOSEDSHELL((#102));
            #102=IFCADVANCEDFACE((#103),#104,.T.);#103=IFCFACEBOUND(#105,.T.);
            #104=IFCSPHERICALSURFACE(#4,1.);#105=IFCVERTEXLOOP(#106);#106=IFCVERTEXPOINT(#107);
            #107=IFCCARTESIANPOINT((0.,0.,-1.));)",
         4.14},
    };
    for (const auto& [name, entities, volume] : cases) {
        scene = e3_PTR<TSCENE3D>(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(MakeBuilding(entities + MakePart(200, "#100")))) << name;
        ASSERT_EQ(GetMeshes().size(), 1u) << name;
        EXPECT_NEAR(GetVolume(*GetMeshes()[0]), volume, volume / 100) << name;
    }
    EXPECT_TRUE(context.messages.empty());
}

// Doors and windows fill the holes, which may be as deep as the wall or deeper.
TEST_F(IfcTest, WallsHaveHoles)
{
    ASSERT_TRUE(Load(MakeBuilding(
        MakePart(100, "#21", "IFCWALL") + MakePart(200, "#110", "IFCOPENINGELEMENT") +
        "#110=IFCBLOCK(#111,1.,1.,1.);#111=IFCAXIS2PLACEMENT3D(#112,$,$);"
        "#112=IFCCARTESIANPOINT((-0.5,-0.5,1.));" +
        MakePart(300, "#120", "IFCOPENINGELEMENT") +
        "#120=IFCBLOCK(#121,0.5,9.,1.);#121=IFCAXIS2PLACEMENT3D(#122,$,$);"
        "#122=IFCCARTESIANPOINT((-0.25,-4.,-0.5));#130=IFCRELVOIDSELEMENT(" +
        Id(130) + ",$,$,$,#100,#200);#131=IFCRELVOIDSELEMENT(" + Id(131) + ",$,$,$,#100,#300);")));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_NEAR(GetVolume(*GetMeshes()[0]), 6 - 1 - 0.25, 1e-5);
}

// A wall without thickness has no inside that the hole could show.
TEST_F(IfcTest, HolesLeaveFlatWallsFlat)
{
    ASSERT_TRUE(Load(MakeBuilding(MakePart(100, "#110", "IFCWALL") +
                                  "#110=IFCEXTRUDEDAREASOLID(#111,$,#6,3.);"
                                  "#111=IFCRECTANGLEPROFILEDEF(.AREA.,$,$,2.,0.);" +
                                  MakePart(200, "#210", "IFCOPENINGELEMENT") +
                                  "#210=IFCBLOCK(#211,1.,9.,1.);#211=IFCAXIS2PLACEMENT3D(#212,$,$);"
                                  "#212=IFCCARTESIANPOINT((-0.5,-4.,1.));#220=IFCRELVOIDSELEMENT(" +
                                  Id(220) + ",$,$,$,#100,#200);")));
    ASSERT_EQ(GetMeshes().size(), 1u);
    const TOBJ3D& wall = *GetMeshes()[0];
    EXPECT_GT(wall.facecount, 2u);
    for (uint32_t i = 0; i < wall.pointcount; ++i)
        EXPECT_NEAR(wall.points[i].y, 0, 1e-6);
}

TEST_F(IfcTest, HolesGoThroughTheLayersOfWalls)
{
    std::string layer = MakePart(200, "#21", "IFCBUILDINGELEMENTPART");
    layer.erase(layer.find("#203"));
    ASSERT_TRUE(Load(MakeBuilding(
        MakePart(100, "$", "IFCWALL") + layer + MakePart(300, "#310", "IFCOPENINGELEMENT") +
        "#310=IFCBLOCK(#4,0.5,0.25,9.);#311=IFCRELVOIDSELEMENT(" + Id(311) +
        ",$,$,$,#100,#300);#312=IFCRELAGGREGATES(" + Id(312) + ",$,$,$,#100,(#200));")));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_NEAR(GetVolume(*GetMeshes()[0]), 5.625, 1e-5);
}

TEST_F(IfcTest, HolesGoThroughTheThinSkinsOfWalls)
{
    for (const std::string depth : {"0.2005", "0.2007"}) {
        scene = e3_PTR<TSCENE3D>(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(MakeBuilding(
            MakePart(100, "#110,#111", "IFCWALL") + MakePart(200, "#210", "IFCOPENINGELEMENT") +
            "#110=IFCBLOCK(#4,1.,0.2,1.);#111=IFCBLOCK(#112,1.,0.0005,1.);"
            "#112=IFCAXIS2PLACEMENT3D(#113,$,$);#113=IFCCARTESIANPOINT((0.,0.2,0.));"
            "#210=IFCBLOCK(#211,0.5," +
            depth +
            ",0.5);#211=IFCAXIS2PLACEMENT3D(#212,$,$);"
            "#212=IFCCARTESIANPOINT((0.25,0.,0.25));#220=IFCRELVOIDSELEMENT(" +
            Id(220) + ",$,$,$,#100,#200);")));
        ASSERT_EQ(GetMeshes().size(), 1u);
        EXPECT_NEAR(GetVolume(*GetMeshes()[0]), 0.2005 * 0.75, 1e-5) << depth;
    }
}

TEST_F(IfcTest, HolesAreOpen)
{
    const struct {
        const char* name;
        std::string entities; // #210 is the hole
        const char* wall = "#21";
    } cases[] = {
        {"of two bodies that meet in the wall",
         "#210=IFCMAPPEDITEM(#211,#212);#211=IFCREPRESENTATIONMAP(#4,#213);"
         "#212=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#5,1.,$);"
         "#213=IFCSHAPEREPRESENTATION(#2,'Body','x',(#214,#215));#214=IFCBLOCK(#4,0.5,9.,1.);"
         "#215=IFCBLOCK(#216,0.5,9.,1.);#216=IFCAXIS2PLACEMENT3D(#217,$,$);"
         "#217=IFCCARTESIANPOINT((0.,-9.,0.));"},
        {"of a body that begins where two others nearly end, and what was between these",
         "#210=IFCMAPPEDITEM(#211,#212);#211=IFCREPRESENTATIONMAP(#4,#213);"
         "#212=IFCCARTESIANTRANSFORMATIONOPERATOR3D($,$,#5,1.,$);"
         "#213=IFCSHAPEREPRESENTATION(#2,'Body','x',(#230,#231,#232,#233));"
         "#230=IFCBLOCK(#234,0.2,9.,1.);#234=IFCAXIS2PLACEMENT3D(#235,$,$);"
         "#235=IFCCARTESIANPOINT((0.,-9.,0.));#231=IFCBLOCK(#236,0.2,8.999999,1.);"
         "#236=IFCAXIS2PLACEMENT3D(#237,$,$);#237=IFCCARTESIANPOINT((0.3,-9.,0.));"
         "#232=IFCBLOCK(#4,0.5,9.,1.);#233=IFCBLOCK(#238,0.1,9.,1.);"
         "#238=IFCAXIS2PLACEMENT3D(#239,$,$);#239=IFCCARTESIANPOINT((0.2,-9.,0.));"},
        {"but for a film that leans",
         "#210=IFCBLOCK(#211,0.5,1.1,1.);#211=IFCAXIS2PLACEMENT3D(#212,$,#213);"
         "#212=IFCCARTESIANPOINT((0.,-0.60002,0.));#213=IFCDIRECTION((1.,0.00001,0.));"},
        {"that leans and ends just before the wall does",
         "#210=IFCBLOCK(#211,0.5,1.1,1.);#211=IFCAXIS2PLACEMENT3D(#212,$,#213);"
         "#212=IFCCARTESIANPOINT((0.,-0.6005,0.));#213=IFCDIRECTION((1.,0.0005,0.));"},
        {"that ends where faces of the wall meet, but for rounding",
         "#210=IFCBLOCK(#211,0.5,9.,1.);#211=IFCAXIS2PLACEMENT3D(#212,$,$);"
         "#212=IFCCARTESIANPOINT((0.,-4.,0.));"
         "#230=IFCPOLYGONALFACESET(#231,.T.,(#232,#233,#234,#235,#236,#237,#238),$);"
         "#231=IFCCARTESIANPOINTLIST3D(((-1.,-0.5,0.),(1.,-0.5,0.),(1.,-0.5,1.),"
         "(0.25,-0.5,0.999999),(-1.,-0.5,1.),(1.,-0.5,3.),(-1.,-0.5,3.),(-1.,0.5,0.),"
         "(1.,0.5,0.),(1.,0.5,3.),(-1.,0.5,3.)));#232=IFCINDEXEDPOLYGONALFACE((1,2,3,4,5));"
         "#233=IFCINDEXEDPOLYGONALFACE((5,3,6,7));#234=IFCINDEXEDPOLYGONALFACE((11,10,9,8));"
         "#235=IFCINDEXEDPOLYGONALFACE((1,5,7,11,8));#236=IFCINDEXEDPOLYGONALFACE((2,9,10,6,3));"
         "#237=IFCINDEXEDPOLYGONALFACE((1,8,9,2));#238=IFCINDEXEDPOLYGONALFACE((7,6,10,11));",
         "#230"},
    };
    for (const auto& [name, entities, wall] : cases) {
        scene = e3_PTR<TSCENE3D>(new TSCENE3D(nullptr));
        ASSERT_TRUE(Load(MakeBuilding(MakePart(100, wall, "IFCWALL") +
                                      MakePart(200, "#210", "IFCOPENINGELEMENT") + entities +
                                      "#220=IFCRELVOIDSELEMENT(" + Id(220) + ",$,$,$,#100,#200);")))
            << name;
        ASSERT_EQ(GetMeshes().size(), 1u) << name;
        EXPECT_NEAR(GetArea(*GetMeshes()[0]), 23, 0.01) << name;
    }
}

TEST_F(IfcTest, FacadesHaveAThousandWindows)
{
    constexpr int ROWS = 32, FIRST = 1000, ENTITIES = 10; // of each hole
    std::string holes;
    for (int i = 0; i < ROWS * ROWS; ++i) {
        const int number = FIRST + ENTITIES * i;
        const auto get = [=](int next) { return '#' + std::to_string(number + next); };
        holes += MakePart(number, get(4), "IFCOPENINGELEMENT") + get(4) + "=IFCBLOCK(" + get(5) +
                 ",0.02,9.,0.02);" + get(5) + "=IFCAXIS2PLACEMENT3D(" + get(6) + ",$,$);" + get(6) +
                 "=IFCCARTESIANPOINT((" + std::to_string(i % ROWS * 0.05 - 0.9) + ",-4.," +
                 std::to_string(i / ROWS * 0.05 + 0.5) + "));" + get(7) + "=IFCRELVOIDSELEMENT(" +
                 Id(number + 7) + ",$,$,$,#100," + get(0) + ");\n";
    }
    ASSERT_TRUE(Load(MakeBuilding(MakePart(100, "#21", "IFCWALL") + holes)));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_NEAR(GetVolume(*GetMeshes()[0]), 6 - ROWS * ROWS * 0.02 * 0.02, 1e-4);
    EXPECT_TRUE(context.messages.empty());
}

// By what shows it first: a face, a body, what the part is made of, or its type.
TEST_F(IfcTest, PartsHaveTheirColours)
{
    const auto join = [](int number, const std::string& kind, const std::string& what) {
        return '#' + std::to_string(number) + "=IFCREL" + kind + '(' + Id(number) + ",$,$,$," +
               what + ");";
    };
    ASSERT_TRUE(Load(MakeBuilding(
        MakePart(100, "#21", "IFCWALL", "ByStyle") + "#110=IFCSTYLEDITEM(#21,(#22),$);" +
        MakePart(200, "#210", "IFCWALL", "ByMaterial") +
        "#210=IFCEXTRUDEDAREASOLID(#20,$,#6,3.);#211=IFCMATERIAL('Brick',$,$);"
        "#212=IFCMATERIALDEFINITIONREPRESENTATION($,$,(#213),#211);"
        "#213=IFCSTYLEDREPRESENTATION(#2,$,$,(#214));#214=IFCSTYLEDITEM($,(#215),$);"
        "#215=IFCPRESENTATIONSTYLEASSIGNMENT((#22));#216=IFCMATERIALLAYERSETUSAGE(#217,$,$,$,$);"
        "#217=IFCMATERIALLAYERSET((#218),$,$);#218=IFCMATERIALLAYER(#211,1.,$,$,$,$,$);" +
        join(219, "ASSOCIATESMATERIAL", "(#200,#310),#216") +
        MakePart(300, "#210", "IFCWALL", "ByType") + "#310=IFCWALLTYPE(" + Id(310) +
        ",$,'Type',$,$,$,$,$,$,.STANDARD.);" + join(311, "DEFINESBYTYPE", "(#300),#310") +
        MakePart(400, "#31", "IFCFURNITURE", "ByFace") +
        "#410=IFCINDEXEDCOLOURMAP(#31,$,#411,(1,1,1,1,1,2));"
        "#411=IFCCOLOURRGBLIST(((1.,0.,0.),(0.,0.,1.)));")));
    for (const char* const name : {"ByStyle", "ByMaterial", "ByType", "ByFace"})
        EXPECT_EQ(GetColor(name), POINT3D(1, 0, 0)) << name;
    EXPECT_EQ(GetColor("ByFace", 5), POINT3D(0, 0, 1));
}

TEST_F(IfcTest, PlasterDoesntShineAndMirrorsArentBlack)
{
    ASSERT_TRUE(Load(MakeBuilding(MakePart(100, "#21") +
                                  "#110=IFCSTYLEDITEM(#21,(#111),$);"
                                  "#111=IFCSURFACESTYLE('Plaster',.BOTH.,(#112));"
                                  "#112=IFCSURFACESTYLERENDERING(#24,0.,"
                                  "IFCNORMALISEDRATIOMEASURE(0.),$,$,$,"
                                  "IFCNORMALISEDRATIOMEASURE(0.),$,.NOTDEFINED.);")));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_EQ(static_cast<MATERIAL3D*>(GetMeshes()[0]->GetFaceMaterial(0))->specularStrength, 0);
    EXPECT_EQ(GetColor("Part"), POINT3D(1, 0, 0));
}

// In feet; one part hangs nowhere, and rooms would hide all others, but not their heaters.
TEST_F(IfcTest, PartsStandInTheirPlacesInMetres)
{
    std::string far = MakePart(200, "#21", "IFCPLATE", "It''s \\X2\\00E4\\X0\\; #5=(");
    far.erase(far.find("#203"));
    far.replace(far.find("#7"), 2, "#210");
    ASSERT_TRUE(Load(MakeBuilding(
        MakePart(100, "#21", "IFCSPACEHEATER") + far + MakePart(300, "#31", "IFCSPACE") +
            "#210=IFCLOCALPLACEMENT(#211,#4);#211=IFCLOCALPLACEMENT($,#212);"
            "#212=IFCAXIS2PLACEMENT3D(#213,$,$);#213=IFCCARTESIANPOINT((10.,0.,0.));"
            "#14=IFCMEASUREWITHUNIT(IFCLENGTHMEASURE(0.3048),#15);"
            "#15=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);",
        "IFCCONVERSIONBASEDUNIT($,.LENGTHUNIT.,'FOOT',#14)")));
    ASSERT_EQ(GetMeshes().size(), 2u);
    EXPECT_EQ(scene->unitScale, 1);
    std::vector<float> places;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (MATRIX3D world; node->CastObject(e3_TYPE_MESH) && node->GetWorldMatrix(&world, 0))
            places.push_back(world.PointTransform(POINT3D(1, 0, 0)).x);
    EXPECT_THAT(places, testing::Pointwise(testing::FloatEq(), {0.3048f, 11 * 0.3048f}));
    EXPECT_NE(GetColor("IfcPlate_It's \xC3\xA4; #5=("), POINT3D(-1, -1, -1));
}

// Nor need ids have the usual length.
TEST_F(IfcTest, StoreysNeedNoPlace)
{
    std::string wall = MakePart(100, "#21", "IFCWALL");
    wall.replace(wall.find(Id(100)), Id(100).size(), "'long-0123456789-0123456789'");
    wall.replace(wall.find("#8"), 2, "#200");
    ASSERT_TRUE(Load(MakeBuilding(wall + "#200=IFCBUILDINGSTOREY(" + Id(200) +
                                  ",$,'Ground',$,$,$,$,$,$,$);#201=IFCRELAGGREGATES(" + Id(201) +
                                  ",$,$,$,#8,(#200));")));
    std::string above;
    for (e3_NODE* const node : e3Each<e3_NODE>(scene->nodeList))
        if (char name[100]; node->CastObject(e3_TYPE_MESH)) {
            node->parent->GetDisplayNameA(name, sizeof(name));
            above += name;
        }
    EXPECT_THAT(above, testing::HasSubstr("Ground"));
}

TEST_F(IfcTest, CommentsStandAnywhere)
{
    std::string part = MakePart(100, "#21", "IFCWALL /* ';( */ ", "/*Part");
    part.insert(part.find(",#7"), "/*/ , */");
    ASSERT_TRUE(Load(MakeBuilding("#99 /* (=; */ =IFCWALLTYPE();" + part)));
    ASSERT_EQ(GetMeshes().size(), 1u);
    EXPECT_NE(GetColor("IfcWall_/*Part"), POINT3D(-1, -1, -1));
}

// Whatever it has, no other part is lost.
TEST_F(IfcTest, NamesCanHaveAnyLettersAndMarks)
{
    const std::pair<const char*, const char*> cases[] = {
        {"''A'', ''B''", "'A', 'B'"},
        {"Bob's", "Bob's"},
        {"the 'old'", "the 'old'"},
        {"\\S\\'x", "\xC2\xA7x"},
        {"\\S\\''x", "\xC2\xA7x"},
        {"\\S\\'", "\xC2\xA7"},
        {"\\S\\''", "\xC2\xA7"},
        {"\\PE\\\\S\\0", "\xD0\x90"},
        {"\\X2\\D83DDE00\\X0\\", "\xF0\x9F\x98\x80"}};
    for (const auto& [told, name] : cases) {
        scene = e3_PTR<TSCENE3D>(new TSCENE3D(nullptr));
        ASSERT_TRUE(
            Load(MakeBuilding(MakePart(100, "#21", "IFCWALL", told) + MakePart(200, "#21"))));
        EXPECT_EQ(GetMeshes().size(), 2u) << told;
        EXPECT_NE(GetColor("IfcWall_" + std::string(name) + '_'), POINT3D(-1, -1, -1)) << told;
    }
}

TEST_F(IfcTest, OneMissingBracketCostsOnePart)
{
    std::string part = MakePart(100, "#21", "IFCWALL");
    part.erase(part.find(",$,$);") + 4, 1);
    ASSERT_TRUE(Load(MakeBuilding(part + MakePart(200, "#21") + MakePart(300, "#21"))));
    EXPECT_EQ(GetMeshes().size(), 2u);
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"is damaged")));
}

TEST_F(IfcTest, TellsOfShapesThatCantBeRead)
{
    ASSERT_TRUE(
        Load(MakeBuilding(MakePart(100, "#21,#110") + "#110=IFCSECTIONEDSPINE(#5,(),());")));
    EXPECT_THAT(context.messages, testing::ElementsAre(testing::HasSubstr(L"can't be read")));
}

} // namespace
