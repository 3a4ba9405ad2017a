// The model has gone, but scripts still have its objects (of Nodes.js).

NODE = ['detachFromCurrentAnimation()', 'firstChild', 'hitEnabled', 'info', 'name', 'nextSibling',
        'objectGUID', 'objectID', 'opacity', 'parent', 'transform', 'wireframeColor', 'visible',
        'name = "a"', 'visible = true', 'opacity = 1', 'hitEnabled = true', 'objectID = 1',
        'objectGUID = ""'];
VECTOR = ['x', 'y', 'z', 'length', 'add(X)', 'normalize()', 'set(1, 2, 3)', 'x = 1'];
COLOR = ['r', 'g', 'b', 'set(1, 2, 3)', 'r = 1'];
is('heldTransform.own = heldPosition.own = 1', 1);
haveEnded('robot', NODE);
haveEnded('body', NODE.concat(['computeBoundingBox()', 'material', 'renderMode',
                               'renderMode = "solid"']));
haveEnded('lamp', NODE.concat([
    'attenuationType', 'attenuationA', 'attenuationB', 'attenuationC', 'brightness', 'color',
    'direction', 'directionLocal', 'innerConeAngle', 'outerConeAngle', 'innerRadius',
    'outerRadius', 'position', 'positionLocal', 'type', 'type = "spot"', 'brightness = 1'
]));
haveEnded('eye', NODE.concat([
    'getScreenFromPosition(X, 100, 100)', 'getDirectionFromScreen(5, 5, 100, 100)',
    'absoluteBindingScale', 'binding', 'far', 'fov', 'near', 'position', 'positionLocal',
    'projectionType', 'roll', 'target', 'targetPosition', 'targetPositionLocal', 'up', 'upLocal',
    'useAbsoluteBinding', 'viewPlaneSize', 'far = 1', 'fov = 1', 'target = undefined'
]));
haveEnded('bone', NODE);
haveEnded('sprite', NODE);
haveEnded('heldTransform', ['determinant', 'translation', 'setIdentity()', 'translate(X)',
                            'multiplyInPlace(new Matrix4x4)']);
haveEnded('heldPosition', VECTOR);
haveEnded('heldTarget', VECTOR);
haveEnded('heldColor', COLOR);
haveEnded('paint', [
    'ambientColor', 'ambientTexture', 'bumpTexture', 'diffuseColor', 'diffuseTexture',
    'emissiveColor', 'emissiveTexture', 'name', 'objectGUID', 'objectID', 'opacity',
    'opacityTexture', 'phongExponent', 'reflectionStrength', 'reflectionTexture', 'specularColor',
    'specularStrength', 'name = "a"', 'phongExponent = 1'
]);
haveEnded('heldPaint', COLOR);
haveEnded('map', ['getImage()', 'setImage(null)', 'angle', 'clampU', 'clampV', 'amount', 'image',
                  'modulate', 'uOffset', 'uScale', 'use3DSStyleMapping', 'vOffset', 'vScale',
                  'uScale = 1', 'image = null']);
haveEnded('jump', ['currentTime', 'endTime', 'framesPerSecond', 'length', 'name', 'startTime',
                   'currentTime = 1']);
is('body.own', 'added');

// Who is given one of them refuses it.
is('scene.meshes.count', 0);
fails('scene.meshes.removeItem(body)', 19);
fails('scene.activateAnimation(jump)', 45);
fails('scene.cameras.getByIndex(0).target = body', 45);
