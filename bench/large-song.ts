import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { startMusicEngine } from '../tests/harness/music-engine.ts';

const BARS = 96;
const CLIP_BARS = 4;
const INSTRUMENTS = 30;
const RECORDINGS = 10;
const NOTES = 20_000;
const SECONDS = 180;
const RATE = 8000;

/** Three minutes of beats that fade. */
function recording(pitch: number): Buffer {
  const frames = SECONDS * RATE;
  const file = Buffer.alloc(44 + frames * 2);
  file.write('RIFF', 0);
  file.writeUInt32LE(36 + frames * 2, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(frames * 2, 40);
  for (let frame = 0; frame < frames; frame++) {
    const second = frame / RATE;
    const level = 24_000 * Math.exp(-(second % 0.5) * 7) * Math.sin(second * pitch * 2 * Math.PI);
    file.writeInt16LE(Math.round(level), 44 + frame * 2);
  }
  return file;
}

/** A song of 40 tracks, 20,000 notes and ten recordings, as files beside each other. */
export async function largeSong(): Promise<{ name: string; files: Record<string, Buffer> }> {
  const { folder, call, edit, stop } = await startMusicEngine();
  const files: Record<string, Buffer> = {};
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
