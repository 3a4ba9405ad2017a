// Values that no script should write, everywhere. Nothing is checked but that the view outlives it.
told = '';
X = new Vector3(1, 0, 0);
robot = scene.nodes.getByName('Robot');
body = scene.meshes.getByName('Body');
arm = scene.meshes.getByName('Arm');
lamp = scene.lights.getByName('Lamp');
eye = scene.cameras.getByName('Eye');
paint = body.material;
map = paint.diffuseTexture;
wave = scene.animations.getByName('Wave');
quaternion = new Quaternion(new Matrix4x4);

name = 'caf\u00e9%s%n';
for (i = 0; i < 12; ++i)
    name += name;
odd = ['NaN', 'Infinity', '-Infinity', '-1', '0', '1e300', '-1e300', '1e-300', '4294967296',
       '2147483648', '""', 'name', 'null', 'undefined', '{}', '[]', '[1, 2, 3]', 'odd.join',
       'scene', 'body', 'eye', 'X', 'eye.up', 'new Matrix4x4', 'arm.transform', 'new Color',
       'quaternion', 'Image()', 'wave', 'this', 'true'];

function attempt(expression) {
    try {
        eval('"" + (' + expression + ')');
    } catch (error) {
    }
}

// --- Properties

NODE = ['hitEnabled', 'name', 'objectGUID', 'objectID', 'opacity', 'visible'];
VECTOR = ['x', 'y', 'z'];
COLOR = ['r', 'g', 'b'];
properties = {
    'robot': NODE,
    'body': NODE.concat(['renderMode']),
    'lamp': NODE.concat(['attenuationType', 'attenuationA', 'attenuationB', 'attenuationC',
                         'brightness', 'innerConeAngle', 'outerConeAngle', 'innerRadius',
                         'outerRadius', 'type']),
    'lamp.position': VECTOR,
    'lamp.direction': VECTOR,
    'lamp.color': COLOR,
    'eye': NODE.concat(['absoluteBindingScale', 'binding', 'far', 'fov', 'near', 'projectionType',
                        'roll', 'target', 'useAbsoluteBinding', 'viewPlaneSize']),
    'eye.position': VECTOR,
    'eye.targetPosition': VECTOR,
    'eye.upLocal': VECTOR,
    'paint': ['name', 'objectGUID', 'objectID', 'opacity', 'phongExponent', 'reflectionStrength',
              'specularStrength'],
    'paint.diffuseColor': COLOR,
    'map': ['angle', 'clampU', 'clampV', 'amount', 'image', 'modulate', 'uOffset', 'uScale',
            'use3DSStyleMapping', 'vOffset', 'vScale'],
    'wave': ['currentTime', 'endTime', 'framesPerSecond', 'startTime'],
    'scene': ['gridMode', 'gridSize', 'lightScaleFactor', 'lightScheme', 'outlineAngle',
              'outlineWidth', 'renderMode', 'renderDoubleSided', 'smoothing', 'smoothingAngle',
              'smoothingOverride', 'showAxes', 'showGrid'],
    'scene.ambientIlluminationColor': COLOR,
    'scene.defaultRenderOptions.xAxisColor': COLOR
};
for (j = 0; j < odd.length; ++j) {
    for (object in properties) {
        for (i = 0; i < properties[object].length; ++i)
            attempt(object + '.' + properties[object][i] + ' = ' + odd[j]);
    }
    runtime.sendScript('paint');
}

// --- Methods, with one to four arguments

methods = {
    'X': ['set', 'addInPlace', 'addScaledInPlace', 'blendInPlace', 'cross', 'dot', 'scaleInPlace'],
    'eye': ['getScreenFromPosition', 'getDirectionFromScreen'],
    'eye.position': ['set', 'addInPlace', 'scaleInPlace', 'normalize'],
    'eye.transform': ['setView', 'rotateAboutZInPlace', 'scaleInPlace', 'translateInPlace',
                      'multiplyInPlace', 'invertInPlace'],
    'arm.transform': ['getEulerAngles', 'multiplyInPlace', 'rotateWithQuaternionInPlace',
                      'rotateAboutXInPlace', 'rotateAboutLineInPlace', 'rotateAboutVectorInPlace',
                      'set', 'setView', 'scaleInPlace', 'translateInPlace', 'transformPosition'],
    'quaternion': ['interpolateInPlace', 'normalize'],
    'map': ['setImage'],
    'runtime': ['getEventHandler', 'addEventHandler', 'removeEventHandler', 'runScript',
                'setRendererByName'],
    'scene': ['activateAnimation', 'addModel', 'createSquareMesh', 'update']
};
for (j = 0; j < odd.length; ++j) {
    other = odd[(j * 7 + 3) % odd.length];
    for (object in methods) {
        for (i = 0; i < methods[object].length; ++i) {
            method = object + '.' + methods[object][i];
            attempt(method + '(' + odd[j] + ')');
            attempt(method + '(' + [odd[j], other] + ')');
            attempt(method + '(' + [odd[j], 'X', 'X'] + ')');
            attempt(method + '(' + [odd[j], other, odd[j]] + ')');
            attempt(method + '(' + [odd[j], odd[j], other, other] + ')');
        }
    }
    runtime.sendScript('paint');
}

// --- Lists

lists = ['animations', 'cameras', 'lights', 'materials', 'meshes', 'nodes'];
calls = ['getByGUID', 'getByID', 'getByIndex', 'getByName', 'removeItem', 'removeByIndex'];
for (j = 0; j < odd.length; ++j) {
    for (i = 0; i < lists.length * calls.length; ++i)
        attempt('scene.' + lists[i % lists.length] + '.' + calls[Math.floor(i / lists.length)] +
                '(' + odd[j] + ')');
}
runtime.sendScript('paint');
