// Everything of the scene engine, for its clients: the runtime, the modules and the tests.
#pragma once

#include "E3Types.h"

#include "Math/E3GCAffine.h"
#include "Math/E3GCAngleAxis.h"
#include "Math/E3GCBox.h"
#include "Math/E3GCEuler.h"
#include "Math/E3GCMatrix3d.h"
#include "Math/E3GCPoint.h"
#include "Math/E3GCQuat.h"
#include "Math/E3GCViewMatrix.h"

#include "Foundation/E3CContext.h"
#include "Foundation/E3GCCollection.h"
#include "Foundation/E3GCError.h"
#include "Foundation/E3GCFileStream.h"
#include "Foundation/E3GCGuid.h"
#include "Foundation/E3GCLanguage.h"
#include "Foundation/E3GCMemory.h"
#include "Foundation/E3GCPlatform.h"
#include "Foundation/E3GCStack.h"
#include "Foundation/E3GCStream.h"
#include "Foundation/E3GCString.h"

#include "Graph/E3GCInterface.h"

#include "Images/E3GCLabelText.h"
#include "Images/E3GCMarkup.h"
#include "Images/E3GCPicture.h"
#include "Images/E3GCSprite.h"

#include "Mesh/E3GCConversion.h"
#include "Mesh/E3GCConvert.h"
#include "Mesh/E3GCIndexCompressor.h"
#include "Mesh/E3GCMesh.h"
#include "Mesh/E3GCMeshItem.h"
#include "Mesh/E3GCRayGeometry.h"
#include "Mesh/E3GCRenderVertex.h"
#include "Mesh/E3GCVBuffer.h"
#include "Mesh/E3GCVertexColor.h"

#include "Scene/E3GCRender.h"
#include "Scene/E3GCSceneGeometry.h"
#include "Scene/E3GCZoom.h"

#include "View/E3GCClip.h"
#include "View/E3GCHitTest.h"
#include "View/E3GCLens.h"
#include "View/E3GCRenderQueue.h"
#include "View/E3GCRenderSpec.h"
#include "View/E3GCShadow.h"
#include "View/E3GCWidget.h"
