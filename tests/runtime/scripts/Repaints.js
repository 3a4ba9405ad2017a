// After these the host paints again, whether they have changed something or not.
X = new Vector3(1, 0, 0);
body = scene.meshes.getByName('Body');
bone = scene.nodes.getByName('bone');
lamp = scene.lights.getByName('Lamp');
eye = scene.cameras.getByName('Eye');
paint = body.material;
wave = scene.animations.getByName('Wave');

changes = [
    'runtime.refresh()',
    'body.visible = true',
    'bone.visible = 1',
    'body.renderMode = "solid"',
    'body.renderMode = 5',
    'body.opacity = 1',
    'body.transform.translateInPlace(X)',
    'lamp.type = "spot"',
    'lamp.attenuationType = "linear"',
    'lamp.attenuationA = 1',
    'lamp.brightness = lamp.brightness',
    'lamp.color.r = 1',
    'lamp.position.x = 1',
    'lamp.directionLocal.set(0, 0, 1)',
    'eye.absoluteBindingScale = 1',
    'eye.binding = "other"',
    'eye.far = 100',
    'eye.fov = 1',
    'eye.near = 1',
    'eye.projectionType = 5',
    'eye.roll = 0',
    'eye.target = 5',
    'eye.target = undefined',
    'eye.useAbsoluteBinding = 5',
    'eye.viewPlaneSize = "5"',
    'eye.position.x = 0',
    'eye.upLocal.x = 0',
    'paint.name = 5',
    'paint.opacity = 1',
    'paint.phongExponent = 10',
    'paint.reflectionStrength = 0',
    'paint.specularStrength = 1',
    'paint.diffuseColor.r = 1',
    'paint.bumpTexture.image = null',
    'wave.currentTime = 0',
    'scene.gridMode = "other"',
    'scene.gridSize = 5',
    'scene.lightScaleFactor = "5"',
    'scene.lightScheme = ""',
    'scene.renderMode = 5',
    'scene.outlineAngle = 1',
    'scene.outlineWidth = 1',
    'scene.smoothing = true',
    'scene.smoothingAngle = 1',
    'scene.smoothingOverride = true',
    'scene.renderDoubleSided = true',
    'scene.showAxes = false',
    'scene.showGrid = false',
    'scene.ambientIlluminationColor.r = 0',
    'scene.defaultRenderOptions.xAxisColor.r = 1',
    'scene.addModel()',
    'scene.createClippingPlane(1)',
    'scene.createSquareMesh()',
    'scene.createSquareMesh(1, 1)',
    'scene.createLight()',
    'scene.createClippingPlane()',
    'scene.nodes.getByName("Clipping Plane").remove()',
    'scene.update()'
];
function isPainted(change, answer) {
    runtime.sendScript('painted');
    try {
        eval(change);
    } catch (error) {
    }
    told = '';
    runtime.sendScript('painted');
    if (told != answer)
        differences.push(change + ' leaves the view ' + told + ' and not ' + answer);
}
for (i = 0; i < changes.length; ++i)
    isPainted(changes[i], 'changed;');

unseen = ['wave.endTime = 2', 'body.hitEnabled = true', 'body.objectID = 5',
          'new Color().set(1, 2, 3)'];
for (i = 0; i < unseen.length; ++i)
    isPainted(unseen[i], 'same;');
