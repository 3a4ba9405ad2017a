// Small matrices with fixed indexes, a table that is filled in no order, and bits in an array.
function mul(a, b) { return [[a[0][0] * b[0][0] + a[0][1] * b[1][0], a[0][0] * b[0][1] + a[0][1] * b[1][1]], [a[1][0] * b[0][0] + a[1][1] * b[1][0], a[1][0] * b[0][1] + a[1][1] * b[1][1]]]; }
function run() {
  var table = [], bits = [], m = [[1, 0], [0, 1]], s = 0, i;
  for (i = 0; i < 256; i++) table[i * 37 + 100 & 255] = i;
  for (i = 0; i < 1000; i++) bits[i] = 0;
  for (i = 0; i < 600000; i++) { s = table[s + i & 255]; bits[i >> 5 & 511] ^= 1 << (s & 31); }
  for (i = 0; i < 100000; i++) m = mul(m, [[0.6, -0.8], [0.8, 0.6]]);
  return s + bits[7] + m[0][0];
}
var result = run();
