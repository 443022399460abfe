/*
 * Checks what a strip's handle shows and what it tells the engine during a drag, with and without
 * its group, against a hand-made project whose calls are recorded.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { useMusicSession } from '../../session/index.ts';
import { stripHandle } from './adjustables.ts';

/**
 * Moving `lead` from −6 to −3 takes `low` from −10 to −7. `top` is already at the ceiling of 12
 * and cannot follow, so null is expected for it. `other` is in no group and must not be told
 * anything.
 */
const strips: Record<string, object> = {
  lead: { id: 'lead', faderDb: -6 },
  low: { id: 'low', faderDb: -10 },
  top: { id: 'top', faderDb: 12 },
  other: { id: 'other', faderDb: 0 },
};
const mixer = { groups: { g: { members: ['lead', 'low', 'top'] } } };
const shown = vi.fn();
const previewStrip = vi.fn(async () => ({}));
const project = {
  mirror: {
    getBaseRow: (_: string, id: string) => strips[id],
    getRow: (table: string, id: string) => (table === 'project' ? { mixer } : strips[id]),
  },
  previewStrip,
  beginPreview: () => ({ set: shown, cancel: () => {} }),
} as unknown as ProjectClient;

beforeEach(() => {
  vi.clearAllMocks();
  // Vitest runs the returned function after each test, so the session does not carry over.
  useMusicSession.setState({ project, conn: 'ready' });
  return () => useMusicSession.setState({ project: null, conn: 'idle' });
});

it.each([
  ['a whole group', false, { lead: -3, low: -7, top: null }],
  ['one strip of a group', true, { lead: -3 }],
])('a fader in the hand moves %s, and lets go of it', (_, ungrouped, heard) => {
  const handle = stripHandle(project, 'lead', 'faderDb');
  expect(handle.start(ungrouped)).toBe(true);
  handle.move(-3);
  // A later call for the same strip replaces the earlier one, so after the cancel this holds just
  // the nulls.
  const told = () => Object.fromEntries(previewStrip.mock.calls.map((call) => call as unknown as [string, object]));
  expect(told()).toEqual(Object.fromEntries(Object.entries(heard).map(([id, faderDb]) => [id, { faderDb }])));
  expect(shown).toHaveBeenCalledTimes(Object.keys(heard).length);
  handle.cancel();
  expect(told()).toEqual(Object.fromEntries(Object.keys(heard).map((id) => [id, { faderDb: null }])));
});
