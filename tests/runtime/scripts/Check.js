// What the other scripts check with. An expression comes as text, so that a difference can name it.
var differences = [];

function show(value) {
    return typeof value == 'string' ? '"' + value + '"' : '' + value;
}

// The engine keeps most numbers in single precision.
function isSame(value, wanted) {
    if (typeof value != 'number' || typeof wanted != 'number')
        return value === wanted;
    if (wanted != wanted)
        return value != value;
    return Math.abs(value - wanted) <= 0.00001 * Math.max(1, Math.abs(wanted));
}

function is(expression, wanted) {
    try {
        var value = eval(expression);
        if (!isSame(value, wanted))
            differences.push(expression + ' is ' + show(value) + ' and not ' + show(wanted));
    } catch (error) {
        differences.push(expression + ' fails with ' + error.number + ' and is not ' +
                         show(wanted));
    }
}

function fails(expression, number) {
    try {
        var value = eval(expression);
        differences.push(expression + ' is ' + show(value) + ' and does not fail with ' + number);
    } catch (error) {
        if (error.number != number)
            differences.push(expression + ' fails with ' + error.number + ' and not with ' +
                             number);
    }
}

// A vector or point.
function isAt(expression, x, y, z) {
    is('place = ' + expression + ', typeof place', 'object');
    if (!isSame(place.x, x) || !isSame(place.y, y) || !isSame(place.z, z))
        differences.push(expression + ' is ' + place + ' and not ' + [x, y, z]);
}

function isColor(expression, r, g, b) {
    is('color = ' + expression + ', typeof color', 'object');
    if (!isSame(color.r, r) || !isSame(color.g, g) || !isSame(color.b, b))
        differences.push(expression + ' is ' + color + ' and not ' + [r, g, b]);
}

// Properties that scripts can only read. Those that are objects are the same one every time.
function areReadOnly(object, names) {
    for (var i = 0; i < names.length; ++i) {
        var property = object + '.' + names[i];
        is('before = ' + property + ', typeof before != "undefined"', true);
        try {
            eval(property + ' = "another"');
        } catch (error) {
        }
        is(property + ' === before', true);
    }
}

function areConstants(object, values) {
    for (var name in values)
        is(object + '.' + name, values[name]);
    var names = [];
    for (name in values)
        names.push(name);
    areReadOnly(object, names);
}

// Properties that keep what is written, and convert another kind of value: as a number, a text of
// digits; as a flag, a number.
function keepAnyNumber(object, names) {
    for (var i = 0; i < names.length; ++i) {
        var property = object + '.' + names[i];
        is(property + ' = 0.25, ' + property, 0.25);
        is(property + ' = "0.5", ' + property, 0.5);
    }
}

function keepAnyFlag(object, names) {
    for (var i = 0; i < names.length; ++i) {
        var property = object + '.' + names[i];
        is(property + ' = true, ' + property, true);
        is(property + ' = 0, ' + property, false);
        is(property + ' = "false", ' + property, true); // as every text that isn't empty
        is(property + ' = false, ' + property, false);
    }
}

// These take their own kind of value only, and ignore others without an error.
function keepNumbersOnly(object, names) {
    for (var i = 0; i < names.length; ++i) {
        var property = object + '.' + names[i];
        is(property + ' = 0.25, ' + property, 0.25);
        is(property + ' = "0.5", ' + property + ' = true, ' + property + ' = null, ' + property,
           0.25);
    }
}

function keepFlagsOnly(object, names) {
    for (var i = 0; i < names.length; ++i) {
        var property = object + '.' + names[i];
        is(property + ' = true, ' + property, true);
        is(property + ' = 0, ' + property + ' = "", ' + property, true);
        is(property + ' = false, ' + property + ' = 1, ' + property, false);
    }
}

// Properties and methods of an object whose node, material or clip has ended.
function haveEnded(object, names) {
    for (var i = 0; i < names.length; ++i)
        fails(object + '.' + names[i], 45);
}
