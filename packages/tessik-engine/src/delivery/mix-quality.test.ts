/*
 * Checks the mix figures of the probe tool from end to end, on a running engine with synthetic
 * tones for tracks. Each tone's pitch, level and stereo relation are chosen so that the expected
 * masking, low correlation or voice level follows from them. The engine is started afresh for
 * every test, because a probe is remembered by the song: it counts as a round, and later rounds
 * are compared with earlier ones.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { encodeWav } from '../signal/index.ts';

const RATE = 48_000;
const SECONDS = 3;

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
  // This track is already in the song and would otherwise take part in the figures.
  await music.edit({ cmd: 'removeTrack', trackId: 'flute' });
});
afterEach(() => music.stop());

/** A tone with a little of its neighbourhood; `right` is what the right channel has of the left one. */
function tone(hz: number, level: number, right = 1): Float32Array {
  // Left and right samples alternate, hence twice the length.
  const samples = new Float32Array(SECONDS * RATE * 2);
  for (let at = 0; at < SECONDS * RATE; at++) {
    // The second term sways the phase seven times a second by up to 2 radians, which moves the
    // pitch by up to 14 Hz: a tone of 1000 Hz runs between 986 and 1014.
    const phase = (2 * Math.PI * hz * at) / RATE + 2 * Math.sin((2 * Math.PI * 7 * at) / RATE);
    samples[at * 2] = level * Math.sin(phase);
    // With right at -1 this side is the left one inverted, with 0.5 the same at half the level.
    samples[at * 2 + 1] = right * samples[at * 2];
  }
  return samples;
}

/**
 * Writes the samples as a WAV into the engine's folder and puts them on an audio track of their
 * own from tick 0. Fields in track are added last and so override the ones given here.
 */
async function addSound(id: string, samples: Float32Array, track: object = {}): Promise<void> {
  const path = join(music.folder, `${id}.wav`);
  await writeFile(path, encodeWav(samples, { sampleRate: RATE, channels: 2 }, { bitDepth: '32f' }));
  await music.edit({ cmd: 'addTrack', track: { id, name: id, kind: 'audio', ...track } } as Command, {
    cmd: 'addAudioClip',
    trackId: id,
    startTick: 0,
    path,
  });
}

interface Probe {
  vocalRelLu: number;
  reverbRelLu?: number;
  trackTelemetry: Record<string, { relativeToMixLu: number; relativeToMixLuDry?: number }>;
  mixQuality: {
    vocal?: { relLu: number; ok: boolean; target: { lo: number; hi: number; fromReference: boolean } };
    reverb?: { relLu: number };
    lowMono?: { sub120HzCorrelation: number };
    masking: { max: number; alerts: { victim: string; aggressor: string; centerHz: number; inBaseline: boolean }[] };
    baseline?: object;
    regressions: { metric: string; message: string }[];
    rounds: number;
  };
}
/**
 * Each call adds one to the rounds, so an extra probe within a test changes what it expects.
 */
const probe = () => music.call<Probe>('project.tool', { name: 'tessik_bounce_and_probe', args: {} });

test('a sound is covered by a louder one of its own band, and by none far away', async () => {
  // The quiet tone has a twentieth of the loud one's amplitude, 26 dB less, and lies only 50 Hz
  // away. The high one is in a distant band, so the single alert also shows that it neither covers
  // nor is covered.
  await addSound('quiet', tone(1000, 0.02));
  await addSound('loud', tone(1050, 0.4));
  await addSound('high', tone(6000, 0.05));
  const { max, alerts } = (await probe()).mixQuality.masking;
  expect(max).toBeGreaterThan(0.9);
  expect(alerts).toEqual([{ victim: 'quiet', aggressor: 'loud', barkBand: 9, centerHz: 1000, inBaseline: false }]);
});

// A right side at half the level still correlates fully: correlation follows the shape of the two
// sides, not their levels.
test.each([
  ['alike', 1, 1],
  ['turned round', -1, -1],
  ['half of one', 0.5, 1],
])('lows that are %s on both sides have a correlation of %s', async (_, right, correlation) => {
  await addSound('bass', tone(60, 0.4, right));
  // The higher tone has the opposite sign on the right, so it would pull the result the wrong way
  // if it were counted among the lows.
  await addSound('wide', tone(500, 0.4, -right));
  expect((await probe()).mixQuality.lowMono?.sub120HzCorrelation).toBeCloseTo(correlation, 1);
});

test('the voice is held against its goal without its rooms, whatever the master does', async () => {
  await addSound('voice', tone(700, 0.2), { role: 'vocal' });
  await addSound('band', tone(2000, 0.2));
  // The hall gives the voice a wet part besides its dry one. The master's fader turns the whole
  // down, which must not change how the voice stands to the mix.
  await music.edit(
    { cmd: 'addBus', id: 'hall', name: 'Hall', kind: 'reverb' },
    { cmd: 'setSend', stripId: 'voice', bus: 'hall', levelDb: 0 },
    { cmd: 'setStrip', stripId: 'master', faderDb: -12 },
  );
  const first = await probe();
  const { relativeToMixLu: wet, relativeToMixLuDry: dry } = first.trackTelemetry.voice!;
  // No goals are set yet, so the target isn't taken from a reference, and the dry figure is the
  // one compared.
  expect(first.mixQuality.vocal).toMatchObject({ relLu: dry, target: { fromReference: false } });
  expect(wet).toBeGreaterThan(dry! + 0.5);
  expect(first.mixQuality.reverb?.relLu).toBe(first.reverbRelLu);
  expect(first.mixQuality).toMatchObject({ rounds: 1, regressions: [] });

  // The dry level just measured becomes the goal, so the voice stands exactly on it until its
  // fader moves.
  await music.call('agent.stage', { args: { action: 'set_reference_goals', vocalRelLu: dry } });
  await music.edit({ cmd: 'setStrip', stripId: 'voice', faderDb: -12 });
  // With the voice 12 dB down, the second round misses the goal and also reports the change since
  // the first as a regression.
  const second = await probe();
  expect(second.mixQuality.vocal).toMatchObject({ ok: false, target: { center: dry, fromReference: true } });
  expect(second.mixQuality).toMatchObject({ rounds: 2, regressions: [{ metric: 'vocalRelLu' }] });
  // Back at the old level, the regression disappears while the count of rounds goes on.
  await music.edit({ cmd: 'setStrip', stripId: 'voice', faderDb: 0 });
  expect((await probe()).mixQuality).toMatchObject({ rounds: 3, regressions: [], vocal: { ok: true } });
});
