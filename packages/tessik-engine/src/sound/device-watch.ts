import { spawn } from 'node:child_process';
import type { AudioDevice } from '@lumivane/core/music';
import { listDevices } from './devices.ts';

/** A device that comes brings several messages within a moment. */
const SETTLE_MS = 300;

/** What a change of the outputs is told as. */
export interface OutputChange {
  all: AudioDevice[];
  added: AudioDevice[];
  removed: AudioDevice[];
  /** The system's new choice, where that has changed. */
  standard?: AudioDevice;
}

function outputChange(before: AudioDevice[], all: AudioDevice[]): OutputChange | undefined {
  const without = (list: AudioDevice[], other: AudioDevice[]) =>
    list.filter(({ id }) => !other.some((device) => device.id === id));
  const added = without(all, before);
  const removed = without(before, all);
  const standardOf = (list: AudioDevice[]) => list.find((device) => device.default);
  const standard = standardOf(all);
  const moved = standard && standard.id !== standardOf(before)?.id;
  if (added.length + removed.length === 0 && !moved) return undefined;
  return { all, added, removed, ...(moved && { standard }) };
}

/** Tells of outputs that come and go, where the sound server says so. Gives the function that ends it. */
export function watchOutputs(changed: (change: OutputChange) => void): () => void {
  if (process.platform !== 'linux' || process.env.KQ_MUSIC_NULL_AUDIO === '1') return () => undefined;
  let known: AudioDevice[] | undefined;
  let settling: NodeJS.Timeout | undefined;
  const look = async () => {
    const { outputs } = await listDevices();
    const change = known && outputChange(known, outputs);
    known = outputs;
    if (change) changed(change);
  };
  void look();
  const server = spawn('pactl', ['subscribe'], {
    env: { ...process.env, LC_ALL: 'C' },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // Without the program there is nothing to be told.
  server.on('error', () => undefined);
  server.stdout.on('data', (lines: Buffer) => {
    // An output also changes whenever anything begins or ends to sound, and each look starts programs.
    if (!/'(new|remove)' on sink |on server /.test(String(lines))) return;
    clearTimeout(settling);
    settling = setTimeout(() => void look(), SETTLE_MS);
  });
  return () => {
    clearTimeout(settling);
    server.kill();
  };
}
