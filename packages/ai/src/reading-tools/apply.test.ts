/*
 * Tests how proposals are applied to a small library held in memory. run builds a fresh overlay,
 * wraps the changes as proposals, applies them and reduces the result to two strings, the outcomes
 * and the tree. The table covers adds, moves and deletes that depend on one another; the tests
 * after it cover a set without a map and an edit to a card that has changed meanwhile.
 */
import type { Card, MapNode, MindMap } from '@lumivane/core/formats';
import { EditOverlay } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { applyProposals, fingerprint } from './apply.ts';
import type { Change } from './proposals.ts';

const card = (id: string, fields: Partial<Card> = {}): Card => ({
  id,
  set: 's',
  kind: 'topic',
  note: '',
  tags: [],
  created: '',
  ...fields,
});
const node = (id: string, ...children: MapNode[]): MapNode => ({ node: id, card: `s/${id}`, children });
/**
 * Gives `r(a,x(y))` for a root with two children; the commas come from the array being turned into
 * a string.
 */
const outline = ({ node: id, children }: MapNode): string =>
  id + (children.length > 0 ? `(${children.map(outline)})` : '');

const add = (id: string, parent?: string): Change => ({ kind: 'add', card: card(id), node: id, map: 's/m', parent });
const move = (id: string, parent: string): Change => ({ kind: 'move', map: 's/m', node: id, parent });
/**
 * Lists the fingerprint of the node's own card only, in its default state. Any other card still
 * below the node therefore makes the delete end in `card-changed`.
 */
const remove = (id: string): Change => ({ kind: 'delete', map: 's/m', node: id, cards: [fingerprint(card(id))] });

/** The map is r(a(b)), or none. */
function run(changes: Change[], unticked: number[] = [], a = card('a'), hasMap = true) {
  const map: MindMap = { id: 'm', set: 's', title: '', root: node('r', node('a', node('b'))) };
  const cards = new Map([card('r'), a, card('b')].map((each) => [`s/${each.id}`, each]));
  const overlay = new EditOverlay({ cards, maps: new Map(hasMap ? [['s/m', map]] : []) });
  // Ids and `unticked` both go by position. An unticked proposal gets no outcome, so the outcome
  // string can be shorter than the list of changes.
  const proposals = changes.map((change, at) => ({
    id: `${at}`,
    change,
    entry: { kind: change.kind, text: '' },
    selected: !unticked.includes(at),
  }));
  const outcomes = [...applyProposals(overlay, proposals).values()].join(' ');
  return { overlay, outcomes, tree: outline(overlay.map('s/m')!.root) };
}

// With `x` unticked, `y` finds no parent, but `x` is among the proposed nodes, so `y` is
// dependent, and so is the move of `b` under `y`. No proposal makes `gone`, so that card goes
// under the root instead. In the circle case `b` stays below `a`, so `a` cannot move under it.
it.each<[string, Change[], number[], string, string]>([
  ['builds on earlier ones', [add('x'), add('y', 'x'), move('b', 'y')], [], 'applied applied applied', 'r(a,x(y(b)))'],
  [
    'skips what needs an unticked one',
    [add('x'), add('y', 'x'), move('b', 'y'), add('z')],
    [0],
    'dependent dependent applied',
    'r(a(b),z)',
  ],
  ['hangs a card whose parent is gone under the root', [add('x', 'gone')], [], 'applied', 'r(a(b),x)'],
  ['deletes what was emptied first', [move('b', 'r'), remove('a')], [], 'applied applied', 'r(b)'],
  [
    'spares a card that was to be moved out of a deleted one',
    [move('b', 'r'), remove('a')],
    [0],
    'card-changed',
    'r(a(b))',
  ],
  ['makes no circle', [move('b', 'r'), move('a', 'b')], [0], 'dependent', 'r(a(b))'],
  ['adds nothing twice', [add('x'), add('x')], [], 'applied applied', 'r(a(b),x)'],
])('%s', (_, changes, unticked, outcomes, tree) => {
  expect(run(changes, unticked)).toMatchObject({ outcomes, tree });
});

// The first add makes the missing map under the wanted key `s/m`, so the second add finds it
// there, as does run when it reads the tree. The root comes from createMap, so the pattern leaves
// its id open.
it('makes one map for a collection without any', () => {
  const { overlay, tree } = run([add('x'), add('y', 'x')], [], card('a'), false);
  expect([overlay.allMaps().length, tree]).toEqual([1, expect.stringMatching(/\(x\(y\)\)$/)]);
});

it('changes only what the proposal changes', () => {
  const before = card('a', { title: 'T', tags: ['old', 'both'], parts: [{ excerpt: 'one' }] });
  const after = { ...before, title: 'New', tags: ['both', 'ai'], parts: [{ excerpt: 'ONE' }, { excerpt: 'two' }] };
  const now = {
    ...before,
    note: 'mine',
    color: 'red',
    tags: [...before.tags, 'user'],
    parts: [{ excerpt: 'zero' }, { excerpt: 'one' }],
  };
  // `old` goes because the proposal removed it, `user` stays because the proposal never knew it,
  // and `ai` is new. The part `one` is found by its content although it has moved to second place,
  // and `two` has no counterpart, so it is appended.
  expect(run([{ kind: 'edit', before, after }], [], now).overlay.card('s/a')).toMatchObject({
    title: 'New',
    note: 'mine',
    color: 'red',
    tags: ['both', 'user', 'ai'],
    parts: [{ excerpt: 'zero' }, { excerpt: 'ONE' }, { excerpt: 'two' }],
  });
});
