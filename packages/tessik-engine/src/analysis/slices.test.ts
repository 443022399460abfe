/*
 * Checks by ear, so to speak, that stretched slices keep time and pitch when the song's tempo
 * changes. Each test makes up a sound, has `slicedAt` slice it at 120 and export the mix at
 * several tempi, and then measures the samples.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { decodeWhole } from '../material/index.ts';
import { encodeWav, findPitch } from '../signal/index.ts';

const RATE = 48_000;

let music: Awaited<ReturnType<typeof startMusicEngine>>;
// Each test gets an engine of its own, since `slicedAt` removes and adds tracks.
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

/** Slices two bars at 120, and gives what their notes sound like at each tempo. */
async function slicedAt(sound: (second: number) => number, tempi: readonly number[], how: object) {
  const samples = Float32Array.from({ length: 4 * RATE }, (_, i) => sound(i / RATE));
  writeFileSync(join(music.folder, 'loop.wav'), encodeWav(samples, { sampleRate: RATE, channels: 1 }));
  const tempo = (bpm: number): Command => ({ cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm }] });
  await music.edit(
    { cmd: 'removeTrack', trackId: 'flute' },
    tempo(120),
    { cmd: 'addTrack', track: { id: 'loop', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'loop', id: 'clip', startTick: 0, path: 'loop.wav' },
  );
  const args = { clipId: 'clip', stretch: true, writeClip: true, ...how };
  // Slicing happens while the tempo is still 120, so each slice's beats are fixed before the tempo
  // moves.
  await music.call('project.tool', { name: 'tessik_slice_audio', args });
  const heard: Float32Array[] = [];
  for (const bpm of tempi) {
    // The source track is muted, so the mix holds the notes of the slices and not the clip itself.
    await music.edit(tempo(bpm), { cmd: 'setStrip', stripId: 'loop', mute: true });
    const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, `${bpm}.wav`) });
    heard.push((await decodeWhole(path)).channelData[0]);
  }
  return heard;
}

const highest = (samples: Float32Array) => samples.reduce((most, one) => Math.max(most, Math.abs(one)), 0);

test('slices are heard on their beat at any tempo', async () => {
  const tempi = [60, 97, 120, 171, 240];
  let noise = 1;
  const hits = (second: number) => {
    const since = second % 0.5;
    // A generator with a fixed seed gives the same noise in each run. Its values stay between 1
    // and 2,147,483,646, so the term below lies between -1 and 1.
    noise = (noise * 16_807) % 2_147_483_647;
    return (
      0.5 * Math.sin(2 * Math.PI * 60 * since) * Math.exp(-since * 15) +
      0.4 * (noise / 2 ** 30 - 1) * Math.exp(-since * 60)
    );
  };
  const heard = await slicedAt(hits, tempi, { by: 'transient' });
  for (const [index, sound] of heard.entries())
    for (let beat = 1; beat < 8; beat++) {
      // Beat 2 at 60 belongs at sample 2 * 60 * 48,000 / 60 = 96,000.
      const wanted = Math.round((beat * 60 * RATE) / tempi[index]);
      const loud = highest(sound.subarray(wanted, wanted + 500));
      // The search begins about 42 ms early, to catch a hit that comes too soon. If nothing is
      // loud enough, `findIndex` gives -1 and the check fails as well.
      const before = wanted - 2000;
      const first = before + sound.subarray(before).findIndex((one) => Math.abs(one) > 0.3 * loud);
      expect(Math.abs(first - wanted) / RATE, `beat ${beat} at ${tempi[index]}`).toBeLessThan(0.002);
    }
}, 120_000);

test('a held tone that is sliced goes on without a click, at its own pitch', async () => {
  const tempi = [60, 97, 120, 240];
  const heard = await slicedAt((second) => 0.4 * Math.sin(2 * Math.PI * 220 * second), tempi, {
    by: 'beat',
    gridDivision: 2,
  });
  for (const [index, sound] of heard.entries()) {
    // Leaves out a tenth of a second at both ends, where the tone starts and stops by design.
    const inside = sound.subarray(0.1 * RATE, ((8 * 60) / tempi[index] - 0.1) * RATE);
    const { cents } = findPitch(inside, RATE);
    // 220 Hz is MIDI note 57, hence 5700 cents. The median keeps a few stray readings from
    // deciding.
    expect(Math.abs(cents.slice().sort()[cents.length >> 1] - 5700)).toBeLessThan(3);
    // Sound that breaks off, or leaps, holds more than the tone: what is left once that is taken out.
    const turn = 2 * Math.cos((2 * Math.PI * 220) / RATE);
    // For a steady sine, each sample equals `turn` times the last one minus the one before it, so
    // the remainder is close to zero except at a break.
    const rest = inside.map((one, i) => (i < 2 ? 0 : one - turn * inside[i - 1] + inside[i - 2]));
    expect(highest(rest) / highest(inside)).toBeLessThan(0.02);
  }
}, 120_000);
