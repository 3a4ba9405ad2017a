// Colours, vectors, matrices and rotations that scripts make themselves.

// --- Color

is('"" + new Color', 'Color: (0, 0, 0)');
is('"" + new Color(0.2, 0.4, 0.6)', 'Color: (0.2, 0.4, 0.6)');
isColor('new Color("0.5", true, 2)', 0.5, 1, 2);
is('c = new Color(0.25, 0.5, 0.75), c.toString()', 'Color: (0.25, 0.5, 0.75)');
is('c.r', 0.25);
is('c.g', 0.5);
is('c.b', 0.75);
keepAnyNumber('c', ['r', 'g', 'b']);
is('c.set(0.25, "0.5", 1)', undefined);
isColor('c', 0.25, 0.5, 1);
is('c.set3(1, 0, 0.5)', undefined);
isColor('c', 1, 0, 0.5);
is('d = new Color(c), d !== c', true);
isColor('d', 1, 0, 0.5);
is('c.set(new Color(0.1, 0.2, 0.3))', undefined);
isColor('c', 0.1, 0.2, 0.3);
isColor('d', 1, 0, 0.5);
is('c.set(), c.set3()', undefined);
fails('c.set(1, 2)', 20);
fails('c.set(1, 2, 3, 4)', 20);
fails('c.set3(1, 2)', 20);
fails('c.set(5)', 19);
fails('c.set(new Vector3(1, 1, 1))', 19);
fails('c.set({r: 1, g: 1, b: 1})', 19);
isColor('c', 0.1, 0.2, 0.3);
fails('new Color(1, 2)', 20);
fails('new Color(1, 2, 3, 4)', 20);
fails('new Color(new Vector3)', 19);
fails('new Color(0.5)', 19);
isColor('Color()', 0, 0, 0);

// --- Vector3

is('"" + new Vector3', 'Vector3: (0, 0, 0)');
is('v = new Vector3(1, 2, 2), v.toString()', 'Vector3: (1, 2, 2)');
is('v.length', 3);
is('v.x', 1);
is('v.y', 2);
is('v.z', 2);
areReadOnly('v', ['length']);
keepAnyNumber('v', ['x', 'y', 'z']);
isAt('new Vector3("1", "2", "3")', 1, 2, 3);
isAt('new Vector3(new Vector3(4, 5, 6))', 4, 5, 6);
fails('new Vector3(1, 2)', 20);
fails('new Vector3(1, 2, 3, 4)', 20);
fails('new Vector3(1)', 19);
fails('new Vector3(new Color)', 19);

// Called as a function the class is stricter with numbers, and looser with how many there are.
isAt('Vector3(1, 2, 3)', 1, 2, 3);
isAt('Vector3(new Vector3(4, 5, 6))', 4, 5, 6);
isAt('Vector3()', 0, 0, 0);
isAt('Vector3(1, 2)', 0, 0, 0);
isAt('Vector3(1, 2, 3, 4)', 0, 0, 0);
fails('Vector3("1", "2", "3")', 19);
fails('Vector3(5)', 19);

is('v.set(1, "2", 3)', undefined);
isAt('v', 1, 2, 3);
is('v.set3(3, 2, 1)', undefined);
isAt('v', 3, 2, 1);
is('v.set(new Vector3(1, 2, 3)), v.set()', undefined);
isAt('v', 1, 2, 3);
fails('v.set(1, 2)', 20);
fails('v.set3(1, 2, 3, 4)', 20);
fails('v.set(c)', 19);

w = new Vector3(10, 20, 30);
isAt('v.add(w)', 11, 22, 33);
isAt('v.add(w, "more")', 11, 22, 33);
isAt('v.subtract(w)', -9, -18, -27);
isAt('v.addScaled(w, 0.5)', 6, 12, 18);
isAt('v.blend(w, 0.5)', 5.5, 11, 16.5);
isAt('new Vector3().blend(w, 0.5)', 5, 10, 15);
isAt('v.scale(3)', 3, 6, 9);
isAt('new Vector3(1, 2, 3).cross(new Vector3(4, 5, 7))', -1, 5, -3);
is('new Vector3(1, 0, 0).dot(new Vector3(0, 1, 0))', 0);
is('v.dot(w)', 140);
isAt('v', 1, 2, 3);

is('v.addInPlace(w)', undefined);
isAt('v', 11, 22, 33);
is('v.subtractInPlace(w)', undefined);
isAt('v', 1, 2, 3);
is('v.addScaledInPlace(w, 0.5)', undefined);
isAt('v', 6, 12, 18);
is('v.set(1, 2, 3), v.blendInPlace(w, 0.5)', undefined);
isAt('v', 5.5, 11, 16.5);
is('v.set(1, 2, 3), v.scaleInPlace(2)', undefined);
isAt('v', 2, 4, 6);
is('v.set(0, 3, 4), v.normalize()', undefined);
isAt('v', 0, 0.6, 0.8);
is('v.set(0, 0, 0), v.normalize()', undefined);
isAt('v', 0, 0, 0);

v.set(1, 2, 3);
wrong = ['add()', 'add(c)', 'add({x: 1, y: 1, z: 1})', 'addInPlace(5)', 'subtract()',
         'subtractInPlace(c)', 'addScaled(w)', 'addScaled(w, "1")', 'addScaled(1, w)',
         'addScaledInPlace(w, null)', 'blend(w, "0.5")', 'blend(w)', 'blendInPlace(w, "0.5")',
         'scale()', 'scale("2")', 'scaleInPlace("2")', 'cross(2)', 'cross()', 'dot(2)', 'dot()'];
for (i = 0; i < wrong.length; ++i)
    fails('v.' + wrong[i], 19);
isAt('v', 1, 2, 3);

// --- Matrix4x4

function matrixText(rows) {
    return '\nMatrix4x4: \n(' + rows.join('), \n(') + ')';
}
IDENTITY = matrixText(['1, 0, 0, 0', '0, 1, 0, 0', '0, 0, 1, 0', '0, 0, 0, 1']);
X = new Vector3(1, 0, 0);
Y = new Vector3(0, 1, 0);
Z = new Vector3(0, 0, 1);

is('"" + new Matrix4x4', IDENTITY);
is('"" + Matrix4x4()', IDENTITY);
is('m = new Matrix4x4, m.determinant', 1);
is('"" + m.inverse', IDENTITY);
isAt('m.translation', 0, 0, 0);
is('"" + m.transpose', IDENTITY);
is('m.testPattern()', undefined);
is('m.toString()', matrixText(['1, 2, 6, 0', '2, 3, 4, 0', '3, 7, 9, 0', '2, 4, 3, 1']));
is('m.determinant', 17);
isAt('m.translation', 2, 4, 3);
is('"" + m.transpose', matrixText(['1, 2, 3, 2', '2, 3, 7, 4', '6, 4, 9, 3', '0, 0, 0, 1']));
is('m.multiply(m.inverse).isEqual(new Matrix4x4)', true);
isAt('m.transformPosition(X)', 3, 6, 9);
isAt('m.transformDirection(X)', 1, 2, 6);
is('n = new Matrix4x4(m), n !== m && n.isEqual(m)', true);
is('n.transposeInPlace()', undefined);
is('n.isEqual(m.transpose)', true);
is('n.isEqual(m)', false);
is('n.set(m), n.isEqual(m)', true);
is('n.invertInPlace()', undefined);
is('n.isEqual(m.inverse)', true);
is('n.set(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1)', undefined);
isAt('n.translation', 5, 6, 7);
is('n.setIdentity()', undefined);
is('"" + n', IDENTITY);
is('m.setIdentity(5), m.isEqual(n)', true);
is('m.translate(new Vector3(0.0000005, 0, 0)).isEqual(n)', true);
is('m.translate(new Vector3(0.00001, 0, 0)).isEqual(n)', false);
is('n.set(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0), n.invertInPlace(), "" + n', IDENTITY);
areReadOnly('m', ['determinant']);

isAt('m.translate(new Vector3(1, 2, 3)).translation', 1, 2, 3);
isAt('m.translate(new Vector3(1, 2, 3)).transformPosition(new Vector3)', 1, 2, 3);
isAt('m.translate(new Vector3(1, 2, 3)).transformDirection(X)', 1, 0, 0);
isAt('m.rotateAboutX(Math.PI / 2).transformPosition(Y)', 0, 0, 1);
isAt('m.rotateAboutY(Math.PI / 2).transformPosition(Z)', 1, 0, 0);
isAt('m.rotateAboutZ(Math.PI / 2).transformPosition(X)', 0, 1, 0);
isAt('m.rotateAboutZ("" + Math.PI / 2).transformPosition(X)', 0, 1, 0);
isAt('m.rotateAboutVector(Math.PI / 2, Z).transformPosition(X)', 0, 1, 0);
isAt('m.rotateAboutLine(Math.PI, X, Z).transformPosition(new Vector3)', 2, 0, 0);
isAt('m.scale(2, 3, 4).transformPosition(new Vector3(1, 1, 1))', 2, 3, 4);
isAt('m.translate(X).scale(2, 3, 4).translation', 2, 0, 0); // the later one comes last
isAt('m.translate(X).multiply(m.rotateAboutZ(Math.PI / 2)).translation', 0, 1, 0);
is('"" + m', IDENTITY);

is('m.translateInPlace(X)', undefined);
is('m.rotateAboutZInPlace(Math.PI / 2)', undefined);
isAt('m.translation', 0, 1, 0);
is('m.rotateAboutXInPlace(Math.PI / 2)', undefined);
isAt('m.translation', 0, 0, 1);
is('m.rotateAboutYInPlace(Math.PI / 2)', undefined);
isAt('m.translation', 1, 0, 0);
is('m.scaleInPlace(2, "3", 4)', undefined);
isAt('m.translation', 2, 0, 0);
is('m.rotateAboutVectorInPlace(Math.PI / 2, Z)', undefined);
isAt('m.translation', 0, 2, 0);
is('m.rotateAboutLineInPlace(Math.PI, X, Z)', undefined);
isAt('m.translation', 2, -2, 0);
is('m.multiplyInPlace(new Matrix4x4().translate(Z))', undefined);
isAt('m.translation', 2, -2, 1);

is('m.setIdentity(), m.rotateAboutXInPlace(0.1), m.rotateAboutYInPlace(0.2),' +
   'm.rotateAboutZInPlace(0.3)', undefined);
isAt('m.getEulerAngles()', 0.1, 0.2, 0.3);
isAt('m.getEulerAngles("XYZ")', 0.1, 0.2, 0.3);
isAt('m.getEulerAngles("xyz")', 0.1, 0.2, 0.3);
orders = ['XYX', 'XZY', 'XZX', 'YZX', 'YZY', 'YXZ', 'YXY', 'ZXY', 'ZXZ', 'ZYX', 'ZYZ'];
for (i = 0; i < orders.length; ++i) { // turning by the angles in their order gives the matrix
    angles = m.getEulerAngles(orders[i]);
    n = new Matrix4x4;
    n['rotateAbout' + orders[i].charAt(0) + 'InPlace'](angles.x);
    n['rotateAbout' + orders[i].charAt(1) + 'InPlace'](angles.y);
    n['rotateAbout' + orders[i].charAt(2) + 'InPlace'](angles.z);
    is('Math.round(n.transformPosition(X).subtract(m.transformPosition(X)).length * 10000)', 0);
    is('Math.round(n.transformPosition(Y).subtract(m.transformPosition(Y)).length * 10000)', 0);
}
is('m.getEulerAngles("XYW")', undefined);

// A camera at (1, 0, 0) that looks along y has its place in the last row.
is('m.setView(X, new Vector3(1, 5, 0), new Vector3(1, 0, 1))', undefined);
isAt('m.translation', 1, 0, 0);
isAt('m.transformDirection(Z)', 0, 1, 0);
isAt('m.transformDirection(Y)', 0, 0, 1);

m.setIdentity();
q = new Quaternion;
function matrixFails(number, calls) {
    for (var i = 0; i < calls.length; ++i)
        fails('m.' + calls[i], number);
    is('"" + m', IDENTITY);
}
matrixFails(20, [
    'getEulerAngles("XYZ", 1)', 'getEulerAngles(5)', 'transformPosition()',
    'transformDirection(X, X)', 'isEqual()', 'isEqual(X)', 'multiply(X)', 'multiply()',
    'multiplyInPlace(5)',
    'rotateWithQuaternion()', 'rotateWithQuaternionInPlace(q, q)', 'rotateAboutX()',
    'rotateAboutXInPlace(1, 2)', 'rotateAboutY()', 'rotateAboutYInPlace()', 'rotateAboutZ(1, 2)',
    'rotateAboutZInPlace()', 'rotateAboutVector(1)', 'rotateAboutVectorInPlace(1, X, X)',
    'rotateAboutLine(1, X)', 'rotateAboutLineInPlace(1)', 'scale(2, "3", 4)', 'scale(2, 3)',
    'scaleInPlace(2, 3)', 'set()', 'set(X)', 'set(1, 2, 3)', 'setView(X, Y)', 'translate()',
    'translate(5)', 'translateInPlace()', 'transposeInPlace(1)'
]);
matrixFails(19, [
    'transformPosition(5)', 'transformDirection(c)', 'rotateWithQuaternion(m)',
    'rotateWithQuaternionInPlace(5)', 'rotateAboutVector("1", X)', 'rotateAboutVector(1, 5)',
    'rotateAboutVectorInPlace(1, c)', 'rotateAboutLine("1", X, X)', 'rotateAboutLine(1, 5, X)',
    'rotateAboutLineInPlace(1, X, 5)', 'set(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, "1")',
    'setView(X, 5, Z)', 'setView(X, Y, c)', 'translate(c)', 'translateInPlace(5)'
]);
fails('new Matrix4x4(X)', 19);
fails('new Matrix4x4(5)', 19);
fails('new Matrix4x4(m, m)', 20);

// --- Quaternion

is('q.normalize()', undefined); // all zeros: turns nothing
is('"" + m.rotateWithQuaternion(q)', IDENTITY);
none = new Quaternion(m);
quarter = new Quaternion(m.rotateAboutZ(Math.PI / 2));
isAt('m.rotateWithQuaternion(quarter).transformPosition(X)', 0, 1, 0);
HALF = Math.sqrt(0.5);
isAt('m.rotateWithQuaternion(none.interpolate(quarter, 0.5)).transformPosition(X)', HALF, HALF, 0);
isAt('m.rotateWithQuaternion(none.interpolate(quarter, 0)).transformPosition(X)', 1, 0, 0);
is('none.interpolateInPlace(quarter, 0.5)', undefined);
is('m.rotateWithQuaternionInPlace(none)', undefined);
isAt('m.transformPosition(X)', HALF, HALF, 0);
isAt('new Matrix4x4().rotateWithQuaternion(new Quaternion(quarter)).transformPosition(X)', 0, 1, 0);
is('"" + new Matrix4x4().rotateWithQuaternion(Quaternion())', IDENTITY);
fails('none.interpolate(quarter)', 20);
fails('none.interpolate(m, 0.5)', 20);
fails('none.interpolate(quarter, "0.5")', 19);
fails('none.interpolateInPlace(5, 0.5)', 20);
fails('none.interpolateInPlace(quarter, null)', 19);
fails('new Quaternion(X)', 19);
fails('new Quaternion(5)', 19);
fails('new Quaternion(none, none)', 20);
