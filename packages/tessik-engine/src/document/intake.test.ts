/*
 * Drives a music engine through its calls and edits to check how files given to effects are taken
 * into a project. Each test writes its files to a temporary folder outside the project, puts one
 * on the flute's strip, then looks at the project's `audio` folder and at the exported mix. The
 * engine and that folder are made anew for each test. Within a test the steps build on each other,
 * since files are deleted along the way.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EffectNode, ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
let elsewhere: string;
beforeEach(async () => {
  music = await startMusicEngine();
  elsewhere = await mkdtemp(join(tmpdir(), 'responses-'));
});
afterEach(async () => {
  await music.stop();
  await rm(elsewhere, { recursive: true });
});

async function exported(): Promise<Float32Array> {
  // Samples are read from byte 58 on. That is no multiple of four, where a Float32Array cannot
  // begin, so the bytes are first copied into a buffer of their own.
  const options = { bitDepth: '32f' };
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'Mix.wav'), options });
  return new Float32Array(Uint8Array.from((await readFile(path)).subarray(58)).buffer);
}

test('an impulse response comes into the project’s folder, and is heard from there', async () => {
  const RATE = 48_000;
  const delay = 4800;
  const echo = join(elsewhere, 'echo.wav');
  await writeFile(
    echo,
    soundFile(0.2, (second) => (Math.round(second * RATE) === delay ? 0.5 : 0), RATE),
  );
  const response = (irPath: string, mix = 1): EffectNode => ({
    type: 'custom',
    kind: 'hal.convolutionReverb',
    irPath,
    mix,
  });
  const add = (irPath: string) =>
    music.edit({ cmd: 'addInsert', stripId: 'flute', insert: { id: 'echo', node: response(irPath) } });
  const dry = await exported();
  await add(echo);
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.strips.flute.inserts).toEqual([{ id: 'echo', node: response('audio/echo.wav') }]);
  // With the original gone, the next export can only read the project's copy.
  await rm(echo);
  const wet = await exported();
  // The mix holds two values per frame, so 4800 frames of delay are 9600 values. The odd step of
  // 997 lands on both channels in turn.
  for (let at = 0; at < dry.length - 2 * delay; at += 997) expect(wet[at + 2 * delay]).toBeCloseTo(dry[at], 3);

  // What else is set on the effect needs no file.
  await rm(join(music.folder, 'audio/echo.wav'));
  const lost = { recordings: [], instruments: [{ track: 'Flute', files: ['audio/echo.wav'] }] };
  expect(await music.call('project.missing')).toEqual(lost);
  const freezing = { name: 'tessik_freeze_track', args: { trackId: 'flute', action: 'freeze' } };
  await expect(music.call('project.tool', freezing)).rejects.toThrow('echo.wav');
  // The strip already has this path, so the edit passes without the file being looked for.
  await music.edit({
    cmd: 'updateInsert',
    stripId: 'flute',
    insertId: 'echo',
    node: response('audio/echo.wav', 0.5),
  });
  const change = (irPath: string) =>
    music.edit({ cmd: 'updateInsert', stripId: 'flute', insertId: 'echo', node: response(irPath) });
  await expect(change(echo)).rejects.toThrow('file.missing');
  const song = join(elsewhere, 'song.wav');
  await writeFile(
    song,
    soundFile(31, (second) => Math.sin(second)),
  );
  // At 31 seconds it is refused only after being copied in, so the empty folder below shows that
  // the copy was removed again.
  await expect(change(song)).rejects.toThrow('30 seconds');
  expect(await readdir(join(music.folder, 'audio'))).toEqual([]);
});

test('the model of an amp comes into the project’s folder, plays in the song, and is refused when it is damaged', async () => {
  const file = join(elsewhere, 'Half.nam');
  // One weight of 0.5 without bias halves each sample, hence the ratio of 0.5 below.
  const half = { architecture: 'Linear', config: { receptive_field: 1, bias: false }, weights: [0.5] };
  await writeFile(file, JSON.stringify(half));
  const add = (assetPath: string) =>
    music.edit({
      cmd: 'addInsert',
      stripId: 'flute',
      insert: { id: 'amp', node: { type: 'custom', kind: 'tessik.nam', assetPath } },
    });
  const loudest = (samples: Float32Array) => samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  const dry = loudest(await exported());
  await add(file);
  expect(await readdir(join(music.folder, 'audio'))).toEqual(['Half.nam']);
  expect(loudest(await exported()) / dry).toBeCloseTo(0.5, 1);

  const broken = join(elsewhere, 'Broken.nam');
  // A model without weights can't be loaded; its copy must go, while Half.nam stays.
  await writeFile(broken, JSON.stringify({ ...half, weights: [] }));
  await expect(add(broken)).rejects.toThrow('Broken.nam: The amp model is damaged');
  expect(await readdir(join(music.folder, 'audio'))).toEqual(['Half.nam']);
});
