/*
 * Checks the widget expression language from source text to displayed string, including templates,
 * formats, work limits and sampling. The cases share one environment map, but each evaluation gets
 * a new budget, so steps spent by one case never count against another. The language is set to
 * English before each test because error messages and number formats depend on it.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import {
  evalWidgetSource,
  formatWidgetValue,
  interpolateWidgetText,
  parseWidgetSource,
  sampleWidgetExpr,
  sanitizeWidgetPrompt,
  type TextMode,
  WidgetBudget,
  WidgetLimitError,
  type WidgetValue,
  widgetEnvOf,
  widgetVarsOf,
} from './index.ts';

/**
 * The '1' in picks is a string, so `1 in picks` shows a number matching a list entry by its text.
 */
const env = new Map<string, WidgetValue>(Object.entries({ n: 3, picks: ['a', '1'], long: 'x'.repeat(60_000) }));
const value = (source: string) => evalWidgetSource(source, env, new WidgetBudget());

beforeEach(() => setLang('en'));

// Several rows pin grouping: -2^2 is -4, 2^3^2 is 2^9 = 512 and 2^-1 is 0.5, together 508.5. In
// the nested sum the inner k hides the outer one: 1*1 + 2*3 + 3*6 = 25. The `if` row returns 1
// only if the branch not taken stays unevaluated.
it.each<[string, WidgetValue]>([
  ['=10 + (n-1)/4*300', 160],
  ['10 - n + 1', 8],
  ['-2^2 + 2^3^2 + 2^-1', 508.5],
  ['1e2 + .5 + 5. + 2e-1', 105.7],
  ['n == 1 ? 1 : n == 3 ? 2 : 0', 2],
  ['true || false && false', true],
  ["0 || 'b'", 'b'],
  ["!('b' in picks) && 1 in picks && 'ell' in 'hello'", true],
  ["'a' in 3 || 'a' < 'b' || 'a' >= 'b'", false],
  [String.raw`'it\'s ' + (0.1 + 0.2) + "\n"`, "it's 0.3\n"],
  ['-7 % 3 + 10 * mod(-7, 3)', 19],
  ['sum(1, n, k * sum(1, k, k))', 25],
  ['round(1.005, 2) + round(1250, -2) + round(-2.5)', 1298.01],
  ['choose(52, 5) + fact(5) + len(picks)', 2_599_082],
  ['if(n, 1, sum(1, 1e9, k))', 1],
  ['fact(1e15) + choose(1e15, 5e14)', Infinity],
  ["fmt(0.05, 'p1')", '5.0%'],
  ['constructor', NaN],
])('evaluates %s', (source, expected) => expect(value(source)).toEqual(expected));

// A string given to toThrow has to occur somewhere in the message, so a row may hold just the
// telling part.
it.each([
  ['2x', "near char 2: a number can't be followed by a letter or dot"],
  ['1.2.3', 'near char 4'],
  ['a.b', '"." is not supported (no member access or indexing)'],
  ['a = 1', 'assignment is not supported'],
  ['a & b', 'char 3: unexpected "&"'],
  ["'open", 'unterminated string'],
  ['a b', 'char 3: unexpected "b"'],
  ['(a', 'char 3: expected ")"'],
  ['a +', 'incomplete expression'],
  ['toString(1)', 'unknown function toString'],
  ['clamp(1, 2)', 'clamp takes 3 arguments'],
])('refuses %s', (source, message) => expect(() => value(source)).toThrow(message));

// The '1+' run is the odd one out: the parser reads it in a loop without nesting, and its
// left-leaning tree is refused for its height.
it.each(['(', '-', '1+', '2^', '1?1:'])('refuses an endless run of %s without overflowing the stack', (piece) => {
  expect(() => value(`${piece.repeat(30_000)}1`)).toThrow('nested too deeply');
});

it('bounds endless work', () => {
  // An endless bound, a counter so large that adding 1 leaves it unchanged, a long text searched
  // on each turn, and a function with a high cost per call.
  for (const source of [
    'sum(1, 1/0, 1)',
    'sum(1e20, 1e21, k)',
    "sum(1, 1e5, 'y' in long)",
    'sum(1, 1e5, choose(2000, 999))',
  ]) {
    expect(() => interpolateWidgetText(`{${source}}`, env, new WidgetBudget())).toThrow(WidgetLimitError);
  }
  // Each value doubles the one before, so d40 would have 2^41 characters after only 40 cheap
  // additions.
  const derive = Object.fromEntries(Array.from({ length: 40 }, (_, n) => [`d${n + 1}`, `d${n} + d${n}`]));
  expect(() => widgetEnvOf({ derive }, [['d0', 'ab']], new WidgetBudget())).toThrow(WidgetLimitError);
});

it('derives values in dependency order', () => {
  expect(widgetEnvOf({ derive: { a: 'b * 2', b: 'n + 1' } }, env, new WidgetBudget()).get('a')).toBe(8);
});

it.each<[TextMode, string, string]>([
  ['text', "Step {n + 1} {{n}} } {'}'}", 'Step 4 {n} } }'],
  ['text', '{nope(1)} and {n}', '⚠ and 3'],
  ['text', 'open {n', 'open {n'],
  ['text', 'M{n * 1000} {-1/3}', 'M3000 -0.3333'],
  ['md', '$x_{k} = {=n}$ at {n}, $$\n\\frac{a}{b}\n$$', '$x_{k} = 3$ at 3, $$\n\\frac{a}{b}\n$$'],
  ['md', 'from $5 over {n} days to $6', 'from $5 over 3 days to $6'],
  ['math', 'x^{{=n}} \\stackrel{?}{=} {n}', 'x^{3} \\stackrel{?}{=} {n}'],
])('fills in %s mode: %s', (mode, template, filled) => {
  expect(interpolateWidgetText(template, env, new WidgetBudget(), mode)).toBe(filled);
});

// An unknown code such as p3 falls back to the default format, and an unusable currency to that of
// the language.
it.each([
  [-1 / 0, 'n2', '−∞'],
  [NaN, 'n2', '—'],
  [1234.5, 'n0', '1,235'],
  [2026, '', '2026'],
  [1234.5, 'int', '1235'],
  [-2.5, 'int', '-3'],
  [-0.001, 'n2:EUR', '0.00'],
  [12, 'money0:EUR', '€12'],
  [12, 'money2:nonsense', '$12.00'],
  [1234, 'compact', '1.2K'],
  [0.5, 'p3', '0.5'],
  [1e-7, undefined, '1E-7'],
  [1e21, 'raw', '1e+21'],
])('formats %d as %s', (number, format, text) => expect(formatWidgetValue(number, format)).toBe(text));

// The first call leaves an English compact formatter in the cache, which must not serve the
// Chinese call.
it('formats in the interface language', () => {
  formatWidgetValue(1, 'compact');
  setLang('zh');
  expect([formatWidgetValue(12_000, 'compact'), formatWidgetValue(5, 'money0')]).toEqual(['1.2万', '¥5']);
});

it('finds the variables of a node', () => {
  const node = { when: 'a', md: '{b} $x_{no} {=c}$', max: '=sum(1, d, k*pi)', recur: { init: { p: 'f' }, y: 'p' } };
  expect([...widgetVarsOf(node)].sort()).toEqual(['a', 'b', 'c', 'd', 'f', 'p']);
});

it('lets no hidden character into a prompt', () => {
  expect(sanitizeWidgetPrompt(' a\u202e\u0007\u{e0041}\uE000b\nc ')).toBe('ab\nc');
});

// The points include 0, negative numbers, uneven gaps and a falling order, so the sampler cannot
// lean on regular spacing.
it.each(['n - (x - (1 - x / 2)) * -sin(x) ^ 2', 'sqrt(x) + 1 / x + pi', 'e ^ x / max(x)', "x + '1'", 'x > 0'])(
  'samples %s as it evaluates each point',
  (source) => {
    for (const xs of [[1], [-2, 0, 0.5, 3], [4, 2]]) {
      const each = xs.map((x) => Number(evalWidgetSource(source, new Map(env).set('x', x), new WidgetBudget())));
      expect(sampleWidgetExpr(parseWidgetSource(source), env, xs, new WidgetBudget())).toEqual(each);
    }
  },
);
