/*
 * Tests copying, cutting and pasting of map nodes and cards between maps and sets. All of it runs
 * on a bare `EditOverlay` with no vault or disk, made anew for each test. Maps are written as
 * short text such as `root(a(b) c)`, which `tree` turns into nodes and `drawn` turns back for
 * comparison. A copy holds its own trees and cards, while a cut is looked up again in the source
 * map when it is pasted, and many checks rest on that difference.
 */
import { type Card, type MapNode, type MindMap, mapKey } from '@lumivane/core/formats';
import { createCard, EditOverlay, findNode } from '@lumivane/core/library';
import { beforeEach, describe, expect, it } from 'vitest';
import { clipOutlineText, copyCardInto, copyMapNodes, pasteClipTrees, pasteCut } from '../index.ts';

let overlay: EditOverlay;

/**
 * `set` and `id` come last, so `more` can't change them. An explicit `title: undefined` does
 * replace the default title, which some tests use.
 */
const card = (set: string, id: string, more: Partial<Card> = {}) =>
  createCard(overlay, { kind: 'excerpt', title: id, ...more, set, id });

/** `a(b c)` gives a tree of nodes that show the cards of the same names. */
function tree(set: string, text: string): MapNode {
  // The bottom entry only holds the outermost node. For `a(b c)`, `a` goes under it, the bracket
  // puts `a` on the stack, `b` and `c` become its children, and the closing bracket takes it off.
  const stack: MapNode[] = [{ node: '', card: '', children: [] }];
  for (const [part] of text.matchAll(/\w+|[()]/g)) {
    const under = stack.at(-1)!;
    if (part === '(') stack.push(under.children.at(-1)!);
    else if (part === ')') stack.pop();
    else under.children.push({ node: part, card: `${set}/${part}`, children: [] });
  }
  // Only the first outermost node is returned; the text must hold at least one.
  return stack[0]!.children[0]!;
}
const drawn = ({ node, children }: MapNode): string =>
  children.length > 0 ? `${node}(${children.map(drawn).join(' ')})` : node;

function putMap(set: string, text: string, more: Partial<MindMap> = {}): string {
  // The id is `m` for every map, so a second call for the same set replaces the first map.
  const map = { id: 'm', set, title: '', root: tree(set, text), ...more };
  overlay.putMap(map);
  return mapKey(map);
}
const map = (key: string) => overlay.map(key)!;

beforeEach(() => {
  overlay = new EditOverlay({ cards: new Map(), maps: new Map() });
  for (const id of ['root', 'a', 'b', 'c', 'd']) card('one', id);
  // Set 'two' has just this card; other nodes in its map have none of their own there.
  card('two', 'top');
});

describe('copying', () => {
  it('takes topmost subtrees with their folds and sizes, never the root', () => {
    const key = putMap('one', 'root(a(b(c)) d)');
    const at = findNode(map(key), 'b')!.node;
    Object.assign(at, { collapsed: true, w: 400 });
    // The root is left out, and 'c' too, as it already comes along under 'b'. The order of the ids
    // given doesn't matter for that.
    const clip = copyMapNodes(overlay, key, ['root', 'c', 'b']);
    expect(clip.nodes).toEqual(['b']);
    expect(clip.trees).toEqual([
      { card: 'one/b', collapsed: true, w: 400, children: [{ card: 'one/c', children: [] }] },
    ]);
    expect(Object.keys(clip.cards)).toEqual(['one/b', 'one/c']);
    // With nothing but the root chosen the copy is empty, which is no error; a map that doesn't
    // exist is.
    expect(copyMapNodes(overlay, key, ['root']).trees).toEqual([]);
    expect(() => copyMapNodes(overlay, 'one/x', ['a'])).toThrow('脑图不存在：one/x');
  });

  it('writes an outline, also of cards that are gone since', () => {
    card('one', 'b', { excerpt: 'first\nsecond', note: 'mine' });
    // Without a title, the first line of the excerpt stands in and the rest is left out. A note of
    // blanks adds no line.
    card('one', 'c', { title: undefined, excerpt: 'only\nthis', note: ' ' });
    card('one', 'd', { title: undefined, image: 'assets/d.png' });
    const clip = copyMapNodes(overlay, putMap('one', 'root(a(b) c(d))'), ['a', 'c']);
    // The outline still has this card's texts, because the clip took the cards with it when it was
    // made.
    overlay.deleteCard('one/b');
    expect(clipOutlineText(overlay, clip)).toBe(
      ['- a', '  - b', '    first', '    second', '    mine', '- only', '  - （图片）'].join('\n'),
    );
  });
});

describe('pasting a copy', () => {
  const paste = (key: string, nodes: string[], target: Parameters<typeof pasteClipTrees>[2]) =>
    pasteClipTrees(overlay, key, target, copyMapNodes(overlay, key, nodes).trees, ({ card: shown }) => shown);

  it('adds new nodes for the same cards, still folded, and unfolds the parent', () => {
    const key = putMap('one', 'root(a(b(c)) d)');
    Object.assign(findNode(map(key), 'b')!.node, { collapsed: true, h: 90 });
    Object.assign(findNode(map(key), 'd')!.node, { collapsed: true });
    // Returns the ids of the new topmost nodes, one for each tree.
    const [top] = paste(key, ['b'], { parent: 'd' });
    const parent = findNode(map(key), 'd')!.node;
    expect(parent.collapsed).toBe(false);
    expect(parent.children).toMatchObject([
      { node: top, card: 'one/b', collapsed: true, h: 90, children: [{ card: 'one/c' }] },
    ]);
    // The original is still in the map, so the pasted node needs an id of its own.
    expect(top).not.toBe('b');
  });

  it('puts free-standing trees below one another', () => {
    const key = putMap('one', 'root(a b)');
    // Places are rounded, 10.4 to 10, and each further tree goes `dy` lower: 5, then 5 + 110 =
    // 115.
    paste(key, ['a', 'b'], { x: 10.4, y: 5, dy: 110 });
    expect(map(key).floats).toMatchObject([
      { card: 'one/a', x: 10, y: 5 },
      { card: 'one/b', x: 10, y: 115 },
    ]);
  });

  it('refuses what is gone', () => {
    const key = putMap('one', 'root(a b)');
    const { trees } = copyMapNodes(overlay, key, ['a']);
    expect(() => paste(key, ['b'], { parent: 'x' })).toThrow('要粘贴到的卡片不在了');
    // The trees were copied while the card existed; pasting has to check again.
    overlay.deleteCard('one/a');
    expect(() => pasteClipTrees(overlay, key, { parent: 'b' }, trees, (node) => node.card)).toThrow('卡片不存在');
  });
});

describe('pasting a cut', () => {
  it('moves within a map, but not under itself', () => {
    const key = putMap('one', 'root(a(b) c d)');
    const clip = copyMapNodes(overlay, key, ['a', 'c']);
    expect(pasteCut(overlay, key, { parent: 'd' }, clip)).toBe(2);
    expect(drawn(map(key).root)).toBe('root(d(a(b) c))');
    // 'b' lies inside 'a', so moving 'a' there would cut both loose from the map. Nothing is moved
    // and the count is 0.
    expect(pasteCut(overlay, key, { parent: 'b' }, copyMapNodes(overlay, key, ['a']))).toBe(0);
    // The clip from the start still works, since its nodes are found by id wherever they are by
    // now. The second lands at 2 + 10 = 12.
    expect(pasteCut(overlay, key, { x: 1, y: 2, dy: 10 }, clip)).toBe(2);
    expect(map(key).floats).toMatchObject([
      { node: 'a', x: 1, y: 2 },
      { node: 'c', x: 1, y: 12 },
    ]);
  });

  it('moves what stands in the other map now, with new ids only where they are taken', () => {
    const from = putMap('one', 'root(a(b) c)');
    const to = putMap('two', 'top(b)');
    const clip = copyMapNodes(overlay, from, ['a', 'c']);
    // Changes the source after the cut: 'a' has gained 'd', and 'c' now stands free.
    putMap('one', 'root(a(b d))', { floats: [{ ...tree('one', 'c'), x: 7, y: 8 }] });
    expect(pasteCut(overlay, to, { parent: 'top' }, clip)).toBe(2);
    // Skips the 'b' that was there before.
    const [, first, second] = map(to).root.children;
    expect(first).toMatchObject({ node: 'a', children: [{ card: 'one/b' }, { node: 'd' }] });
    // That id is taken in the target map, while 'a', 'd' and 'c' are free there and keep theirs.
    expect(first?.children[0]?.node).not.toBe('b');
    // An exact match, so the `x` and `y` it had as a free node must be gone once it has a parent.
    expect(second).toEqual({ node: 'c', card: 'one/c', children: [] });
    expect([drawn(map(from).root), map(from).floats]).toEqual(['root', undefined]);
    // The nodes have left the source map, so a second paste finds nothing to move.
    expect(pasteCut(overlay, to, { parent: 'top' }, clip)).toBe(0);
  });
});

describe('copying a card', () => {
  const anchor = { type: 'doc', section: 0, start: 1, end: 2 } as const;
  const part = { excerpt: 'x', image: 'assets/p.png', source: 'sources/p.md', anchor };

  it('keeps its place within a set', () => {
    card('one', 'a', { source: 'sources/s.md', anchor, parts: [part], tags: ['t'], rel: 'x' });
    const copy = overlay.card(copyCardInto(overlay, 'one/a', 'one'))!;
    expect(copy).toMatchObject({ title: 'a', source: 'sources/s.md', anchor, parts: [part], tags: ['t'] });
    expect(copy.id).not.toBe('a');
    // `rel` is the one field set above that the copy doesn't take along.
    expect(copy.rel).toBeUndefined();
  });

  it('remembers in another set where it was cut, and follows renamed pictures', () => {
    card('one', 'a', { source: 'sources/s.md', anchor, image: 'assets/a.png', parts: [part] });
    // The table gives new names for pictures; 'assets/a.png' isn't in it and keeps its path.
    const key = copyCardInto(overlay, 'one/a', 'two', { 'assets/p.png': 'assets/q.png' });
    const copy = overlay.card(key)!;
    const origin = { set: 'one', source: 'sources/s.md', anchor };
    expect(copy).toMatchObject({ set: 'two', image: 'assets/a.png', origin });
    // Parts lose source and anchor, which point into the other set, and get no `origin` instead.
    expect(copy.parts).toEqual([{ excerpt: 'x', image: 'assets/q.png' }]);
    expect('source' in copy || 'anchor' in copy).toBe(false);
    // Copied back, the card keeps the `origin` it already had rather than one naming set 'two'.
    expect(overlay.card(copyCardInto(overlay, key, 'one'))!.origin).toEqual(origin);
  });
});
