/*
 * Checks when a refused output is forgotten. The fake `startAudio` throws for any given device and
 * calls `refused` just before, which lets the first case close the project at that moment and keep
 * the device. In the second the project stays open, so the start falls back to the system's
 * output.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { expect, test } from 'vitest';
import { outputDevice, startMusicAudio } from './audio.ts';
import { useMusicSession } from './store.ts';

test('a saved output is given up when it can’t be used, and not when only its song was left', async () => {
  const open = (refused: () => void) => {
    const startAudio = async ({ deviceId }: { deviceId?: string }) => {
      if (deviceId === undefined) return {};
      refused();
      throw new Error('No sound');
    };
    useMusicSession.setState({ project: { startAudio, call: async () => ({}) } as unknown as ProjectClient });
  };
  outputDevice.set('headset');
  open(() => useMusicSession.setState({ project: null }));
  await expect(startMusicAudio()).rejects.toThrow('No sound');
  expect(outputDevice.get()).toBe('headset');
  open(() => undefined);
  await startMusicAudio();
  expect(outputDevice.get()).toBeNull();
  useMusicSession.setState({ project: null });
});
