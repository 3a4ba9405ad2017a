// What makes a scene's nodes ready for use, once.
#pragma once

class e3_CONTEXT;
class e3_NODE;

// For a single node that comes into a scene that is ready, where TSCENE3D::PostProcess would go
// through all.
void e3PostProcess(e3_NODE* node, e3_CONTEXT* context);
