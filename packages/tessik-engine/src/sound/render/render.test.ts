/*
 * Renders songs to real files in a temporary folder and checks what `render` promises: that
 * splitting the work among threads doesn't change the sound, and that a failed write reaches the
 * caller with its error code.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Insert, StripRow } from '@lumivane/core/music';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Planner } from '../plan/index.ts';
import { type TestTrack, testSong } from '../test-song.ts';
import { render } from './index.ts';
import { sharesOf } from './shares.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'render-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('several threads make the same sound as one', async () => {
  // Makes `t1` depend on the sound of `t0`, so the two can't be rendered without regard to each
  // other.
  const ducking: Insert = {
    id: 'duck',
    node: { type: 'dynamics', kind: 'compressor', thresholdDb: -40 },
    sidechain: { strip: 't0', tap: 'post' },
  };
  const strips: StripRow[] = [
    { id: 'hall', kind: 'aux', faderDb: -3, inserts: [{ id: 'r', node: { type: 'reverb', seconds: 1, mix: 1 } }] },
    { id: 'band', kind: 'aux', faderDb: 0, output: 'master' },
  ];
  // Odd tracks go through `band` and even ones straight to the master, while all send to `hall`,
  // so sums have to be joined at several places. Pan runs from -0.8 to 0.8.
  const tracks = Array.from({ length: 9 }, (_, track): TestTrack => {
    const strip: Partial<StripRow> = {
      pan: (track - 4) / 5,
      output: track % 2 ? { bus: 'band' } : 'master',
      sends: [{ id: 's', bus: 'hall', levelDb: -6 }],
      mute: track === 5,
      ...(track === 1 && { inserts: [ducking] }),
    };
    const notes = Array.from({ length: 30 }, (_, i): [number, number, number] => [
      i * 2 + track / 9,
      1,
      50 + track + (i % 5),
    ]);
    return { id: `t${track}`, instrument: { engine: 'synth', program: track * 9 }, notes, strip };
  });
  const plan = new Planner().plan(testSong({ bars: 22, tracks, strips })).song;
  const sound = async (name: string, cores: number) => {
    const file = join(folder, name);
    const outputs = [
      { strip: 'master', tap: 'post' as const, file, measure: true },
      { strip: 't3', tap: 'pre' as const, file: `${file}-stem`, throughMaster: true },
    ];
    const job = { plan, from: 0, to: plan.end, tailSeconds: 5, outputs };
    // Makes sure that four cores really split this job; otherwise the test would compare one
    // thread with itself.
    expect(sharesOf(job, cores).length > 1).toBe(cores > 1);
    const { loudness } = await render(job, { signal: new AbortController().signal, progress: () => undefined, cores });
    // Copying gives the bytes a buffer of their own, since a Node `Buffer` may be a window into a
    // larger one.
    const read = (path: string) => new Float32Array(new Uint8Array(readFileSync(path)).buffer);
    return { mix: read(file), stem: read(`${file}-stem`), loudness: loudness[0]!.integrated };
  };
  const one = await sound('one', 1);
  const several = await sound('several', 4);
  expect(several.loudness).toBeCloseTo(one.loudness, 3);
  // Two silent renders would agree as well, so this asks for audible sound.
  expect(one.loudness).toBeGreaterThan(-40);
  for (const part of ['mix', 'stem'] as const) {
    // Two floats a frame, up to the song's end; the tail isn't compared.
    const length = plan.end * 2;
    let worst = 0;
    for (let i = 0; i < length; i++) worst = Math.max(worst, Math.abs(one[part][i] - several[part][i]));
    // Adding floats in another order rounds differently, so exact equality can't be asked for.
    expect(worst).toBeLessThan(1e-5);
  }
});

test.runIf(process.platform === 'linux')('a full disk is told as one', async () => {
  const plan = new Planner().plan(testSong({ bars: 1, tracks: [] })).song;
  // On Linux, writes to this device fail with `ENOSPC`, so even a song without tracks meets a full
  // disk.
  const outputs = [{ strip: 'master', tap: 'post' as const, file: '/dev/full' }];
  const rendered = render(
    { plan, from: 0, to: plan.end, tailSeconds: 0, outputs },
    { signal: new AbortController().signal, progress: () => undefined },
  );
  await expect(rendered).rejects.toMatchObject({ code: 'ENOSPC' });
});
