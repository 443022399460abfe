/*
 * Builds whole scenes from a short record of links and checks what comes out: node overlap,
 * bundling, stage filtering and cards from outside the map. `sceneOf` turns the record into a
 * minimal library and fills in default options, which a test can override.
 */
import type { Card, CardLink } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { relationScene, type SceneOptions } from './scene.ts';

function sceneOf(links: Record<string, CardLink[]>, options: Partial<SceneOptions> = {}) {
  const cards = new Map(
    Object.entries(links).map(([id, own]): [string, Card] => [
      `s/${id}`,
      { id, set: 's', kind: 'topic', note: '', tags: [], created: '', links: own },
    ]),
  );
  const library = { card: (key: string) => cards.get(key), allCards: () => [...cards.values()] };
  // `s/far` is in the library but not among the map's cards, so it can appear only as a ghost.
  const shown = new Set([...cards.keys()].filter((key) => key !== 's/far'));
  return relationScene(library, {
    cards: shown,
    stages: null,
    onlyRel: false,
    expanded: new Set(),
    toggle() {},
    ...options,
  });
}

const to = (id: string, v: string, st?: string): CardLink => ({ to: `s/${id}`, v, st });

it('lets no two nodes overlap in a tangle', () => {
  const kinds = ['F', 'C', 'L', 'Y', 's/r'];
  const tangle = Array.from({ length: 40 }, (_, at) => [
    `c${at}`,
    at < 30 ? [to(`c${(at * 7 + 3) % 30}`, kinds[at % 5]!), to(`c${at >> 1}`, 'Y')] : [],
  ]);
  // 46 boxes are the 40 cards and one node for each of the six links through `s/r`. That card has
  // no box of its own, as it merely describes relations.
  const boxes = [...sceneOf({ ...Object.fromEntries(tangle), r: [] }).boxes.values()];
  const overlapping = boxes.filter((a) =>
    boxes.some((b) => a !== b && a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h),
  );
  expect([boxes.length, overlapping]).toEqual([46, []]);
});

it('bundles many relations of a pair, filters by stage, and shows related cards of other maps', () => {
  // The link to `gone` has no target card and is dropped. Three links remain between `a` and `b`,
  // in both directions, which is enough for a bundle.
  const links = {
    a: [to('b', 'Y', '1'), to('b', 'L', '2'), to('gone', 'Y')],
    b: [to('a', 'D')],
    far: [to('a', 'F', '10')],
    lone: [],
  };
  const bundled = sceneOf(links);
  expect(bundled.edges.map(({ bundle }) => bundle)).toEqual(['s/a|s/b', undefined]);
  expect([bundled.stages, bundled.nodes.find(({ ghost }) => ghost)?.card]).toEqual([['1', '2', '10'], 's/far']);
  expect(sceneOf(links, { expanded: new Set(['s/a|s/b']) }).edges).toHaveLength(4);
  // The link without a stage passes the filter too, so `s/b#0` stays beside `s/a#1`; `far` goes
  // with its stage 10, and `lone` because of `onlyRel`.
  const staged = sceneOf(links, { stages: ['2'], onlyRel: true });
  expect([staged.nodes.map(({ card }) => card), staged.edges.map(({ id }) => id)]).toEqual([
    ['s/a', 's/b'],
    ['s/a#1', 's/b#0'],
  ]);
});
