// The nodes of the model, with what belongs to them, and one each that model files don't have.

root = scene.nodes.getByName('Robot').parent;
robot = scene.nodes.getByName('Robot');
body = scene.meshes.getByName('Body');
arm = scene.meshes.getByName('Arm');
lamp = scene.lights.getByName('Lamp');
eye = scene.cameras.getByName('Eye');
bone = scene.nodes.getByName('bone');
sprite = scene.nodes.getByName('sprite');

// --- Node3: the tree

is('root.parent === scene', true);
is('robot.firstChild === body', true);
is('robot.firstChild.parent === robot', true);
is('body.firstChild === arm', true);
is('arm.firstChild', null);
is('body.nextSibling === lamp', true);
is('lamp.nextSibling === eye', true);
is('eye.nextSibling', null);
is('scene.nodes.getByName("Robot") === robot', true);
is('body.own = "added", robot.firstChild.own', 'added');
is('root.wireframeColor', null);
is('robot.wireframeColor', null);

// What every kind of node has.
GUID = '{00000001-0002-0003-0405-060708090A0B}';
function isNode(node, name) {
    is(node + '.name', name);
    is(node + '.name = 5, ' + node + '.name', name);
    is(node + '.name = "caf\u00e9", ' + node + '.name', 'caf\u00e9');
    is(node + '.name = "' + name + '", ' + node + '.name', name);
    is(node + '.info', '');
    keepAnyFlag(node, ['hitEnabled']);
    is(node + '.hitEnabled = true', true);
    keepFlagsOnly(node, ['visible']);
    is(node + '.visible = true', true);
    keepNumbersOnly(node, ['opacity']);
    is(node + '.opacity = 1, ' + node + '.opacity', 1);
    is(node + '.objectID = 3.7, ' + node + '.objectID', 3);
    is(node + '.objectID = "4", ' + node + '.objectID', 3);
    is(node + '.objectGUID = GUID, ' + node + '.objectGUID = 5, ' + node + '.objectGUID', GUID);
    areReadOnly(node, ['info', 'firstChild', 'nextSibling', 'parent', 'transform']);
    fails(node + '.detachFromCurrentAnimation(1)', 20);

    // The transform is the node's own.
    is('old = new Matrix4x4(' + node + '.transform), ' + node + '.transform.translateInPlace(X)',
       undefined);
    is(node + '.transform.isEqual(old.translate(X))', true);
    is(node + '.transform.set(old), ' + node + '.transform.isEqual(old)', true);
    is(node + '.detachFromCurrentAnimation()', undefined);
    is(node + '.transform.isEqual(old)', true);
}
X = new Vector3(1, 0, 0);
isNode('robot', 'Robot');
isNode('body', 'Body');
isNode('lamp', 'Lamp');
isNode('eye', 'Eye');
isNode('bone', 'bone');
isNode('sprite', 'sprite');
is('typeof body.wireframeColor.r', 'number');
areReadOnly('body', ['wireframeColor']);
areReadOnly('bone', ['wireframeColor']);
is('bone.material', undefined);

// --- Mesh and BoundingBox

is('"" + (box = body.computeBoundingBox())',
   'BoundingBox: Center(0, 0, 0), Min(-1, -1, 0), Max(1, 1, 0)');
is('"" + arm.computeBoundingBox(5) == box.toString()', true); // each in its own coordinates
isAt('box.min', -1, -1, 0);
isAt('box.max', 1, 1, 0);
isAt('box.center', 0, 0, 0);
areReadOnly('box', ['min', 'max', 'center']);
is('box.min.x = 5, "" + box', 'BoundingBox: Center(0, 0, 0), Min(5, -1, 0), Max(1, 1, 0)');
is('body.computeBoundingBox().min.x', -1);

is('body.renderMode', 'default');
modes = {
    'bounding box': 'bounding box',
    'transparent bounding box': 'transparent bounding box',
    'transparent bounding box outline': 'transparent bounding box outline',
    'vertices': 'vertices',
    'shaded vertices': 'shaded vertices',
    'wireframe': 'wireframe',
    'shaded wireframe': 'shaded wireframe',
    'solid': 'solid',
    'transparent': 'transparent',
    'solid wireframe': 'solid wireframe',
    'transparent wireframe': 'transparent wireframe',
    'illustration': 'illustration',
    'solid outline': 'solid outline',
    'shaded illustration': 'shaded illustration',
    'hidden wireframe': 'hidden wireframe',
    'bounds': 'bounding box',
    'transparent bounds': 'transparent bounding box',
    'transparent bounds 2': 'transparent bounding box outline',
    'points': 'vertices',
    'shaded points': 'shaded vertices',
    'transparent outline': 'transparent wireframe',
    'CAD illustration': 'shaded illustration',
    'default': 'default'
};
for (mode in modes) {
    is('body.renderMode = "' + mode + '", body.renderMode', modes[mode]);
    is('scene.renderMode = "' + mode + '", scene.renderMode', modes[mode]);
}
is('body.renderMode = "solid", body.renderMode = "Wireframe", body.renderMode = 5, body.renderMode',
   'solid');
body.renderMode = 'default';

// --- Material

is('paint = body.material, paint.name', 'Paint');
is('steel = arm.material, steel.name', 'Steel');
areReadOnly('body', ['material']);
listed = scene.materials.getByName('Paint');
is('listed === paint', false); // but both are the same material
is('paint.name = 5, paint.name = "Red", listed.name', 'Red');
is('paint.name = "Paint", listed.name', 'Paint');
is('paint.objectGUID = GUID, paint.objectGUID = 5, listed.objectGUID', GUID);
is('paint.objectID = 7.9, listed.objectID = "8", paint.objectID', 7);
keepAnyNumber('paint', ['opacity', 'reflectionStrength', 'specularStrength']);
is('paint.opacity = 1, listed.opacity', 1);
is('paint.phongExponent = "128", listed.phongExponent', 128);
is('paint.phongExponent = 2, paint.phongExponent', 2);
is('paint.phongExponent = -5, paint.phongExponent', 2); // the least that a material can have
colors = ['ambientColor', 'diffuseColor', 'emissiveColor', 'specularColor'];
areReadOnly('paint', colors);
for (i = 0; i < colors.length; ++i) {
    is('paint.' + colors[i] + '.set(0.25, 0.5, 1)', undefined);
    isColor('listed.' + colors[i], 0.25, 0.5, 1);
    is('listed.' + colors[i] + '.g = i / 4', i / 4);
}
for (i = 0; i < colors.length; ++i) // each is a colour of its own
    isColor('paint.' + colors[i], 0.25, i / 4, 1);
isColor('new Color(paint.specularColor)', 0.25, 0.75, 1);

// --- Texture and Image

textures = ['ambientTexture', 'bumpTexture', 'diffuseTexture', 'emissiveTexture', 'opacityTexture',
            'reflectionTexture'];
areReadOnly('paint', textures);
for (i = 0; i < textures.length; ++i) {
    texture = paint[textures[i]];
    keepNumbersOnly('texture', ['angle', 'amount', 'uOffset', 'vOffset', 'uScale', 'vScale']);
    keepFlagsOnly('texture', ['clampU', 'clampV', 'modulate', 'use3DSStyleMapping']);
    is('texture.clampU = texture.clampV = true, texture.clampV = false, texture.clampU', true);
    is('texture.uScale = i + 1, listed[textures[i]].uScale', i + 1);
}
for (i = 0; i < textures.length; ++i) // each is a map of its own
    is('paint.' + textures[i] + '.uScale', i + 1);

is('(map = paint.diffuseTexture).image.width', 2);
is('map.getImage().height', 1);
is('map.image === map.image', false);
fails('paint.bumpTexture.image', 1);
fails('paint.bumpTexture.getImage()', 1);
fails('map.getImage(1)', 20);
is('paint.bumpTexture.image = map.image, paint.bumpTexture.getImage().width', 2);
is('paint.bumpTexture.image = null', null);
fails('paint.bumpTexture.image', 1);
is('paint.bumpTexture.setImage(map.image), paint.bumpTexture.image.width', 2);
is('paint.bumpTexture.setImage(5)', undefined);
fails('paint.bumpTexture.getImage()', 1);
fails('map.setImage()', 20);
fails('map.setImage(map.image, 1)', 20);
fails('map.setImage(map)', 20);
fails('map.image = paint', 20);
fails('map.image = Image()', 45); // has no picture
is('map.image.width', 2);

// --- Light

isColor('lamp.color', 1, 0.5, 0);
is('lamp.type', 'spot');
is('lamp.attenuationType', 'none');
areConstants('lamp', {
    ATTENUATION_ABC: 'abc',
    ATTENUATION_LINEAR: 'linear',
    ATTENUATION_NONE: 'none',
    TYPE_INFINITE: 'infinite',
    TYPE_POINT: 'point',
    TYPE_SPOT: 'spot'
});
is('lamp.type = lamp.TYPE_POINT, lamp.type', 'point');
is('lamp.type = lamp.TYPE_INFINITE, lamp.type', 'infinite');
is('lamp.type = "directional", lamp.type = "Spot", lamp.type = 1, lamp.type', 'infinite');
is('lamp.type = lamp.TYPE_SPOT, lamp.type', 'spot');
is('lamp.attenuationType = lamp.ATTENUATION_ABC, lamp.attenuationType', 'abc');
is('lamp.attenuationType = lamp.ATTENUATION_LINEAR, lamp.attenuationType', 'abc');
is('lamp.attenuationType = lamp.ATTENUATION_NONE, lamp.attenuationType', 'none');
keepAnyNumber('lamp', ['attenuationA', 'attenuationB', 'attenuationC', 'brightness',
                       'innerConeAngle', 'outerConeAngle', 'innerRadius', 'outerRadius']);
areReadOnly('lamp', ['color', 'direction', 'directionLocal', 'position', 'positionLocal']);
isColor('(lamp.color.b = 0.75, lamp.color)', 1, 0.5, 0.75);

// The model's y points up, the scene's z.
isAt('lamp.position', 0, 0, 5);
isAt('lamp.positionLocal', 0, 0, 0);
isAt('lamp.direction', 0, 1, 0);
isAt('lamp.directionLocal', 0, 0, -1);
is('lamp.position.set(0, 0, 7)', undefined);
isAt('lamp.positionLocal', 0, 2, 0);
is('lamp.positionLocal.x = 1, lamp.position.x', 1);
isAt('lamp.position', 1, 0, 7);
is('lamp.direction.set(0, 0, 1)', undefined);
isAt('lamp.directionLocal', 0, 1, 0);
is('lamp.directionLocal.scaleInPlace(-1)', undefined);
isAt('lamp.direction', 0, 0, -1);
isAt('lamp.position.add(lamp.direction)', 1, 0, 6);

// --- Camera

areConstants('eye', {
    BINDING_MAX: 'max',
    BINDING_MIN: 'min',
    BINDING_HORIZONTAL: 'horizontal',
    BINDING_VERTICAL: 'vertical',
    TYPE_ORTHOGRAPHIC: 'orthographic',
    TYPE_PERSPECTIVE: 'perspective'
});
areReadOnly('eye', ['position', 'positionLocal', 'targetPosition', 'targetPositionLocal', 'up',
                    'upLocal']);
isAt('eye.position', 0, -10, 0);
isAt('eye.positionLocal', 0, 0, 0);
isAt('eye.targetPosition', 0, -9, 0);
isAt('eye.targetPositionLocal', 0, 0, -1);
isAt('eye.up', 0, -10, 1);
isAt('eye.upLocal', 0, 1, 0);
is('eye.position.x = 2, eye.position.y', -10);
isAt('eye.positionLocal', 2, 0, 0);
is('eye.positionLocal.set(0, 0, 0)', undefined);
is('eye.targetPosition.set(0, 0, 0)', undefined);
isAt('eye.targetPositionLocal', 0, 0, -10);
is('eye.targetPositionLocal.z = -5, eye.targetPosition.y', -5);
is('eye.up.set(0, -10, 3)', undefined);
isAt('eye.upLocal', 0, 3, 0);
is('eye.upLocal.y = 1, eye.up.z', 1);

is('eye.near = 1, eye.far = 50, eye.near', 1);
is('eye.far', 50);
is('eye.near = "2", eye.far', 50);
is('eye.near', 2);
is('eye.fov = 1, eye.fov', 1);
is('eye.fov = "1.25", eye.fov', 1.25);
is('eye.fov = 4, eye.fov', 3.1315928); // the widest

for (i = 0; i < 4; ++i) {
    binding = ['min', 'max', 'vertical', 'horizontal'][i];
    is('eye.binding = binding, eye.binding', binding);
    is('eye.useAbsoluteBinding', false);
}
is('eye.binding = "absolute", eye.binding', 'absolute');
is('eye.useAbsoluteBinding', true);
is('eye.binding = "Vertical", eye.binding', 'horizontal'); // that "absolute" stands on
keepFlagsOnly('eye', ['useAbsoluteBinding']);
is('eye.useAbsoluteBinding = true, eye.binding', 'absolute');
is('eye.fov = 4, eye.fov', 4); // as it was written
is('eye.binding = eye.BINDING_MIN, eye.binding', 'min');
is('eye.fov = 0.8, eye.fov', 0.8);
keepAnyNumber('eye', ['absoluteBindingScale', 'roll']);
is('eye.roll = 0, eye.roll', 0);

is('eye.viewPlaneSize = 4, eye.viewPlaneSize', 4);
is('eye.viewPlaneSize = "5", eye.viewPlaneSize', 4);
is('eye.projectionType', 'perspective');
is('eye.projectionType = eye.TYPE_ORTHOGRAPHIC, eye.projectionType', 'orthographic');
is('eye.projectionType = "Perspective", eye.projectionType = 0, eye.projectionType',
   'orthographic');
is('eye.projectionType = eye.TYPE_PERSPECTIVE, eye.projectionType', 'perspective');

is('eye.target', undefined);
is('eye.target = body, eye.target === body', true);
fails('eye.target = null', 19);
fails('eye.target = 5', 19);
fails('eye.target = scene', 19);
is('eye.target === body', true);
is('eye.target = undefined, eye.target', undefined);

fails('eye.getScreenFromPosition()', 19);
fails('eye.getScreenFromPosition(X, 100)', 19);
fails('eye.getScreenFromPosition(5, 100, 100)', 19);
fails('eye.getScreenFromPosition(X, "100", 100)', 19);
fails('eye.getScreenFromPosition(X, 100, 100, 1)', 19);
fails('eye.getDirectionFromScreen(50, 50, 100)', 19);
fails('eye.getDirectionFromScreen("50", 50, 100, 100)', 19);

// An upright camera loses its roll when it is moved in the world.
runtime.forceUprightCamera = true;
is('eye.roll = 0.5, eye.positionLocal.x = 1, eye.roll != 0', true);
is('eye.up.x = 0, eye.roll != 0', true);
is('eye.position.x = 0, eye.roll', 0);
is('eye.roll = 0.5, eye.targetPosition.x = 0, eye.roll', 0);
runtime.forceUprightCamera = false;
is('eye.roll = 0.5, eye.position.x = 1, eye.roll != 0', true);
eye.roll = 0;

// --- MainAnimation

is('(wave = scene.animations.getByName("Wave")).name', 'Wave');
is('scene.animations.getByName("Wave") === wave', false);
is('wave.startTime', 0);
is('wave.endTime', 2);
is('wave.length', 2);
is('wave.framesPerSecond', 30);
areReadOnly('wave', ['length', 'name']);
is('wave.startTime = 0.5, wave.length', 1.5);
is('wave.startTime = -3, wave.endTime = "-5", wave.length', -2);
is('wave.framesPerSecond = 0, wave.framesPerSecond', 0);
is('wave.framesPerSecond = "abc", wave.framesPerSecond', NaN);
is('wave.currentTime = "1.5", scene.animations.getByName("Wave").currentTime', 1.5);
wave.startTime = 0;
wave.endTime = 2;
wave.framesPerSecond = 30;

// For later, when the model has gone.
heldTransform = arm.transform;
heldPosition = lamp.position;
heldTarget = eye.targetPosition;
heldColor = lamp.color;
heldPaint = paint.diffuseColor;
jump = scene.animations.getByName('Jump');
