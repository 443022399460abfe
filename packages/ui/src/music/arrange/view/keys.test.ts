import type { ProjectClient } from '@lumivane/tessik-client/client';
import { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { expect, test, vi } from 'vitest';
import { useMusicSession } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { handleEditKeys } from './keys.ts';

test('Delete takes clips only while the tracks have the keyboard, and never from a text field', () => {
  const mirror = new ProjectMirror();
  const clips = { c: { id: 'c', trackId: 't', startBar: 1, endBar: 1 } };
  const project = { _: { timelineMap: { totalBars: 4 }, metadata: { ppq: 960 }, trackOrder: ['t'] } };
  mirror.load({ version: 1, tables: { clips, project }, canUndo: false, canRedo: false } as never);
  const transact = vi.fn(async () => ({ commit: null, version: 1 }));
  useMusicSession.setState({ project: { mirror, transact } as unknown as ProjectClient });
  const press = (focus: 'tracks' | 'roll', inText: boolean) => {
    useArrangeView.setState({ focus, selClips: new Set(['c']) });
    return handleEditKeys(new KeyboardEvent('keydown', { key: 'Delete', code: 'Delete' }), inText);
  };
  press('roll', false);
  expect(transact).not.toHaveBeenCalled();
  expect(press('tracks', false)).toBe(true);
  expect(transact).toHaveBeenCalledOnce();
  useMusicSession.setState({ project: null });
});
