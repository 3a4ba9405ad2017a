// Buildings of IFC 4 have what IFC 2x3 doesn't know.
#include "ModelFixture.h"
#include "TempFolder.h"

#include <string>

namespace
{

// A red table of two faces and a round column; much is left open that had to be told before.
TEST_F(ModelTest, BuildingsOfIfc4HaveAllTheirParts)
{
    std::string text = R"(ISO-10303-21;
        HEADER;
        FILE_SCHEMA(('IFC4'));
        ENDSEC;
        DATA;
        /* the project's own */ #1=IFCPROJECT('1',$,$,$,$,$,$,(#2),#3);
        #2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,$,#4,$);
        #3=IFCUNITASSIGNMENT((#5,#34));
        #4=IFCAXIS2PLACEMENT3D(#6,$,$);
        #5=IFCCONVERSIONBASEDUNIT(#31,.LENGTHUNIT.,'FOOT',#32);
        #31=IFCDIMENSIONALEXPONENTS(1,0,0,0,0,0,0);
        #32=IFCMEASUREWITHUNIT(IFCLENGTHMEASURE(0.3048),#33);
        #33=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
        #34=IFCCONVERSIONBASEDUNITWITHOFFSET(#35,.THERMODYNAMICTEMPERATUREUNIT.,'F',#36,-459.67);
        #35=IFCDIMENSIONALEXPONENTS(0,0,0,0,1,0,0);
        #36=IFCMEASUREWITHUNIT(IFCREAL(0.5556),#37);
        #37=IFCSIUNIT(*,.THERMODYNAMICTEMPERATUREUNIT.,$,.KELVIN.);
        #6=IFCCARTESIANPOINT((0.,0.,0.));
        #7=IFCSITE('2',$,'Site',$,$,#8,$,$,$,$,$,$,$,$);
        #8=IFCLOCALPLACEMENT($,#4);
        #9=IFCRELCONTAINEDINSPATIALSTRUCTURE('3',$,$,$,(#10,#20),#7);

        #10=IFCFURNITURE('4',$,'Table',$,$,#8,#11,$,$);
        #11=IFCPRODUCTDEFINITIONSHAPE($,$,(#12));
        #12=IFCSHAPEREPRESENTATION(#2,'Body','Tessellation',(#13));
        #13=IFCPOLYGONALFACESET(#14,$,(#15,#16),$);
        #14=IFCCARTESIANPOINTLIST3D(((0.,0.,0.),(2.,0.,0.),(2.,1.,0.),(0.,1.,0.),(0.,0.,1.)));
        #15=IFCINDEXEDPOLYGONALFACE((1,2,3,4));
        #16=IFCINDEXEDPOLYGONALFACE((1,2,5));
        #17=IFCSTYLEDITEM(#13,(#18),$);
        #18=IFCSURFACESTYLE($,.BOTH.,(#19));
        #19=IFCSURFACESTYLERENDERING(#30,$,$,$,$,$,$,$,.FLAT.);
        #30=IFCCOLOURRGB($,1.,0.,0.);

        #20=IFCCOLUMN('5',$,'Column',$,$,#8,#21,$,$);
        #21=IFCPRODUCTDEFINITIONSHAPE($,$,(#22));
        #22=IFCSHAPEREPRESENTATION(#2,'Body','SweptSolid',(#23));
        #23=IFCEXTRUDEDAREASOLID(#24,$,#27,3.);
        #24=IFCARBITRARYCLOSEDPROFILEDEF(.AREA.,$,#25);
        #25=IFCINDEXEDPOLYCURVE(#26,(IFCARCINDEX((1,2,3)),IFCARCINDEX((3,4,1))),$);
        #26=IFCCARTESIANPOINTLIST2D(((1.,0.),(0.,1.),(-1.,0.),(0.,-1.)));
        #27=IFCDIRECTION((0.,0.,1.));
        #28=IFCRELVOIDSELEMENT('6',$,$,$,#20,#29);
        #29=IFCVOIDINGFEATURE('7',$,'Hole',$,$,#8,$,$,$);
        ENDSEC;
        END-ISO-10303-21;)";
    for (size_t at = 0; (at = text.find("('", at)) != text.npos; ++at) // as long as real ones
        if (isdigit(text[at + 2]))
            text.insert(at + 2, 21, '0');
    const TempFolder folder;
    folder.Write("a.ifc", text);
    ASSERT_TRUE(Load(folder.File("a.ifc")));
    EXPECT_FLOAT_EQ(scene->unitScale, 0.3048f);
    ASSERT_EQ(GetMeshes().size(), 2u);
    const TOBJ3D &table = *GetMeshes()[0], &column = *GetMeshes()[1];
    EXPECT_EQ(table.facecount, 2u);
    EXPECT_EQ(static_cast<MATERIAL3D*>(table.GetFaceMaterial(0))->diffuse, POINT3D(1, 0, 0));
    BOX3D box;
    for (uint32_t i = 0; i < column.pointcount; ++i)
        box.Add(column.points[i]);
    EXPECT_LT((box.max - box.min - POINT3D(2, 2, 3)).Length(), 0.01f);
    EXPECT_EQ(column.facecount, 36 + 2u);
}

} // namespace
