import { execFileSync } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Command, OpenProject, Reply } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { createEngine } from '../index.ts';
import { pitchAt } from './listen.ts';

const SCALE = [60, 62, 64, 65, 67, 69, 71, 72];

let folder: string;
let call: <T>(method: string, params: object) => Promise<T>;
let stop: () => Promise<void>;
let project: string;
const edit = (...commands: Command[]) => call('project.transact', { project, commands });

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'delivery-'));
  const engine = createEngine(
    { nativePath: '', libraryRoot: join(folder, 'sounds'), idleExitMs: 60_000, lang: 'en' },
    { emit: () => undefined, save: writeFile, cacheFolder: folder, log: console.error },
  );
  call = async <T>(method: string, params: object) => {
    const reply = await new Promise<Reply>((done) => engine.request(method, params, done));
    if (!reply.ok) throw new Error(`${reply.error.code}: ${reply.error.message}`);
    return reply.result as T;
  };
  stop = () => new Promise((done) => engine.shutdown(done));
  const path = join(folder, 'Scale.tessik.json');
  const fresh = { title: 'Scale', bpm: 150, timeSignature: [4, 4], bars: 2 };
  project = (await call<OpenProject>('project.create', { path, new: fresh })).project;
  const bar = (barNumber: number) => ({
    barNumber,
    notes: SCALE.slice((barNumber - 1) * 4, barNumber * 4).map((midiPitch, beat) => ({
      onsetTickInBar: beat * 960,
      durationTicks: 900,
      midiPitch,
    })),
  });
  await edit(
    {
      cmd: 'addTrack',
      track: { id: 'flute', name: 'Flute', kind: 'instrument', instrument: { engine: 'synth', program: 73 } },
    },
    { cmd: 'writeBarClip', trackId: 'flute', startBar: 1, endBar: 2, bars: [bar(1), bar(2)] },
  );
});

afterEach(async () => {
  await stop();
  await rm(folder, { recursive: true, force: true });
});

async function exportMix(options = {}) {
  const { path } = await call<{ path: string }>('export.mix', { project, path: join(folder, 'Scale.wav'), options });
  const bytes = await readFile(path);
  const samples = new Float32Array(bytes.buffer.slice(bytes.byteOffset + 58, bytes.byteOffset + bytes.length));
  return { path, bytes, samples };
}

test('what was written is heard in the exported file, at its pitch and its time', async () => {
  const { samples, path } = await exportMix({ bitDepth: '32f' });
  const pitches = SCALE.map((_, beat) => Math.round(pitchAt(samples, 48_000, beat * 0.4 + 0.15)));
  expect(pitches).toEqual(SCALE);
  expect(path).toBe(join(folder, 'Scale.wav'));

  // A second export leaves the first alone; a muted track is silent in it.
  await edit({ cmd: 'setStrip', stripId: 'flute', mute: true });
  const silent = await exportMix({ bitDepth: '32f' });
  expect(silent.path).toBe(join(folder, 'Scale (2).wav'));
  expect(silent.samples.every((sample) => sample === 0)).toBe(true);
});

test('a MIDI file has the notes, the tempo and the instrument', async (test) => {
  const midicsv = needPeer(test, 'midicsv');
  const { path } = await call<{ path: string }>('export.midi', { project, path: join(folder, 'Scale.mid') });
  const lines = execFileSync(midicsv, [path], { encoding: 'utf8' }).split('\n');
  expect(lines).toContain('1, 0, Tempo, 400000');
  expect(lines).toContain('2, 0, Program_c, 0, 73');
  const notes = lines.filter((line) => /Note_on_c.*, [1-9]\d*$/.test(line));
  expect(notes.map((line) => Number(line.split(', ')[4]))).toEqual(SCALE);
});
