/*
 * Checks that Delete reaches the project only while clips are in hand, and that a loop's end tick
 * is told as the bar before it. The stores are shared by the whole module, so each test first sets
 * the state it reads.
 */
import { barStartTick, buildBarMap } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { expect, test, vi } from 'vitest';
import { useMusicSession } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { aiLines } from './ai-lines.ts';
import { handleEditKeys } from './keys.ts';

test('Delete takes clips only when they were chosen last', () => {
  const mirror = new ProjectMirror();
  const clips = { c: { id: 'c', trackId: 't', startBar: 1, endBar: 1 } };
  const project = { _: { timelineMap: { totalBars: 4 }, metadata: { ppq: 960 }, trackOrder: ['t'] } };
  mirror.load({ version: 1, tables: { clips, project }, canUndo: false, canRedo: false } as never);
  const transact = vi.fn(async () => ({ commit: null, version: 1 }));
  useMusicSession.setState({ project: { mirror, transact } as unknown as ProjectClient });
  const press = (inHand: 'clips' | null) => {
    useArrangeView.setState({ inHand, selClips: new Set(['c']) });
    return handleEditKeys(new KeyboardEvent('keydown', { key: 'Delete', code: 'Delete' }), false);
  };
  // The clip is selected in both presses, so inHand alone makes the difference.
  press(null);
  expect(transact).not.toHaveBeenCalled();
  expect(press('clips')).toBe(true);
  // Nothing is awaited in between, so the transaction has to start within the key press itself.
  expect(transact).toHaveBeenCalledOnce();
  useMusicSession.setState({ project: null });
});

test('tells the AI of the bars within the loop, not of the one after it', () => {
  const map = buildBarMap({ totalBars: 8, meterChanges: [{ bar: 1, numerator: 3, denominator: 4 }] });
  // The loop ends where bar 5 begins, so bars 3 and 4 are the ones inside it.
  useArrangeView.setState({ selClips: new Set(), loop: [barStartTick(map, 3), barStartTick(map, 5)], loopOn: false });
  expect(aiLines(new ProjectMirror(), map)).toBe('循环区：第 3–4 小节（关着）');
  useArrangeView.setState({ loop: null });
  expect(aiLines(new ProjectMirror(), map)).toBeNull();
});
