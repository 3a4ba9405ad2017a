// What the events held that the host has just sent, and the view that they name.
X = new Vector3(1, 0, 0);
body = scene.meshes.getByName('Body');
eye = scene.cameras.getByName('Eye');
canvas = heard.Mouse.canvas;

for (i = 0; i < handlers.length; ++i)
    is('kinds[i] + handlers[i].count', kinds[i] + (kinds[i] == 'Time' ? 2 : 1));

areConstants('heard.Mouse', {
    canvasPixelHeight: 200,
    canvasPixelWidth: 200,
    ctrlKeyDown: true,
    currentTool: 'Pan',
    isDoubleClick: false,
    isMouseDown: true,
    isMouseHit: false,
    isMouseMove: false,
    isMouseOut: false,
    isMouseOver: false,
    isMouseUp: false,
    leftButtonDown: true,
    middleButtonDown: false,
    mouseX: 110,
    mouseY: 95,
    rightButtonDown: false,
    shiftKeyDown: false
});
areConstants('heard.Key', {
    canvas: canvas,
    canvasPixelHeight: 200,
    canvasPixelWidth: 200,
    characterCode: 97,
    ctrlKeyDown: false,
    currentTool: 'Pan',
    shiftKeyDown: true
});
areConstants('heard.Time', {time: 0.5, deltaTime: 0.5});
areConstants('heard.Menu', {
    canvas: canvas,
    currentTool: 'Pan',
    menuItemChecked: true,
    menuItemName: 'item'
});
areConstants('heard.Render', {
    canvas: canvas,
    canvasPixelHeight: 200,
    canvasPixelWidth: 200,
    currentTool: ''
});
areConstants('heard.Tool', {
    canvas: canvas,
    canvasPixelHeight: 200,
    canvasPixelWidth: 200,
    currentTool: 'Pan',
    toolName: 'Pan'
});
areConstants('heard.Camera', {
    binding: 'min',
    canvas: canvas,
    currentTool: 'Pan',
    far: 100,
    fov: 0.8,
    isNewCanvas: true,
    near: 0.5,
    projectionType: 'perspective',
    targetDistance: 10,
    viewPlaneSize: 0.25
});
isAt('heard.Camera.transform.translation', 0, -10, 0);
isAt('heard.Camera.transform.transformDirection(new Vector3(0, 0, 1))', 0, 1, 0);

// --- HitInfo

is('heard.Mouse.hits.length', 1);
is('(hit = heard.Mouse.hits[0]).target === body', true);
is('hit.position.y', 0);
is('hit.position.x > 0 && hit.position.z > 0', true);
isAt('hit.surfaceNormal', 0, -1, 0);
is('hit.distance', hit.position.subtract(new Vector3(0, -10, 0)).length);
areReadOnly('hit', ['distance', 'position', 'surfaceNormal', 'target']);

// --- Canvas and Background

is('typeof canvas.getCamera().fov', 'number');
is('canvas.getCamera(5) === canvas.getCamera()', true);
fails('canvas.getCamera("0")', 19);
fails('canvas.getCamera(0, 1)', 20);
fails('canvas.setCamera()', 20);
fails('canvas.setCamera(body)', 20);
fails('canvas.setCamera(eye, eye)', 20);
is('canvas.setCamera(eye)', undefined);
is('canvas.getCamera() === eye', true);
isAt('eye.getScreenFromPosition(new Vector3, 100, 50)', 50, 25, 0);
is('eye.getScreenFromPosition(new Vector3(0, -20, 0), 100, 100)', undefined); // behind it
isAt('eye.getDirectionFromScreen(50, 25, 100, 50)', 0, 1, 0);
corner = eye.getScreenFromPosition(new Vector3(1, 0, 1), 100, 100);
is('corner.x > 50 && corner.y < 50', true);
isAt('eye.getDirectionFromScreen(corner.x, corner.y, 100, 100).scale(Math.sqrt(102))', 1, 10, 1);

areReadOnly('canvas', ['background']);
background = canvas.background;
isColor('background.getColor()', 0x33 / 255, 0x33 / 255, 0x33 / 255);
tells('background.setColor(new Color(1, 0.5, 0))', 'changed 0;');
isColor('background.getColor()', 1, 128 / 255, 0);
tells('background.setColor(new Color(0, 0, 1), new Color)', 'changed 0;');
isColor('background.getColor()', 0, 0, 1);
fails('background.setColor()', 20);
fails('background.setColor(X)', 20);
fails('background.setColor(new Color, 5)', 20);
fails('background.setColor(new Color, new Color, new Color)', 20);
is('background.image', null);
is('background.getImage()', null);
image = new Image(new Resource('picture'));
is('background.image = image, background.image.width', 2);
is('background.getImage().height', 1);
is('background.image === image', false); // another object for the same picture
fails('background.image = X', 44);
fails('background.image = Image()', 45);
fails('background.setImage()', 20);
fails('background.setImage(image, image)', 20);
is('background.image.width', 2);
is('background.image = null, background.image', null);
is('background.setImage(image), background.getImage().width', 2);
tells('background.setColor(null)', ''); // takes the picture away, too
is('background.getImage()', null);
isColor('background.getColor()', 0, 0, 0);
is('mouse.target = background, mouse.target === background', true);
is('runtime.enableDefaultNavigation(5)', true);

for (i = 0; i < handlers.length; ++i)
    tells('runtime.removeEventHandler(handlers[i])', kinds[i] == 'Time' ? 'changed 16;' : '');
is('runtime.eventHandlerCount', 0);
