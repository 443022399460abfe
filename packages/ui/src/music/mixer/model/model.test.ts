/*
 * Checks what the mixer's model works out from plain rows: the order of its list, loops in the
 * routing, the commands for a change of folder and the summary of several strips. Small builders
 * fill in the required fields, so each case names only what matters to it.
 */
import type { Folder, MixerState, StripRow, TrackRow } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { stripList } from './index.ts';
import { closesLoop, folderCommands } from './routing.ts';
import { summaryOf } from './strip-list.ts';

const strip = (id: string, kind: StripRow['kind'], more: Partial<StripRow> = {}): StripRow => ({
  id,
  kind,
  faderDb: 0,
  ...more,
});
const track = (id: string): TrackRow => ({ id, name: id, kind: 'instrument' });
const folder = (id: string, members: string[], more: Partial<Folder> = {}): Folder => ({
  id,
  name: id,
  members,
  ...more,
});

/**
 * Deliberately not in the order of display. `gone` has no track row in the test below, and so
 * never shows up in a list.
 */
const STRIPS = [
  strip('master', 'master'),
  strip('hall', 'aux', { name: 'Hall' }),
  strip('b', 'track'),
  strip('a', 'track'),
  strip('gone', 'track'),
];

test.each<[string, MixerState['folders'], string[]]>([
  ['tracks in their order, then buses, then the master', undefined, ['b', 'a', 'hall', 'master']],
  ['a folder before its first member', { f: folder('f', ['a']) }, ['b', 'folder:f', 'a', 'hall', 'master']],
  ['a collapsed one alone', { f: folder('f', ['a'], { collapsed: true }) }, ['b', 'folder:f', 'hall', 'master']],
  ['an empty one before the master', { f: folder('f', []) }, ['b', 'a', 'hall', 'folder:f', 'master']],
  [
    'folders that lie in each other once each',
    { f: folder('f', ['a'], { parent: 'g' }), g: folder('g', [], { parent: 'f' }) },
    ['b', 'folder:g', 'folder:f', 'a', 'hall', 'master'],
  ],
])('the mixer lists %s', (_, folders, expected) => {
  // The tracks come as `a`, `b`, but the order given after them puts `b` first, and that one
  // counts.
  const list = stripList(STRIPS, [track('a'), track('b')], ['b', 'a'], { folders });
  expect(list.map(({ id }) => id)).toEqual(expected);
});

test('no send or output may lead back to where the sound comes from', () => {
  // The sound goes from `a` by a send to `x`, and from there by its output to `y`.
  const strips: Record<string, StripRow> = {
    a: strip('a', 'track', { sends: [{ id: 'x', bus: 'x', levelDb: 0 }] }),
    x: strip('x', 'aux', { output: { bus: 'y' } }),
    y: strip('y', 'aux'),
  };
  const loops = (from: string, to: string) => closesLoop((id) => strips[id], from, to);
  // `y` to `x` would close the ring, as `x` already leads to `y`, and a strip into itself is the
  // shortest ring. `a` to `y` is merely a second way to the same place, and the master leads
  // nowhere back.
  expect([loops('y', 'x'), loops('x', 'x'), loops('a', 'y'), loops('y', 'master')]).toEqual([true, true, false, false]);
});

test('a track is in one folder at most', () => {
  const folders = { f: folder('f', ['a', 'b']), g: folder('g', []) };
  // Unwraps the mixer commands, so that only their operations are compared.
  const members = (target: string | null) =>
    folderCommands(folders, 'a', target).map((command) => (command.cmd === 'mixer' ? command.op : command));
  // The former folder gives the track up before the new one takes it.
  expect(members('g')).toEqual([
    { op: 'setFolder', id: 'f', members: ['b'] },
    { op: 'setFolder', id: 'g', members: ['a'] },
  ]);
  // Leaving every folder touches only the one that held the track, and choosing the present one
  // asks for nothing.
  expect(members(null)).toHaveLength(1);
  expect(members('f')).toEqual([]);
});

test('several strips are all, some or none muted', () => {
  const on = strip('a', 'track', { mute: true });
  const off = strip('b', 'track');
  // A strip without a `mute` field counts as not muted.
  expect([[on], [on, off], [off]].map((strips) => summaryOf('mute', strips))).toEqual(['all', 'some', 'none']);
});
