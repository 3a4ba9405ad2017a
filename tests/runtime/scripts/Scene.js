// The scene as a whole: its settings, lists and colours, and what scripts add to it.

X = new Vector3(1, 0, 0);
body = scene.meshes.getByName('Body');
arm = scene.meshes.getByName('Arm');

// --- Settings

is('scene.gridMode', 'off');
is('scene.showGrid', false);
is('scene.showGrid = true, scene.gridMode', 'solid');
is('scene.gridMode = scene.GRID_MODE_WIRE, scene.showGrid = false, scene.gridMode', 'off');
is('scene.showGrid = 1, scene.gridMode', 'wire');
is('scene.gridMode = scene.GRID_MODE_TRANSPARENT, scene.gridMode = "off", scene.showGrid', false);
is('scene.showGrid = "yes", scene.gridMode', 'transparent');
is('scene.gridMode = "dots", scene.gridMode = 1, scene.gridMode', 'transparent');
is('scene.gridMode = "off", scene.gridMode', 'off');
is('scene.gridSize = 12, scene.gridSize', 12);
is('scene.gridSize = "7.9", scene.gridSize', 7);
is('scene.lengthUnits', 1); // metres
areReadOnly('scene', ['lengthUnits']);

is('scene.lightScaleFactor = 0.5, scene.lightScaleFactor = "2", scene.lightScaleFactor', 0.5);
scene.lightScaleFactor = 1;
is('scene.lightScheme', 'none');
is('scene.lightScheme = "CAD", scene.lightScheme = "directional", scene.lightScheme', 'none');
fails('scene.lightScheme = ""', 20);

areConstants('scene', {
    GRID_MODE_SOLID: 'solid',
    GRID_MODE_TRANSPARENT: 'transparent',
    GRID_MODE_WIRE: 'wire',
    LIGHT_MODE_FILE: 'file',
    LIGHT_MODE_NONE: 'none',
    LIGHT_MODE_WHITE: 'white',
    LIGHT_MODE_DAY: 'day',
    LIGHT_MODE_BRIGHT: 'bright',
    LIGHT_MODE_RGB: 'rgb',
    LIGHT_MODE_NIGHT: 'night',
    LIGHT_MODE_BLUE: 'blue',
    LIGHT_MODE_RED: 'red',
    LIGHT_MODE_CUBE: 'cube',
    LIGHT_MODE_CAD: 'cad',
    LIGHT_MODE_HEADLAMP: 'headlamp',
    RENDER_MODE_DEFAULT: 'default',
    RENDER_MODE_BOUNDING_BOX: 'bounding box',
    RENDER_MODE_TRANSPARENT_BOUNDING_BOX: 'transparent bounding box',
    RENDER_MODE_TRANSPARENT_BOUNDING_BOX_OUTLINE: 'transparent bounding box outline',
    RENDER_MODE_VERTICES: 'vertices',
    RENDER_MODE_SHADED_VERTICES: 'shaded vertices',
    RENDER_MODE_WIREFRAME: 'wireframe',
    RENDER_MODE_SHADED_WIREFRAME: 'shaded wireframe',
    RENDER_MODE_SOLID: 'solid',
    RENDER_MODE_TRANSPARENT: 'transparent',
    RENDER_MODE_SOLID_WIREFRAME: 'solid wireframe',
    RENDER_MODE_TRANSPARENT_WIREFRAME: 'transparent wireframe',
    RENDER_MODE_ILLUSTRATION: 'illustration',
    RENDER_MODE_SOLID_OUTLINE: 'solid outline',
    RENDER_MODE_SHADED_ILLUSTRATION: 'shaded illustration',
    RENDER_MODE_HIDDEN_WIREFRAME: 'hidden wireframe'
});
schemes = ['file', 'white', 'day', 'bright', 'rgb', 'night', 'blue', 'red', 'cube', 'cad',
           'headlamp', 'none'];
for (i = 0; i < schemes.length; ++i)
    is('scene.lightScheme = "' + schemes[i] + '", scene.lightScheme', schemes[i]);

is('scene.renderDoubleSided', true);
keepAnyFlag('scene', ['renderDoubleSided', 'showAxes']);
scene.renderDoubleSided = true;
is('scene.smoothing = false, scene.smoothing', 0);
is('scene.smoothing = "off", scene.smoothing', 1); // a text that isn't empty
is('scene.smoothingAngle = 30, scene.smoothingAngle', 30);
is('scene.smoothingAngle = "45", scene.smoothingAngle', 45);
is('scene.smoothingOverride', 0);
is('scene.smoothingOverride = true, scene.smoothingOverride', 1);
is('scene.smoothingOverride = 0, scene.smoothingOverride', 0);
keepAnyNumber('scene', ['outlineAngle', 'outlineWidth']);

areReadOnly('scene', ['ambientIlluminationColor', 'animations', 'cameras', 'defaultRenderOptions',
                      'lights', 'materials', 'meshes', 'nodes']);
is('scene.ambientIlluminationColor.set(0.25, 0.5, 1)', undefined);
isColor('scene.ambientIlluminationColor', 0.25, 0.5, 1);

// --- RenderOptions

options = scene.defaultRenderOptions;
isColor('options.xAxisColor', 1, 0, 0);
isColor('options.yAxisColor', 0, 1, 0);
isColor('options.zAxisColor', 0, 0, 1);
optionColors = [
    'boundingBoxColor', 'clippingPlaneColor', 'clippingPlaneIntersectionColor',
    'defaultAmbientColor', 'defaultDiffuseColor', 'defaultEmissiveColor', 'defaultSpecularColor',
    'illustrationRenderModeFaceColor', 'illustrationRenderModeLineColor', 'pointsRenderModeColor',
    'shadedIllustrationRenderModeLineColor', 'solidRenderModeLineColor',
    'transparentBoundsRenderModeColor', 'wireframeRenderModeColor', 'xAxisColor', 'yAxisColor',
    'zAxisColor', 'solidGridColorEven', 'solidGridColorOdd', 'transparentGridColorEven',
    'transparentGridColorOdd'
];
areReadOnly('options', optionColors);
for (i = 0; i < optionColors.length; ++i)
    is('options.' + optionColors[i] + '.set(i / 255, 0.5, 0)', undefined);
for (i = 0; i < optionColors.length; ++i) // each is a colour of its own, kept in 8 bits
    isColor('options.' + optionColors[i], i / 255, 128 / 255, 0);
is('options.xAxisColor.r = 2, options.xAxisColor.r', 254 / 255);

// --- SceneObjectList

is('scene.meshes.count', 2);
is('scene.materials.getByName("Paint").name', 'Paint');
is('scene.nodes.getByName("missing")', undefined);
is('scene.nodes.getByName("body")', undefined);
is('body.objectID = arm.objectID = 77, scene.meshes.getByID(77) === arm', true); // the last one
is('scene.nodes.getByID(78)', undefined);
guid = '{00000001-0002-0003-0405-060708090A0B}';
is('body.objectGUID = arm.objectGUID = guid, scene.meshes.getByGUID(guid) === body', true);
is('scene.materials.getByGUID("{00000009-0002-0003-0405-060708090A0B}")', undefined);
lists = ['animations', 'cameras', 'lights', 'materials', 'meshes', 'nodes'];
for (i = 0; i < lists.length; ++i) {
    list = scene[lists[i]];
    is('list.count > 0', true);
    areReadOnly('list', ['count']);
    is('typeof list.getByIndex(0).name', 'string');
    is('typeof list.getByIndex(list.count - 1).name', 'string');
    is('list.getByIndex(0) === list.getByIndex(0)',
       lists[i] != 'animations' && lists[i] != 'materials');
    wrong = ['getByIndex(-1)', 'getByIndex(list.count)', 'getByIndex("0")', 'getByIndex()',
             'getByIndex(0, 1)', 'getByName()', 'getByName(5)', 'getByID("5")', 'getByID()',
             'getByGUID(5)', 'getByGUID()', 'removeByIndex(-1)', 'removeByIndex("0")',
             'removeByIndex(list.count)', 'removeByIndex()', 'removeItem()', 'removeItem(5)',
             'removeItem(X)', 'removeItem(body, body)'];
    for (j = 0; j < wrong.length; ++j)
        fails('list.' + wrong[j], 19);
}
is('scene.meshes.removeItem(body), scene.meshes.count', 2); // is found again at once
is('scene.meshes.removeByIndex(0), scene.meshes.count', 1);
is('scene.meshes.removeAll(), scene.meshes.count', 0);
is('scene.meshes.removeItem(body), scene.meshes.count', 2);

// --- New nodes

is('"" + scene.computeBoundingBox(5)',
   'BoundingBox: Center(1.5, 0, 0), Min(-1, 0, -1), Max(4, 0, 1)');
fails('scene.createSquareMesh(1)', 20);
fails('scene.createSquareMesh(1, 1, "a", 1)', 20);
is('scene.meshes.count', 2);
is('(square = scene.createSquareMesh(2, "1")).name', '');
is('(named = scene.createSquareMesh(2, 1, "Square")).name', 'Square');
is('named.parent.parent === scene', true);
is('scene.meshes.count', 4);
found = scene.meshes.getByName('Square');
is('found === named', true);
is('found === scene.nodes.getByName("Square")', true);
is('"" + named.computeBoundingBox()',
   'BoundingBox: Center(0, 0, 0), Min(-1, -0.5, 0), Max(1, 0.5, 0)');
isColor('named.material.diffuseColor', 1, 1, 1);
isColor('named.material.ambientColor', 0.2, 0.2, 0.2);
isColor('named.material.emissiveColor', 0, 0, 0);
isColor('named.material.specularColor', 1, 1, 1);
is('named.material.specularStrength', 0.5);

lights = scene.lights.count;
is('(light = scene.createLight(5)).type', 'infinite');
is('scene.lights.count', lights + 1);
is('scene.lights.getByIndex(lights) === light', true);
isColor('light.color', 1, 1, 1);
isAt('light.direction', 0, 0, 1);

// --- ClippingPlane

fails('scene.createClippingPlane(1)', 20);
is('(plane = scene.createClippingPlane()).name', 'Clipping Plane');
is('scene.nodes.getByName("Clipping Plane") === plane', true);
is('typeof plane.computeBoundingBox().min.x', 'number');
is('plane.renderMode = "points", plane.renderMode', 'vertices');
is('plane.material === plane.material', true);
fails('plane.remove(1)', 19);
is('plane.own = 5, transform = plane.transform, plane.remove()', undefined);
is('scene.nodes.getByName("Clipping Plane")', undefined);
haveEnded('plane', ['name', 'parent', 'visible', 'renderMode', 'material', 'computeBoundingBox()',
                    'remove()', 'detachFromCurrentAnimation()', 'name = "again"']);
haveEnded('transform', ['translation', 'translateInPlace(X)']);
is('plane.own', 5);
is('scene.createClippingPlane() === plane', false);
is('scene.nodes.getByName("Clipping Plane").remove()', undefined);

// --- Animation

wave = scene.animations.getByName('Wave');
fails('scene.activateAnimation()', 20);
fails('scene.activateAnimation(body)', 20);
fails('scene.activateAnimation(wave, 1)', 20);
is('scene.activateAnimation(wave)', undefined);
is('wave.currentTime = 1, scene.update(5)', undefined); // the nodes go to where the clip stands
isAt('arm.transform.translation', 3, 2, 0);
is('wave.currentTime = 0, scene.update()', undefined);
isAt('arm.transform.translation', 3, 0, 0);
is('arm.detachFromCurrentAnimation(), wave.currentTime = 1, scene.update()', undefined);
isAt('arm.transform.translation', 3, 0, 0);

// --- Resource, Image and models

fails('new Resource', 20);
fails('new Resource("missing")', 31);
is('Resource().valid', false);
is('Resource().type', 'unknown');
is('(picture = new Resource("picture", 5)).type', 'image');
is('picture.valid', true);
is('new Resource("document").type', 'model');
is('(model = new Resource("robot")).type', 'unknown');
areReadOnly('picture', ['type', 'valid']);
areConstants('picture', {TYPE_IMAGE: 'image', TYPE_MODEL: 'model', TYPE_UNKNOWN: 'unknown'});

is('(image = new Image(picture)).width', 2);
is('image.height', 1);
is('image.toString()', 'Image: "picture" (2x1 pixels, 16777216 colors)');
areReadOnly('image', ['width', 'height']);
is('Image().width', -1);
is('Image().height', -1);
is('new Image().width', 0);
fails('Image(picture)', 20);
fails('new Image(5)', 19);
fails('new Image(image)', 19);
fails('new Image(picture, picture)', 20);
fails('new Image(Resource())', 45);
fails('new Image(model)', 45);

fails('scene.addModel()', 20);
fails('scene.addModel(5)', 19);
fails('scene.addModel(image)', 19);
fails('scene.addModel(Resource())', 1);
fails('scene.addModel(picture)', 1);
meshes = scene.meshes.count;
is('(second = scene.addModel(model, true)).name', 'Robot');
is('second === scene.nodes.getByName("Robot")', true);
is('scene.meshes.count', meshes + 2);

// --- Billboard

is('(board = new Billboard(image)).visible', true);
is('board.hitsEnable', true);
is('board.minZoomFactor', 0.2);
is('board.maxZoomFactor', 1);
is('board.zoomScaleFactor', 1);
is('board.image', undefined);
isAt('board.position', 0, 0, 0);
is('board.position.x = 3, board.position.x', 3);
areReadOnly('board', ['position']);
keepAnyNumber('board', ['minZoomFactor', 'maxZoomFactor', 'zoomScaleFactor']);
keepAnyFlag('board', ['visible', 'hitsEnable']);
fails('board.remove()', 24);

// --- Empty lists. The view doesn't need them.

for (i = 0; i < lists.length; ++i)
    is('scene[lists[i]].removeAll(), scene[lists[i]].count', 0);
is('scene.nodes.getByName("Body")', undefined);
is('body.name', 'Body');
