/*
 * Runs whole specifications and argument objects through the two public checks and compares the
 * complete list of errors, so wording, paths, order and the absence of follow-on errors are all
 * fixed by these cases. The table judges single layouts inside a valid shell with a shared state;
 * the two tests after it cover the shell and the arguments around it. The language is global, so
 * it is set before each test.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { checkShowWidgetArgs, checkWidgetSpec } from './spec.ts';

/**
 * An accepted result becomes an empty list, so valid and invalid cases can be compared in the same
 * way.
 */
const errorsOf = (result: { ok: true } | { ok: false; errors: string[] }) => (result.ok ? [] : result.errors);
/**
 * One variable of each type: number, string, boolean and list. `x`, `m` and `k` are left out on
 * purpose of the cases that expect them to be unknown.
 */
const state = { n: 1, s: 'a', on: true, picks: [] };
/**
 * Cuts the common prefix from each error, so expected paths are relative to the layout. An error
 * about the layout node itself then starts with the colon, as in ': use either rows or rowsFrom'.
 */
const ofLayout = (layout: unknown) =>
  errorsOf(checkWidgetSpec({ v: 1, state, layout })).map((error) => error.replace('spec.layout', ''));
/**
 * The smallest text node that passes, used where a case needs valid content that adds no errors.
 */
const text = { type: 'text', md: 'a' };
const stack = (...children: unknown[]) => ({ type: 'stack', children });
/**
 * `series` replaces or extends the fields of the single series, while `more` adds fields to the
 * chart itself.
 */
const chart = (series: object, more = {}) => ({ type: 'chart', series: [{ name: 'a', ...series }], ...more });
const canvas = (...items: unknown[]) => ({ type: 'canvas', items });
/**
 * `levels` counts the wrappers, not the nodes: `nest(8, stack, text)` puts the text inside eight
 * stacks, which makes it the ninth level. With 0 it returns `inner` unchanged.
 */
const nest = (levels: number, wrap: (inner: object) => object, inner: object): object =>
  levels ? wrap(nest(levels - 1, wrap, inner)) : inner;

// Undoes the switch to Chinese made by the last test, whatever the order of the tests.
beforeEach(() => setLang('en'));

// biome-ignore format: a case a line
it.each<[string, object, string[]]>([
  ['a slider', { type: 'slider', colour: 1, bind: 's', min: '0', label: '{m}' }, [
    '.colour: slider has no such field', '.bind: state.s has the wrong type (needs number)', '.label: unknown variable m',
    '.min: expected a number or "=expression"', '.max: missing field']],
  ['a multiple choice', { type: 'choice', bind: 's', multi: true, options: [{ label: 'a' }] }, [
    '.bind: multi-select state must be a string array (e.g. [])', '.options[0].value: expected a string or number']],
  ['names of every object', { type: 'stepper', scenes: {}, steps: [{ caption: '{toString}', scene: { ref: 'constructor' }, set: { picks: [] } }] }, [
    '.steps[0].caption: unknown variable toString', '.steps[0].scene.ref: no scene named "constructor"',
    '.steps[0].set.picks: expected an expression, number or boolean']],
  ['a bind declared further on', stack({ type: 'button', label: '{tab}', action: { set: { tab: 1, picks: [] } } }, { type: 'tabs', bind: 'tab', items: [{ label: 1, children: [] }] }), []],
  ['an empty action', { type: 'button', label: 'a', action: { send: 'a' } }, [
    '.action.send: action only supports prompt / set / step', '.action: action needs one of prompt / set / step']],
  ['k outside a sum', { type: 'stat', label: 'a', value: 'sum(1, 2, k)', delta: 'sum(1, k, 1)' }, ['.delta: unknown variable k']],
  ['a category axis', chart({ expr: 'x' }, { x: { type: 'category' }, marks: [{ x: 'Jan' }], views: [{ label: 'v', series: ['b'] }] }), [
    '.series[0].expr: a category axis (x.type = category) only takes data', '.series[0].domain: expr needs domain: { from, to, step }',
    '.views[0].series[0]: no series named "b"']],
  ['two sources', chart({ expr: 'x', data: [] }), ['.series[0]: use exactly one of data, expr + domain, recur']],
  ['a long domain', chart({ expr: 'x', domain: { from: 0, to: 2000, step: 1 } }), ['.series[0].domain: too many points (max 2000)']],
  ['data', chart({ data: [1, ['a', null], [1]] }), ['.series[0].data[2]: a point is y, [x, y] or ["category", y]']],
  ['a recurrence', chart({ recur: { n: 2000, init: { x: 'k', n: 1 }, next: { q: 1, x: 'x + k' } } }), [
    '.series[0].recur.n: expected an integer 1–1999', '.series[0].recur.init.n: same name as a state / derive variable',
    '.series[0].recur.next.q: not a name in init', ".series[0].recur.y: missing y (the y of each step's point)"]],
  ['a table without rows', { type: 'table', columns: [] }, ['.columns: at least 1 required', ': use either rows or rowsFrom']],
  ['generated rows', { type: 'table', columns: [{ key: 'a', label: 'a' }], rowsFrom: { range: [0, 500], cells: { a: 'i + x' } } }, [
    '.rowsFrom.range: too many rows (max 500)', '.rowsFrom.cells.a: unknown variable x']],
  ['shapes', canvas({ shape: 'path', d: 'M{n} 0 url(x)' }, { shape: 'arrow', from: [0, '=n'] }), [
    '.items[0].d: d may only contain M L H V C Q S T A Z commands and numbers', '.items[1].to: missing field']],
  ['a diagram', { type: 'diagram', nodes: [{ id: 'a', label: 'a', group: 'g' }, { id: 'a', label: 'a' }], edges: [{ from: 'a', to: 'b' }] }, [
    '.nodes[0].group: no group "g"', '.nodes[1].id: duplicate id "a"', '.edges[0].to: no node with id "b"']],
  ['too many nodes', stack(...Array(199).fill(text), {}, {}), ['.children[199]: too many nodes (max 200)']],
  ['too many shapes', stack(canvas(...Array(300).fill({ shape: 'rect' })), canvas({}, {})), ['.children[1].items[0]: too many shapes (max 300)']],
  ['nine levels', nest(8, stack, text), [`${'.children[0]'.repeat(8)}: nested too deeply (max 8 levels)`]],
  ['seven groups', canvas(nest(7, (inner) => ({ shape: 'group', items: [inner] }), {})), [`${'.items[0]'.repeat(7)}: groups nested too deeply`]],
])('judges %s', (_, layout, errors) => expect(ofLayout(layout)).toEqual(errors));

it('judges the shell', () => {
  // Each name is known to the other's expression, so neither gives an unknown variable and the
  // cycle is the only error.
  const derive = { a: 'b', b: 'a' };
  expect(errorsOf(checkWidgetSpec({ v: 1, derive, layout: text }))).toEqual([
    'spec.derive: derived values form a cycle',
  ]);
  // The cycle is still there but is not reported, since it is looked for only while there are no
  // other errors. `x` has a forbidden name yet counts as declared, so `t: 'x'` adds no unknown
  // variable. The stepper's `bind` declares `t` before the derived values are checked, which
  // causes the clash of names.
  expect(
    errorsOf(
      checkWidgetSpec({
        v: 2,
        state: { x: 1, z: null },
        derive: { ...derive, t: 'x' },
        layout: { type: 'stepper', bind: 't' },
      }),
    ),
  ).toEqual([
    'spec.v: must be 1',
    'spec.state.x: invalid name (letters, digits, underscore; not x / i / k / pi / e)',
    'spec.state.z: initial value must be a number, string, boolean or string array',
    'spec.derive.t: same name as a state variable',
    'spec.layout.steps: missing field',
  ]);
  // The JSON text around the `id` takes 49 characters, so subtracting them gives a specification
  // of exactly `length` characters. Changing the shared `text` node changes that number.
  const sized = (length: number) => ({ v: 1, layout: { ...text, id: 'x'.repeat(length - 49) } });
  // Guards the 49 above: if it no longer fits, this fails instead of the limit being tested at the
  // wrong size.
  expect(JSON.stringify(sized(65_536))).toHaveLength(65_536);
  // The limit itself is still accepted; one character more is refused with a single error, before
  // the layout is looked at.
  expect([65_536, 65_537].map((length) => errorsOf(checkWidgetSpec(sized(length))))).toEqual([
    [],
    ['spec: too large (max 64 KB)'],
  ]);
});

it('judges the arguments together with the specification', () => {
  // The blank `html` counts as absent, so the choice between the two is valid and the
  // specification is checked. It is a string and not an object, which gives the last error. The
  // loading line has 25 characters, one over the limit.
  expect(errorsOf(checkShowWidgetArgs({ fallback: 'a', loading: ['x'.repeat(25)], spec: '{}', html: ' ' }))).toEqual([
    'title: missing title',
    'loading: expected 1–3 lines of ≤ 24 chars',
    'spec: expected an object { v: 1, state?, derive?, layout }',
  ]);
  // With its spaces the title has 62 characters; it passes because the limit of 60 applies after
  // trimming.
  const head = { title: ` ${'t'.repeat(60)} `, fallback: 'a' };
  // A `spec` of null counts as absent, so `html` is the only one given.
  expect(checkShowWidgetArgs({ ...head, spec: null, html: 'a' })).toMatchObject({ ok: true, title: 't'.repeat(60) });
  // Switched after the modules were loaded, so the Chinese text shows that messages are worded at
  // the time of the check.
  setLang('zh');
  // The empty `spec` would give errors of its own, but with both given neither is examined.
  expect(errorsOf(checkShowWidgetArgs({ ...head, spec: {}, html: 'a' }))).toEqual(['spec 和 html 必须且只能给一个']);
});
