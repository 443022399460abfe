/*
 * Checks how two versions of a mind map are merged, how edits through an `EditOverlay` change maps
 * and their cards, and how number runs are joined. Trees are written as short texts: `map` parses
 * one, the code under test works on it, and `show` writes the result back for comparison. Since
 * such a text holds only shape and order, fields such as places, folding or widths are checked on
 * the objects themselves. Tests of edits start from `library`, which makes a card for each node of
 * its maps, so that an edit finds the cards it refers to.
 */
import { describe, expect, test } from 'vitest';
import { type Card, type FloatNode, type MapNode, type MindMap, mapKey, newId } from '../formats/index.ts';
import {
  addChildNode,
  createCard,
  deleteNode,
  EditOverlay,
  mergeIntoParent,
  mergeMap3,
  mergeMapEdits,
  mergeRuns,
  moveNode,
  moveNodes,
  nodesToFloats,
  removeNodes,
  setCollapsedByDepth,
  splitPart,
  topmostNodes,
  VaultError,
  walkMapNodes,
} from './index.ts';

/** Reads `r(a(b) c) | f` as a root with its tree and a free-standing one; each node shows the card of its name. */
function map(text: string, id = 'map'): MindMap {
  // One position shared by all nested calls of `tree`: each leaves it just behind the text it has
  // read, where its caller goes on.
  let at = 0;
  const tree = (): MapNode => {
    const [name = ''] = /^\w+/.exec(text.slice(at)) ?? [];
    at += name.length;
    const children: MapNode[] = [];
    if (text[at] === '(') {
      // Each round skips one character, the opening parenthesis or the space before a sibling. In
      // `r(a(b) c)` the call for `a` ends on that space, so the round after it reads `c`. A text
      // must close its parentheses: past its end nothing equals `)`, and the loop would go on
      // forever.
      while (text[at] !== ')') {
        at++;
        children.push(tree());
      }
      at++;
    }
    return { node: name, card: `S/${name}`, children };
  };
  const root = tree();
  const floats: FloatNode[] = [];
  while (text.startsWith(' | ', at)) {
    at += 3;
    // Every free-standing tree gets the same place, so a test that needs another one has to set
    // it.
    floats.push({ x: 5, y: 7, ...tree() });
  }
  return { id, set: 'S', title: 'Map', root, ...(floats.length > 0 && { floats }) };
}

/**
 * Writes the node's id, not its card, and leaves out all other fields.
 */
const written = (node: MapNode): string =>
  node.node + (node.children.length > 0 ? `(${node.children.map(written).join(' ')})` : '');
const show = (map: MindMap): string => [map.root, ...(map.floats ?? [])].map(written).join(' | ');

describe('mergeMap3', () => {
  // The columns after the name are the common base, the disk's version, mine, and the merged map.
  // In the last row the disk hangs `s` under `p` while mine hangs `p` under `s`; following both
  // would close a circle, so `s` moves up to the root and keeps `p`.
  test.each([
    ['both add a node', 'r(a)', 'r(a b)', 'r(c a)', 'r(c b a)'],
    ['a new tree comes with its place', 'r(a)', 'r(a(b(c)))', 'r(a d)', 'r(a(b(c)) d)'],
    ['the disk deleted what I still show', 'r(a(b) c)', 'r(c)', 'r(a(b) c d)', 'r(c d)'],
    ['I deleted what the disk added to', 'r(a)', 'r(a(b))', 'r', 'r'],
    ['both add free-standing trees', 'r', 'r | f(g)', 'r | h', 'r | f(g) | h'],
    ['the disk dropped a free-standing tree', 'r | f | g', 'r | g', 'r(a) | f | g', 'r(a) | g'],
    ['a move is mine', 'r(a b)', 'r(a b c)', 'r(b(a))', 'r(b(a) c)'],
    ['the disk merged a node into its parent', 'r(a(b c))', 'r(b c)', 'r(a(b c) d)', 'r(b c d)'],
    ['the disk moved children out, then deleted', 'r(a(b) c)', 'r(c(b))', 'r(a(b) c)', 'r(c(b))'],
    ['I hung a card below what the disk deleted', 'r(a(b))', 'r', 'r(a(b(c)) d)', 'r(c d)'],
    ['the same below a free-standing node', 'r | f', 'r', 'r | f(c)', 'r | c'],
    ['places that would lie within themselves', 'r(d(s) p)', 'r(p(s))', 'r(d(s(p)))', 'r(s(p))'],
  ])('%s', (_, base, disk, mine, merged) => {
    // `map` is wrapped because the array's own `map` also passes the index, which would become the
    // id of the mind map.
    const [before, there, here] = [base, disk, mine].map((text) => map(text)) as [MindMap, MindMap, MindMap];
    expect(show(mergeMap3(before, there, here))).toBe(merged);
    // Merging must leave its inputs as they were: `cardsShown` remembers its answer by map object
    // and would go stale if one changed in place.
    expect([before, there, here].map(show)).toEqual([base, disk, mine]);
  });

  test('lifts what others hung below a node whose making is undone', () => {
    // With `true`, deleting `a` doesn't take along what the disk hung below it: `b(c)` moves up to
    // the place of `a`, before `d`. Without it, the row above that deletes `a` in the same way
    // ends with a bare `r`.
    const undone = mergeMap3(map('r(a) | f'), map('r(a(b(c)) d) | f(g)'), map('r'), true);
    expect(show(undone)).toBe('r(b(c) d) | g');
    // On disk `g` was a child and had no place of its own, so these numbers come from `f`.
    expect(undone.floats?.[0]).toMatchObject({ x: 5, y: 7 });
  });

  test('gives my map itself when nobody added or deleted anything', () => {
    const mine = map('r(b a)');
    // `toBe` asks for the same object, not an equal one. The disk only moved `b`, which counts as
    // neither adding nor deleting.
    expect(mergeMap3(map('r(a b)'), map('r(a(b))'), mine)).toBe(mine);
  });
});

describe('mergeMapEdits', () => {
  // The same columns as above, but here moves and order on disk count too, unless mine changed the
  // same thing. With `r(c a b)` on disk, my new `n` keeps index 1 and gives `r(c n a b)`.
  test.each([
    ['a move on disk stays', 'r(a b)', 'r(a(b))', 'r(a b c)', 'r(a(b) c)'],
    ['also below a card that is new there', 'r(a b)', 'r(a n(b))', 'r(a b c)', 'r(a n(b) c)'],
    ['what both moved is where I put it', 'r(a b c)', 'r(a(c) b)', 'r(a b(c))', 'r(a b(c))'],
    ['two moves that would make a circle', 'r(a b)', 'r(a(b))', 'r(b(a))', 'r(b(a))'],
    ['not below what I deleted', 'r(a b)', 'r(a(b))', 'r(b c)', 'r(b c)'],
    ['out of the tree, and into it', 'r(a b) | f', 'r(b(f)) | a', 'r(a b c) | f', 'r(b(f) c) | a'],
    ['another order on disk', 'r(a b c)', 'r(c a b)', 'r(a n b c)', 'r(c n a b)'],
    ['an order of my own', 'r(a b c)', 'r(c a b)', 'r(b a c)', 'r(b a c)'],
  ])('%s', (_, base, disk, mine, merged) => {
    const [before, there, here] = [base, disk, mine].map((text) => map(text)) as [MindMap, MindMap, MindMap];
    expect(show(mergeMapEdits(before, there, here))).toBe(merged);
    expect([before, there, here].map(show)).toEqual([base, disk, mine]);
  });

  test('keeps what else was changed on disk alone', () => {
    const base = map('r(a b) | f');
    // The spread copies the free-standing node, so the new `x` doesn't reach `base`.
    const disk = { ...map('r(a b) | f'), title: 'Theirs', floats: [{ ...base.floats![0]!, x: 50 }] };
    disk.root.children[0]!.collapsed = true;
    disk.root.children[1]!.w = 300;
    const mine = map('r(a b c) | f');
    // Both sides set the width of `b`, 300 on disk and 200 here, and mine wins. The folding of `a`
    // was changed on disk alone and stays.
    mine.root.children[1]!.w = 200;
    const merged = mergeMapEdits(base, disk, mine);
    expect(merged).toMatchObject({ title: 'Theirs', floats: [{ x: 50, y: 7 }] });
    expect(merged.root.children).toMatchObject([{ collapsed: true }, { w: 200 }, { node: 'c' }]);
  });
});

/** An overlay over maps whose cards all exist, some of them with more fields. */
function library(maps: MindMap[], fields: Record<string, Partial<Card>> = {}): EditOverlay {
  const cards = new Map<string, Card>();
  for (const one of maps)
    walkMapNodes(one, ({ card }) => {
      // Cuts off the leading `S/`, so `fields` is keyed by the bare node name.
      const id = card.slice(2);
      cards.set(card, { id, set: 'S', kind: 'topic', note: '', tags: [], created: '', ...fields[id] });
    });
  return new EditOverlay({ cards, maps: new Map(maps.map((one) => [mapKey(one), one])) });
}

describe('edits of a map', () => {
  type Edit = (overlay: EditOverlay) => unknown;
  // Without a last column the edit must return undefined. An index for `moveNode` counts the
  // siblings as they stood before the move: `c` moved to 4 in `r(a b c d e)` lands before `e`, not
  // at the end. `moveNodes` returns how many topmost nodes it moved, so a node and its child count
  // as 1.
  test.each<[name: string, from: string, edit: Edit, to: string, result?: unknown]>([
    ['a card at the front', 'r(a b)', (o) => addChildNode(o, 'S/map', 'r', 'S/a', 0, 'n'), 'r(n a b)', 'n'],
    ['a card past the end', 'r(a b)', (o) => addChildNode(o, 'S/map', 'r', 'S/a', 9, 'n'), 'r(a b n)', 'n'],
    ['down among its siblings', 'r(a b c d e)', (o) => moveNode(o, 'S/map', 'c', 'r', 4), 'r(a b d c e)'],
    ['up among its siblings', 'r(a b c d e)', (o) => moveNode(o, 'S/map', 'd', 'r', 1), 'r(a d b c e)'],
    ['a free-standing tree into the map', 'r(a) | f(g)', (o) => moveNode(o, 'S/map', 'f', 'a'), 'r(a(f(g)))'],
    ['a node and its child', 'r(a(b) c)', (o) => moveNodes(o, 'S/map', ['b', 'a'], 'c'), 'r(c(a(b)))', 1],
    [
      'several before a sibling',
      'r(a b(x y) c)',
      (o) => moveNodes(o, 'S/map', ['a', 'c'], 'b', 'y'),
      'r(b(x a c y))',
      2,
    ],
    ['only what holds the target', 'r(a(b(c)))', (o) => moveNodes(o, 'S/map', ['r', 'a', 'b'], 'c'), 'r(a(b(c)))', 0],
    [
      'out of the tree',
      'r(a(b) c) | f',
      (o) => nodesToFloats(o, 'S/map', [{ node: 'a', x: 1, y: 2 }]),
      'r(c) | f | a(b)',
      1,
    ],
    ['a node merged up', 'r(a(b(c d) e))', (o) => mergeIntoParent(o, 'S/map', 'b'), 'r(a(c d e))', 'a'],
  ])('%s', (_, from, edit, to, result) => {
    const overlay = library([map(from)]);
    expect(edit(overlay)).toBe(result);
    expect(show(overlay.map('S/map') as MindMap)).toBe(to);
    // An edit that changes nothing, like the row that moves 0 nodes, must leave no edit behind.
    expect(overlay.empty).toBe(from === to);
  });

  // A node to be moved that doesn't exist gets the root's message, while an unknown target is
  // named. For merging a card with itself, the inner call first hangs a second node showing `S/a`
  // under `a`.
  test.each<[message: string, edit: Edit]>([
    ['卡片不存在：S/x', (o) => addChildNode(o, 'S/map', 'r', 'S/x')],
    ['节点不存在：x', (o) => addChildNode(o, 'S/map', 'x', 'S/a')],
    ['节点已存在：b', (o) => addChildNode(o, 'S/map', 'r', 'S/a', 0, 'b')],
    ['脑图不存在：S/x', (o) => deleteNode(o, 'S/x', 'a')],
    ['根节点不能移动', (o) => moveNode(o, 'S/map', 'r', 'a')],
    ['根节点不能移动', (o) => moveNode(o, 'S/map', 'x', 'a')],
    ['不能移到自己的子节点下', (o) => moveNode(o, 'S/map', 'a', 'b')],
    ['节点不存在：x', (o) => moveNode(o, 'S/map', 'a', 'x')],
    ['根节点不能删除', (o) => deleteNode(o, 'S/map', 'r')],
    ['根节点不能合并', (o) => mergeIntoParent(o, 'S/map', 'r')],
    ['独立卡片没有上级：拖到某张卡片上就能连上', (o) => mergeIntoParent(o, 'S/map', 'f')],
    ['不能和自己合并', (o) => mergeIntoParent(o, 'S/map', addChildNode(o, 'S/map', 'a', 'S/a'))],
    ['这一段不存在', (o) => splitPart(o, 'S/map', 'a', 0)],
  ])('%s', (message, edit) => {
    expect(() => edit(library([map('r(a(b)) | f')]))).toThrow(new VaultError(message));
  });

  test('unfolds the node that takes something in, and folds by depth', () => {
    const overlay = library([map('r(a(b) c)')]);
    // Folds `a`, `b` and `c`, leaves included. Adding below `a` then unfolds `a` alone, and the
    // new node isn't folded either.
    setCollapsedByDepth(overlay, 'S/map', (_, depth) => depth >= 1);
    addChildNode(overlay, 'S/map', 'a', 'S/c');
    const collapsed: string[] = [];
    walkMapNodes(overlay.map('S/map') as MindMap, (node) => node.collapsed && collapsed.push(node.node));
    expect(collapsed).toEqual(['b', 'c']);
  });

  test('finds the topmost of some nodes and takes them out', () => {
    const whole = map('r(a(b) c) | f(g)');
    const ids = new Set(['r', 'b', 'a', 'g', 'c']);
    // The root is passed over though its id is listed, `b` lies under `a`, and `c` is excluded.
    // `removeNodes` knows no exclusion, so `c` goes as well.
    expect(topmostNodes(whole, ids, (node) => node.node === 'c').map((node) => node.node)).toEqual(['a', 'g']);
    expect(show(removeNodes(whole, ids))).toBe('r | f');
  });
});

describe('cards that lose their place', () => {
  // The first link points to `b` and the second names it in `v`; both must go with the card, and
  // only the third stays. `r` has just the first, so it loses the whole field instead of keeping
  // an empty list.
  const links = [
    { to: 'S/b', v: 'C' },
    { to: 'S/c', v: 'S/b' },
    { to: 'S/c', v: 'C' },
  ];

  test.each([
    ['deleted', deleteNode],
    ['merged', mergeIntoParent],
  ])('a card that is %s takes the links to it along', (_, edit) => {
    const overlay = library([map('r(a(b) c)')], { c: { links }, r: { links: links.slice(0, 1) } });
    edit(overlay, 'S/map', 'b');
    expect(overlay.card('S/b')).toBeUndefined();
    expect(overlay.card('S/c')?.links).toEqual(links.slice(2));
    expect(overlay.card('S/r')).not.toHaveProperty('links');
  });

  test('a card that another map shows stays', () => {
    // The second map needs its own id, or it would replace the first under the same key.
    const overlay = library([map('r(a(b))'), map('q(b)', 'other')]);
    deleteNode(overlay, 'S/map', 'a');
    expect([overlay.card('S/a'), overlay.card('S/b')?.id]).toEqual([undefined, 'b']);
  });
});

describe('the content of cards', () => {
  const anchor = { type: 'pdf' as const, page: 1, rects: [] };

  test('an excerpt goes to a parent without one, and further ones become parts', () => {
    const overlay = library([map('r(a(b c))')], {
      a: { title: 'Title', note: 'Mine', tags: ['x'] },
      b: { title: 'Lost?', excerpt: 'First', source: 'sources/a.pdf', anchor, tags: ['y', 'x'], color: 'red' },
      c: { excerpt: 'Second', parts: [{ excerpt: 'Third' }], note: 'Theirs' },
    });
    // The order matters: `b` gives `a` its excerpt and leaves `c` as a child of `a`. When `c`
    // follows, `a` has an excerpt, so those of `c` become parts. The title of `b` goes into the
    // note because `a` has its own.
    mergeIntoParent(overlay, 'S/map', 'b');
    mergeIntoParent(overlay, 'S/map', 'c');
    expect(overlay.card('S/a')).toMatchObject({
      title: 'Title',
      excerpt: 'First',
      source: 'sources/a.pdf',
      anchor,
      color: 'red',
      tags: ['x', 'y'],
      note: 'Mine\n\nLost?\n\nTheirs',
      parts: [{ excerpt: 'Second' }, { excerpt: 'Third' }],
    });
  });

  test('a part becomes a card of its own', () => {
    const overlay = library([map('r(a(b))')], { a: { color: 'red', parts: [{ excerpt: 'Part', anchor }] } });
    const node = splitPart(overlay, 'S/map', 'a', 0);
    expect(overlay.card('S/a')).not.toHaveProperty('parts');
    // The new node comes first among the children, before `b`.
    const found = overlay.map('S/map')?.root.children[0]?.children[0] as MapNode;
    expect(found.node).toBe(node);
    expect(overlay.card(found.card)).toMatchObject({
      kind: 'excerpt',
      color: 'red',
      excerpt: 'Part',
      anchor,
      note: '',
    });
  });

  test('a new card keeps only what was given', () => {
    const made = createCard(library([]), { id: newId(), set: 'S', kind: 'topic', parts: [], links: [], title: 'T' });
    // Empty `parts` and `links` are dropped, while `note`, `tags` and `created` are filled in. The
    // order of the keys is compared too.
    expect(Object.keys(made)).toEqual(['id', 'set', 'kind', 'title', 'note', 'tags', 'created']);
  });
});

// Both ends belong to a run, so `[1, 2]` and `[3, 3]` touch and join, while the missing 4 keeps
// `[5, 6]` apart. A run inside another must not shorten it: after `[2, 3]` the end is still 9,
// which lets `[10, 10]` join.
test.each([
  [[], []],
  [
    [
      [5, 6],
      [1, 2],
      [3, 3],
    ],
    [
      [1, 3],
      [5, 6],
    ],
  ],
  [
    [
      [1, 9],
      [2, 3],
      [10, 10],
    ],
    [[1, 10]],
  ],
] as [[number, number][], [number, number][]][])('runs %j join to %j', (runs, joined) => {
  expect(mergeRuns(runs)).toEqual(joined);
});
