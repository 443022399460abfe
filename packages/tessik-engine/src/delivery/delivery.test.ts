import { execFileSync } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { pitchAt, SCALE, SCALE_BEAT, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

async function exportMix(options = {}) {
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'Scale.wav'), options });
  const bytes = await readFile(path);
  const samples = new Float32Array(bytes.buffer.slice(bytes.byteOffset + 58, bytes.byteOffset + bytes.length));
  return { path, bytes, samples };
}

test('what was written is heard in the exported file, at its pitch and its time', async () => {
  const { samples, path } = await exportMix({ bitDepth: '32f' });
  const pitches = SCALE.map((_, beat) => Math.round(pitchAt(samples, beat * SCALE_BEAT + 0.15)));
  expect(pitches).toEqual(SCALE);
  expect(path).toBe(join(music.folder, 'Scale.wav'));

  // A second export leaves the first alone; a muted track is silent in it.
  await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: true });
  const silent = await exportMix({ bitDepth: '32f' });
  expect(silent.path).toBe(join(music.folder, 'Scale (2).wav'));
  expect(silent.samples.every((sample) => sample === 0)).toBe(true);
});

test('a MIDI file has the notes, the tempo and the instrument', async (context) => {
  const midicsv = needPeer(context, 'midicsv');
  const { path } = await music.call<{ path: string }>('export.midi', { path: join(music.folder, 'Scale.mid') });
  const lines = execFileSync(midicsv, [path], { encoding: 'utf8' }).split('\n');
  expect(lines).toContain('1, 0, Tempo, 400000');
  expect(lines).toContain('2, 0, Program_c, 0, 73');
  const notes = lines.filter((line) => /Note_on_c.*, [1-9]\d*$/.test(line));
  expect(notes.map((line) => Number(line.split(', ')[4]))).toEqual(SCALE);
});
