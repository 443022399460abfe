import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { soundFile } from '../tests/harness/index.ts';
import { startMusicEngine } from '../tests/harness/music-engine.ts';

const BARS = 96;
const CLIP_BARS = 4;
const INSTRUMENTS = 30;
const RECORDINGS = 10;
const NOTES = 20_000;
const SECONDS = 180;

/** Beats that fade. */
const recording = (pitch: number) =>
  soundFile(SECONDS, (second) => 0.7 * Math.exp(-(second % 0.5) * 7) * Math.sin(second * pitch * 2 * Math.PI));

/** A song of 40 tracks, 20,000 notes and ten recordings, as files beside each other. */
export async function largeSong(): Promise<{ name: string; files: Record<string, Uint8Array> }> {
  const { folder, call, edit, stop } = await startMusicEngine();
  const files: Record<string, Uint8Array> = {};
  const clips = Math.ceil(BARS / CLIP_BARS);
  const perBar = Math.ceil(NOTES / INSTRUMENTS / BARS);
  try {
    await edit({ cmd: 'removeTrack', trackId: 'flute' }, { cmd: 'setTotalBars', totalBars: BARS });
    for (let track = 0; track < INSTRUMENTS; track++) {
      const trackId = `t${track}`;
      const commands: Command[] = [
        {
          cmd: 'addTrack',
          track: {
            id: trackId,
            name: `Part ${track + 1}`,
            kind: 'instrument',
            instrument: { engine: 'synth', program: track },
          },
        },
      ];
      for (let clip = 0; clip < clips; clip++) {
        const startBar = clip * CLIP_BARS + 1;
        const bars = Array.from({ length: CLIP_BARS }, (_, bar) => ({
          barNumber: startBar + bar,
          notes: Array.from({ length: perBar }, (_, note) => ({
            onsetTickInBar: Math.floor((note * 3840) / perBar),
            durationTicks: 400,
            midiPitch: 40 + ((note * 5 + bar * 3 + track) % 40),
          })),
        }));
        commands.push({ cmd: 'writeBarClip', trackId, startBar, endBar: startBar + CLIP_BARS - 1, bars });
      }
      await edit(...commands);
    }
    for (let track = 0; track < RECORDINGS; track++) {
      const name = `take-${track}.wav`;
      files[name] = recording(80 + track * 20);
      writeFileSync(join(folder, name), files[name]);
      await edit(
        { cmd: 'addTrack', track: { id: `a${track}`, name: `Take ${track + 1}`, kind: 'audio' } },
        { cmd: 'addAudioClip', trackId: `a${track}`, startTick: 0, path: name },
      );
    }
    const { path } = await call<{ path: string }>('project.save');
    const name = 'Large.tessik.json';
    files[name] = await readFile(path);
    return { name, files };
  } finally {
    await stop();
  }
}
