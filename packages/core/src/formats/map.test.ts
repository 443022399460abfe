/*
 * Checks `mapToJson` and `parseMapJson` on small maps made by hand. The writer's text is compared
 * down to the order of its keys, the reader's result by the ids that repeated nodes get and by
 * what is left out. Malformed input either costs one free node or turns the whole map into null.
 */
import { expect, it } from 'vitest';
import { mapToJson, parseMapJson } from './map.ts';

const leaf = (node: string, card: string) => ({ node, card, children: [] });

it('writes unknown keys first, own cards by their bare id and free nodes at whole numbers', () => {
  const text = mapToJson({
    id: 'm',
    set: 'S',
    title: '总览',
    complex: true,
    root: { ...leaf('a', 'S/k1'), collapsed: false, w: 0, h: 40, children: [leaf('b', 'T/k1')] },
    floats: [{ ...leaf('c', 'S/k2'), x: 10.5, y: -3.5 }],
    extra: { layout: { wide: true } },
  });
  expect(text.endsWith('}\n')).toBe(true);
  // Parsing and writing again drops the white space but keeps the key order. Halves round up: 10.5
  // gives 11, -3.5 gives -3.
  expect(JSON.stringify(JSON.parse(text))).toBe(
    '{"layout":{"wide":true},"id":"m","title":"总览","complex":true,' +
      '"root":{"node":"a","card":"k1","h":40,"children":[{"node":"b","card":"T/k1","children":[]}]},' +
      '"floats":[{"x":11,"y":-3,"node":"c","card":"k2","children":[]}]}',
  );
});

it('tells nodes apart that share an id', () => {
  const root = { ...leaf('a', 'k'), children: [leaf('a', 'k'), leaf('a-2', 'k'), leaf('a', 'k')] };
  const map = parseMapJson(JSON.stringify({ id: 'm', root, floats: [leaf('a-2', 'k')] }), 'S')!;
  const ids = [map.root, ...map.root.children, ...map.floats!].map(({ node }) => node);
  // Top nodes are numbered before children, so the free a-2 keeps its id and the repeated a moves
  // on to a-3, then a-4.
  expect(ids).toEqual(['a', 'a-3', 'a-2-2', 'a-4', 'a-2']);
});

it('drops malformed free nodes but refuses a malformed tree', () => {
  const root = { node: 'a', card: 'k1' };
  const read = (file: object) => parseMapJson(JSON.stringify({ id: 'm', title: '', root, ...file }), 'S');
  expect(read({ complex: 'yes', floats: [5, { node: 'b' }, { node: 'c', card: 'T/k', x: 'left' }] })).toEqual({
    id: 'm',
    set: 'S',
    title: '',
    root: leaf('a', 'S/k1'),
    floats: [{ ...leaf('c', 'T/k'), x: 0, y: 0 }],
  });
  expect(read({ floats: 'none' })).not.toHaveProperty('floats');
  expect(read({ root: { ...root, children: [{ node: 'b' }] } })).toBeNull();
  // 20000 levels, far beyond the 1000 that the reader follows.
  const deep = `${'{"node":"a","card":"k","children":['.repeat(2e4)}${']}'.repeat(2e4)}`;
  expect(parseMapJson(`{"id":"m","root":${deep}}`, 'S')).toBeNull();
});
