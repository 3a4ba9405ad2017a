// What scripts ask of the runtime and the host, and the handlers that they make. The host answers
// by adding what it is told to this text.
told = '';
function tells(expression, wanted) {
    told = '';
    is(expression, undefined);
    if (told != wanted)
        differences.push(expression + ' tells ' + told + ' and not ' + wanted);
}
body = scene.meshes.getByName('Body');
robot = scene.nodes.getByName('Robot');
lamp = scene.lights.getByName('Lamp');

// --- Global names, Console and ScriptEngine

areReadOnly('this', ['runtime', 'scene', 'console', 'defaultScriptEngine']);
is('console.print("a"), console.print(1)', undefined); // the host looks at what is printed
is('console.println("b"), console.println()', undefined);
fails('console.print()', 20);
fails('console.print("c", true)', 20);
fails('console.println("c", "d")', 20);
timeout = defaultScriptEngine.timeout;
is('typeof timeout', 'number');
is('defaultScriptEngine.timeout = "400000.9", defaultScriptEngine.timeout', 400000);
is('defaultScriptEngine.timeout = timeout, defaultScriptEngine.timeout', timeout);

fails('new MouseEvent', 22); // scripts only get these

// --- Runtime

areConstants('runtime', {
    version: 7.07,
    viewCount: 1,
    BUTTON_TYPE_PUSH: 'push button',
    BUTTON_TYPE_TOOL: 'tool button',
    MENU_ITEM_TYPE_CHECKED: 'checked',
    MENU_ITEM_TYPE_DEFAULT: 'default',
    TOOL_NAME_MEASURE: 'Measure',
    TOOL_NAME_PAN: 'Pan',
    TOOL_NAME_ROTATE: 'Rotate',
    TOOL_NAME_WALK: 'Walk',
    TOOL_NAME_ZOOM: 'Zoom',
    rendererName: 'Software',
    controlKeyDown: true, // the host says so
    ctrlKeyDown: true,
    metaKey2Down: true,
    shiftKeyDown: false,
    metaKey1Down: false,
    eventHandlerCount: 0
});
is('typeof runtime.fps', 'number');
keepAnyFlag('runtime', ['forceUprightCamera', 'overrideNavTools', 'overrideRotateTool',
                        'overridePanTool', 'overrideWalkTool', 'overrideZoomTool',
                        'overrideViewChange', 'overrideSelection']);

tells('runtime.addCustomMenuItem("a")', 'menu true  a   false;');
tells('runtime.addCustomMenuItem("a", 2, runtime.MENU_ITEM_TYPE_CHECKED, 1)',
      'menu true  a 2 checked true;');
tells('runtime.removeCustomMenuItem("a")', 'menu false  a   false;');
tells('runtime.setCustomMenuItemChecked("a", 1)', 'checked  a true;');
tells('runtime.addCustomToolButton("t")', 'button true  t   -1;');
tells('runtime.addCustomToolButton("t", "T", runtime.BUTTON_TYPE_PUSH)',
      'button true  t T push button -1;');
tells('runtime.removeCustomToolButton("t")', 'button false  t   -1;');
tells('runtime.setCurrentTool("Pan")', 'tool Pan;');
tells('runtime.enableTool("t")', 'enable true t;');
tells('runtime.disableTool("t")', 'enable false t;');
tells('runtime.sendScript("alert()", 5)', 'script alert();');
tells('runtime.sendScript()', 'script undefined;');
tells('runtime.refresh(5)', '');
is('runtime.getRendererName()', 'Software');
is('runtime.setRendererByName("nobody"), runtime.setRendererByName("Software")', undefined);
is('runtime.rendererName', 'Software');
is('runtime.runScript(new Resource("script"), 5)', undefined);
is('included', 'by a script');
wrong = {
    19: ['setCurrentTool(5)', 'enableTool(5)', 'disableTool(null)', 'setRendererByName(5)',
         'addEventHandler(5)', 'addEventHandler(scene)', 'removeEventHandler({})',
         'getEventHandler("0")', 'runScript("script")', 'runScript(scene)'],
    20: ['addCustomMenuItem()', 'addCustomMenuItem(1, 2, 3, 4, 5)', 'removeCustomMenuItem()',
         'removeCustomMenuItem(1, 2)', 'setCustomMenuItemChecked("a")', 'addCustomToolButton()',
         'addCustomToolButton(1, 2, 3, 4)', 'removeCustomToolButton(1, 2)', 'setCurrentTool()',
         'enableTool()', 'disableTool("t", 1)', 'getRendererName(1)', 'setRendererByName()',
         'addEventHandler()', 'removeEventHandler()', 'getEventHandler()', 'getEventHandler(0, 1)',
         'runScript()'],
    1: ['addCustomMenuItem("refused")', 'removeCustomMenuItem("refused")',
        'setCustomMenuItemChecked("refused", true)', 'addCustomToolButton("refused")',
        'removeCustomToolButton("refused")', 'setCurrentTool("refused")', 'enableTool("refused")',
        'disableTool("refused")', 'runScript(Resource())'],
    41: ['getEventHandler(0)', 'getEventHandler(-1)']
};
for (number in wrong) {
    for (i = 0; i < wrong[number].length; ++i)
        fails('runtime.' + wrong[number][i], number);
}

// --- Handlers. Each keeps the event that it has heard.

heard = {};
kinds = ['Camera', 'Tool', 'Render', 'Menu', 'Time', 'Key', 'Mouse'];
function listen(kind) {
    handler = eval('new ' + kind + 'EventHandler(5)');
    is('handler.onEvent', undefined);
    fails('handler.onEvent = 5', 21);
    is('handler.onEvent = function(event) { this.count++; heard.' + kind + ' = event }, ' +
       'typeof handler.onEvent', 'function');
    fails('handler.onEvent = null', 21);
    is('typeof handler.onEvent', 'function');
    handler.count = 0;
    is('typeof ' + kind + 'EventHandler().onEvent', 'undefined');
    return handler;
}
handlers = [];
for (i = 0; i < kinds.length; ++i) {
    handlers[i] = listen(kinds[i]);
    tells('runtime.addEventHandler(handlers[i])', kinds[i] == 'Time' ? 'changed 16;' : '');
    tells('runtime.addEventHandler(handlers[i], 5)', kinds[i] == 'Time' ? 'changed 16;' : '');
    is('runtime.eventHandlerCount', i + 1);
}
order = ['Mouse', 'Key', 'Time', 'Menu', 'Render', 'Tool', 'Camera'];
for (i = 0; i < order.length; ++i) {
    for (j = 0; kinds[j] != order[i]; ++j)
        ;
    is('runtime.getEventHandler(i) === handlers[j]', true);
}
fails('runtime.getEventHandler(7)', 41);
tells('runtime.addEventHandler(other = new TimeEventHandler)', '');
tells('runtime.removeEventHandler(other)', '');
tells('runtime.removeEventHandler(new KeyEventHandler)', '');
is('runtime.eventHandlerCount', 7);

key = new KeyEventHandler;
is('key.onKeyDown', true);
is('key.onKeyUp', false);
keepAnyFlag('key', ['onKeyDown', 'onKeyUp']);

mouse = MouseEventHandler();
is('mouse.onMouseDown', true);
is('mouse.reportAllTargets', true);
flags = ['onMouseClick', 'onMouseDoubleClick', 'onMouseMove', 'onMouseUp', 'onMouseOver',
         'onMouseOut', 'onMouseHit'];
for (i = 0; i < flags.length; ++i)
    is('mouse.' + flags[i], false);
keepAnyFlag('mouse', flags.concat(['onMouseDown', 'reportAllTargets']));
is('mouse.target = robot, mouse.target === robot', true);
is('mouse.target = body, mouse.target === body', true);
fails('mouse.target = null', 44);
fails('mouse.target = lamp', 44);
fails('mouse.target = 5', 44);
is('mouse.target === body', true);
