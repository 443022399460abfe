/*
 * Checks how sets nest, move and convert by feeding small lib documents through the real parser
 * and comparing plain results. The tree cases turn a document into a list of short strings, so
 * nesting and order are visible in one line. The moving cases build a tree first, hand it over
 * with the document, and then look at that same document, which the calls change in place. The
 * last cases cover reading a damaged lib text and the change to the second format.
 */
import { describe, expect, it } from 'vitest';
import { isUnreadableLib, type LibDoc, libToV2, parseLib } from './lib-file.ts';
import { dissolveSetNode, moveSetsTo } from './move-sets.ts';
import { buildSetTree, kidsOf, setTreeRows } from './set-tree.ts';

/**
 * Goes through JSON text so that `parseLib` fills in the fields a case leaves out; `buildSetTree`
 * loops over `groups` and needs it there.
 */
const lib = (fields: object): LibDoc => parseLib(JSON.stringify(fields));
const group = (id: string, items: string[]) => ({ id, name: id, items, created: '' });
/**
 * Each dot is one level of depth, and a slash marks a row that has children. Without `activity`
 * all times are equal, and as the sort is stable, the rows keep the order of the tree.
 */
const rows = (doc: LibDoc, sets: string[], activity: Record<string, string> = {}) =>
  setTreeRows(buildSetTree(doc, sets), (set) => activity[set] ?? '').map(
    (row) => `${'.'.repeat(row.depth)}${row.key}${row.pick ? '' : '/'}`,
  );

describe('the set tree', () => {
  // In the circle, B gets parent A and A gets parent B. `breakCycles` looks at B first, comes back
  // to it through A and frees it; A's way up then ends at B, so B is on top with A below. In the
  // case of the first parent, groups make their claims before sets, so `g:x` gets A and B is left
  // without children.
  it.each([
    ['sets that no list names come last, in the order given', {}, ['A', 'B'], ['A', 'B']],
    ['a circle is opened', { kids: { A: ['B'], B: ['A'] } }, ['A', 'B'], ['B/', '.A']],
    ['a set that holds itself stands once', { order: ['A'], kids: { A: ['A', 'B', 'B'] } }, ['A', 'B'], ['A/', '.B']],
    ['the first parent wins', { groups: [group('x', ['A'])], kids: { B: ['A'] } }, ['A', 'B'], ['g:x/', '.A', 'B']],
    [
      'the sets of a missing one take its place',
      { order: ['B', 'gone', 'C'], kids: { gone: ['A'] } },
      ['A', 'B', 'C'],
      ['B', 'A', 'C'],
    ],
    ['empty groups are not listed', { groups: [group('x', ['gone'])] }, ['A'], ['A']],
    ['any folder name is a key', { kids: { constructor: ['A'] } }, ['A', 'constructor'], ['constructor/', '.A']],
  ])('%s', (_, doc, sets, expected) => {
    expect(rows(lib(doc), sets)).toEqual(expected);
  });

  it('takes __proto__ for a set like any other', () => {
    // Written as raw text because `__proto__` in an object literal would set the prototype and
    // never reach the JSON, while `JSON.parse` makes it an ordinary key.
    expect(kidsOf('{"kids":{"__proto__":["A"]}}', '__proto__', ['A', '__proto__'])).toEqual(['A']);
  });

  it('lists the latest activity first, counting that of the sets below', () => {
    const doc = lib({ kids: { A: ['A1', 'A2'] } });
    const activity = { A: '2026-01', A1: '2026-02', A2: '2026-05', B: '2026-03' };
    // A counts with 2026-05, the time of its child A2, and so comes before B with 2026-03,
    // although its own time is 2026-01. The same order holds among its children.
    expect(rows(doc, ['B', 'A', 'A1', 'A2'], activity)).toEqual(['A/', '.A2', '.A1', 'B']);
  });

  it('ends on missing sets that hold each other over and over', () => {
    // Each missing set names the next one twice and also the first. If `expandMissing` did not
    // remember which it has opened, the walk would branch at each level, and the depth limit of 64
    // alone would not end it in any useful time.
    const kids = Object.fromEntries(Array.from({ length: 70 }, (_, i) => [`x${i}`, [`x${i + 1}`, `x${i + 1}`, 'x0']]));
    // `x9` is overwritten to hold just A, so the walk reaches A at depth 10, well within the
    // limit.
    expect(rows(lib({ order: ['x0'], kids: { ...kids, x9: ['A'] } }), ['A'])).toEqual(['A']);
  });
});

describe('moving sets', () => {
  it('keeps the places of the others when the order was never written', () => {
    const doc = lib({ kids: { A: ['B'] } });
    // A target of null is the top level. The lib has no order yet, so the places of A and C have
    // to be written down along with B, or they would be left to the order of the folders.
    expect(moveSetsTo(doc, buildSetTree(doc, ['A', 'B', 'C']), ['B'], null)).toBe(true);
    expect(doc).toMatchObject({ order: ['A', 'C', 'B'], kids: { A: [] } });
  });

  it('refuses a place below the moved set, a target that takes none and a move that changes nothing', () => {
    const doc = lib({ order: ['A', 'C'], kids: { A: ['B'] } });
    const tree = buildSetTree(doc, ['A', 'B', 'C']);
    // B lies below A, so this move would close a circle.
    expect(moveSetsTo(doc, tree, ['A'], 'B')).toBe(false);
    expect(moveSetsTo(doc, tree, ['C'], 'B', () => false)).toBe(false);
    // B is in A already, so there is nothing to change.
    expect(moveSetsTo(doc, tree, ['B'], 'A')).toBe(false);
    expect(moveSetsTo(doc, tree, ['C'], 'gone')).toBe(false);
    // Keys that can't move don't stop the others: A is above B and `gone` is no set, so C alone
    // goes into B, and the result is still true.
    expect(moveSetsTo(doc, tree, ['C', 'A', 'gone'], 'B')).toBe(true);
    expect(doc).toMatchObject({ order: ['A'], kids: { A: ['B'], B: ['C'] } });
  });

  it('puts the members of a dissolved group in its place', () => {
    const doc = lib({ order: ['C', 'D', 'g:x', 'E'], groups: [group('x', ['A', 'gone', 'B'])] });
    expect(dissolveSetNode(doc, buildSetTree(doc, ['A', 'B', 'C', 'D', 'E']), 'g:x')).toBe(true);
    // The members take the group's own position between D and E. `gone` is kept although no such
    // set exists, so its place is not lost.
    expect(doc).toMatchObject({ order: ['C', 'D', 'A', 'gone', 'B', 'E'], groups: [] });
    expect(dissolveSetNode(doc, buildSetTree(doc, ['A']), 'A')).toBe(false);
  });
});

describe('the lib file', () => {
  it('tells an unreadable text from an empty one', () => {
    const empty = { order: [], kids: {}, groups: [] };
    // All four give the same empty document, so its content alone can't tell a caller whether the
    // text was damaged.
    for (const text of ['', null, '{"order', '[]']) expect(parseLib(text)).toEqual(empty);
    // Blank or absent text counts as empty. `[]` is valid JSON but no record, so it is unreadable
    // just as the cut-off text is.
    expect(['', ' \n', null, '{}', '{"order', '[]'].map(isUnreadableLib)).toEqual([
      false,
      false,
      false,
      false,
      true,
      true,
    ]);
  });

  it('turns groups into sets that hold their members', () => {
    const doc = lib({
      order: ['g:x', 'A', 'g:y'],
      kids: { X: ['B'] },
      groups: [group('x', ['B', 'C', 'g:y']), group('y', ['D'])],
      later: 1,
    });
    // The second argument names the set that each group becomes. X already holds B, so the group
    // adds just C. `g:y` has no entry there, so its key is dropped from the order and from X. The
    // unknown key `later` is kept under `extra`.
    expect(libToV2(doc, { x: 'X' })).toEqual({
      v: 2,
      order: ['X', 'A'],
      kids: { X: ['B', 'C'] },
      groups: [],
      extra: { later: 1 },
    });
  });
});
