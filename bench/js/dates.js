var MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
function two(n) { return n < 10 ? '0' + n : n; }
function format(d) { return two(d.getDate()) + ' ' + MONTHS[d.getMonth()] + ' ' + d.getFullYear() + ', ' + two(d.getHours()) + ':' + two(d.getMinutes()); }
function run() {
  var d = new Date(2007, 0, 1, 1, 11), s = 0;
  for (var i = 0; i < 100000; i++) { s += format(d).length + (i / 7).toFixed(2).length; d.setTime(d.getTime() + 84266956); }
  return s;
}
var result = run();
