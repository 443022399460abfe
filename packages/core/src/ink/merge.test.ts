/*
 * Checks the fingerprints of ink documents and the merging that relies on them, first on
 * hand-written cases, then on random edits by two simulated devices. Documents are plain objects
 * that `send` turns into file text and merges, the stored one as ours and the incoming one as the
 * preferred side. In the random part each new version passes through `reconcileInk` with a rising
 * clock, and the results of two orders of arrival are compared.
 */
import { describe, expect, it } from 'vitest';
import type { InkDoc } from './documents.ts';
import { fingerprint, inkHash } from './hash.ts';
import { inkText, mergeableInk, mergeIncomingInk, mergeInkDoc } from './merge.ts';
import { reconcileInk } from './reconcile.ts';

type Elements = { id: string; [key: string]: unknown }[];
type Doc = Record<string, Elements>;

/**
 * Only the first coordinate varies, so strokes made with the default `x` differ in nothing but
 * their id.
 */
const stroke = (id: string, x = 0) => ({
  id,
  tool: 'pen',
  color: 'c:blue',
  size: 0.002,
  pts: [x, 0.1, 1, 0.5, 0.2, 0.7],
});
/**
 * A null `stored` stands for no file yet. With the `!` a refused merge fails at the first property
 * read, so refusals are tested by direct calls.
 */
const send = (path: string, stored: object | null, incoming: object) =>
  mergeIncomingInk(path, stored && inkText(stored), inkText(incoming))!;

describe('the ink hash', () => {
  it('is the published one', () => {
    // The part after the colon is the text's length in base 36: `{}` has 2 characters, `abc` has
    // 3.
    expect(inkHash({})).toBe('24xpth6jso7:2');
    expect(fingerprint('abc')).toBe('1dtlchkfkb1:3');
  });

  it('sees what is written but not how it is listed', () => {
    const doc = { v: 1, ink: [stroke('a'), stroke('b', 0.3)], bg: undefined };
    expect(inkHash({ ink: [stroke('b', 0.3), stroke('a')], v: 1 })).toBe(inkHash(doc));
    // The same two points in reverse: a list of numbers keeps its order in the hash.
    expect(inkHash({ v: 1, ink: [stroke('a'), { ...stroke('b', 0.3), pts: [0.5, 0.2, 0.7, 0.3, 0.1, 1] }] })).not.toBe(
      inkHash(doc),
    );
    expect(inkHash({ pages: [{ id: 'a' }, { id: 'b' }] })).not.toBe(inkHash({ pages: [{ id: 'b' }, { id: 'a' }] }));
  });
});

describe('merging a document that a device sends', () => {
  const canvas = (...ids: string[]) => ({ ink: ids.map((id) => stroke(id)) });

  // After the name: stored, incoming, merged ids in order, `changed`, `behind`. Shared ids take
  // the incoming order, hence `b`, `a` in the second row, though nothing counts as changed.
  it.each([
    ['nothing stored yet', null, canvas('a'), ['a'], true, false],
    ['the same on both sides', { ...canvas('a', 'b'), texts: [] }, canvas('b', 'a'), ['b', 'a'], false, false],
    ['only here', canvas('a', 'b'), canvas('a'), ['a', 'b'], false, true],
    ['only there', canvas('a'), canvas('a', 'b'), ['a', 'b'], true, false],
    ['deleted there', canvas('a', 'b'), { ...canvas('a'), deleted: { b: 5 } }, ['a'], true, false],
    ['deleted here', { ...canvas('a'), deleted: { b: 5 } }, canvas('a', 'b'), ['a'], false, true],
  ])('%s', (_, stored, incoming, ids, changed, behind) => {
    const merged = send('S/sources/x.inkcanvas', stored, incoming);
    expect(JSON.parse(merged.text).ink.map((element: { id: string }) => element.id)).toEqual(ids);
    expect(merged).toMatchObject({ changed, behind });
    // Without a change the hash is that of the stored document: in the second row the merged text
    // lacks the empty `texts` and would hash differently.
    expect(merged.hash).toBe(inkHash(changed || !stored ? JSON.parse(merged.text) : stored));
  });

  it('takes the later of two items, the incoming one at the same time, and any board', () => {
    const item = (updatedAt: number, x: number) => ({ ink: [], items: [{ id: 'i', updatedAt, x }] });
    const x = (stored: object, incoming: object) => JSON.parse(send('a.inkcanvas', stored, incoming).text).items[0].x;
    // Time 2 beats 1 from either side; at 1 against 1 the preferred version stays, which is the
    // incoming one with x 5.
    expect([x(item(2, 1), item(1, 5)), x(item(1, 1), item(2, 5)), x(item(1, 1), item(1, 5))]).toEqual([1, 5, 5]);
    expect(mergeInkDoc('a.inkcanvas', { ink: [], board: { title: 'b' } }, { ink: [] }, true)).toMatchObject({
      board: { title: 'b' },
    });
  });

  it('merges bands stroke by stroke and keeps deleted strokes out of them', () => {
    const band = (fields: object) => ({ bands: [{ id: 'band', h: 0.2, ...fields }] });
    const mine = band({ ink: [stroke('a'), stroke('gone')], h: 0.1 });
    const theirs = { ...band({ ink: [stroke('b')] }), deleted: { gone: 9 } };
    // Neither band has a time, so `h` is the incoming 0.2. `folds` appears because `mergeList`
    // returns a list even when neither side has one.
    expect(mergeInkDoc('S/sources/.a.pdf.ink', mine, theirs, true)).toEqual({
      ...band({ ink: [stroke('a'), stroke('b')] }),
      folds: [],
      deleted: { gone: 9 },
    });
    // The merge adds empty `folds` and `bands`, which must not count as a difference.
    expect(send('.a.pdf.ink', { ink: [] }, { ink: [] })).toMatchObject({ changed: false, behind: false });
  });

  it('refuses what can’t be merged', () => {
    expect(mergeInkDoc('a.inkcanvas', { ink: [] }, { items: [] }, true)).toBeNull();
    expect(mergeInkDoc('a.inkbook', {}, { pages: [] }, true)).toBeNull();
    expect(mergeInkDoc('.a.pdf.ink', null, {}, true)).toBeNull();
    expect([mergeIncomingInk('a.md', null, '{}'), mergeIncomingInk('.a.pdf.ink', null, '[')]).toEqual([null, null]);
    expect(['a.InkBook', 'S/sources/.a.pdf.ink', '.ink', 'a.inked'].map(mergeableInk)).toEqual([
      true,
      true,
      false,
      false,
    ]);
  });
});

describe('two devices', () => {
  const KINDS: [path: string, empty: Doc, lists: string[]][] = [
    ['a.inkcanvas', { ink: [], texts: [] }, ['ink', 'texts']],
    ['.a.pdf.ink', { ink: [], folds: [], bands: [] }, ['ink', 'folds', 'bands']],
    ['a.inkbook', { pages: [] }, ['pages']],
  ];

  /** The numbers of one run, the same each time. */
  const dice = (seed: number) => {
    let state = seed * 2654435761 + 1;
    return (below: number) => {
      // The mask keeps the state within 31 bits and not negative; the shift below skips the low
      // bits, which repeat soonest in such a generator.
      state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
      return (state >> 8) % below;
    };
  };

  /** One edit somewhere in a list, or in the strokes of one of its elements. */
  function edit(list: Elements, roll: (below: number) => number, id: string, deep: boolean): Elements {
    // `at` may equal the length; there is no element then, and the edit becomes an insertion at
    // the end.
    const at = roll(list.length + 1);
    const element = list[at];
    const action = roll(5);
    if (!element || action < 2) return list.toSpliced(at, 0, deep ? { id, ink: [] } : { id, x: 0 });
    if (action === 2) return list.toSpliced(at, 1);
    const changed =
      Array.isArray(element.ink) && action === 3 ? { ink: edit(element.ink, roll, id, false) } : { x: id };
    // Like `toSpliced`, `with` copies the list, so older versions stay intact for an undo.
    return list.with(at, { ...element, ...changed });
  }

  it('end with the same document whichever comes first, and lose nothing', () => {
    for (let seed = 0; seed < 600; seed++) {
      const roll = dice(seed);
      // The kinds take turns, 200 runs each.
      const [path, empty, lists] = KINDS[seed % KINDS.length]!;
      let clock = 1;
      const work = (start: Doc, device: string, steps: number) => {
        const versions = [start];
        for (let step = 0; step < steps; step++) {
          const now = versions.at(-1)!;
          const list = lists[roll(lists.length)]!;
          // Now and then an undo brings an old version back.
          const next =
            roll(6) === 0
              ? versions[roll(versions.length)]!
              : {
                  ...now,
                  [list]: edit(
                    now[list] ?? [],
                    roll,
                    `${roll(9)}${device}${step}`,
                    list === 'bands' || list === 'pages',
                  ),
                };
          // Grows by 1 to 3, so no two steps share a time; `a` works first, which makes all times
          // of `b` later.
          clock += 1 + roll(3);
          versions.push(reconcileInk(now as unknown as InkDoc, next as unknown as InkDoc, clock) as unknown as Doc);
        }
        return versions.at(-1)!;
      };
      const base = work(empty, 'base', 6);
      const [a, b] = [work(base, 'a', 5), work(base, 'b', 5)];
      const first = JSON.parse(send(path, JSON.parse(send(path, base, a).text), b).text);
      const second = JSON.parse(send(path, JSON.parse(send(path, base, b).text), a).text);
      // The hash ignores the order of strokes and bands but not of pages, so notebooks must also
      // agree on page order.
      expect(inkHash(second), `run ${seed}`).toBe(inkHash(first));
      expect(send(path, first, a), `run ${seed}`).toMatchObject({ changed: false });
      expect(send(path, first, first), `run ${seed}`).toMatchObject({ changed: false, behind: false });
      const ids = (doc: Doc) => lists.flatMap((list) => (doc[list] ?? []).map((element) => element.id));
      const deleted = first.deleted ?? {};
      // An id may be missing only if its deletion time is positive; a negative one means that it
      // came back.
      for (const id of [...ids(a), ...ids(b)])
        expect(ids(first).includes(id) || deleted[id] > 0, `run ${seed}`).toBe(true);
    }
  });
});
