import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent, OpenProject, ProjectSnapshot, Reply, Transacted } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createEngine } from './index.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'engine-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function start(lang: 'zh' | 'en' = 'en') {
  const events: EngineEvent[] = [];
  const engine = createEngine(
    { nativePath: '', libraryRoot: join(folder, 'sounds'), idleExitMs: 60_000, lang },
    { emit: (event) => events.push(event), save: writeFile, cacheFolder: folder, log: () => undefined },
  );
  const ask = (method: string, params: object = {}) =>
    new Promise<Reply>((resolve) => void engine.request(method, params, resolve));
  async function call<T>(method: string, params: object = {}): Promise<T> {
    const reply = await ask(method, params);
    if (!reply.ok) throw new Error(`${reply.error.code}: ${reply.error.message}`);
    return reply.result as T;
  }
  return { engine, events, ask, call, stop: () => new Promise<void>((done) => engine.shutdown(done)) };
}

const song = { title: 'Rain', bpm: 96, timeSignature: [4, 4], bars: 8 };

test('a song is made, written and there again in the next engine', async () => {
  const first = start();
  const path = join(folder, 'Rain.tessik.json');
  const { project } = await first.call<OpenProject>('project.create', { path, new: song });
  const done = await first.call<Transacted>('project.transact', {
    project,
    label: 'Melody',
    commands: [
      { cmd: 'addTrack', track: { id: 'lead', name: 'Lead', kind: 'instrument' } },
      {
        cmd: 'writeBarClip',
        trackId: 'lead',
        startBar: 1,
        endBar: 2,
        bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 0, durationTicks: 960, midiPitch: 60 }] }],
      },
    ],
  });
  expect(done.commit?.outputs[1].created.map((row) => row.table)).toEqual(['clips', 'notes']);
  const before = await first.call<ProjectSnapshot>('project.snapshot', { project });
  await first.stop();

  const second = start();
  const opened = await second.call<OpenProject>('project.open', { path });
  expect(opened).toMatchObject({ title: 'Rain', canUndo: true });
  const after = await second.call<ProjectSnapshot>('project.snapshot', { project: opened.project });
  expect(after.tables).toEqual(before.tables);
  await second.call('project.undo', { project: opened.project });
  await second.stop();
  expect(JSON.parse(await readFile(path, 'utf8')).tables.notes).toEqual({});
});

test('every request is answered once, after it was made, and unknown ones by name', async () => {
  const { engine, ask, stop } = start();
  const answers: Reply[] = [];
  const handle = engine.request('host.ping', {}, (answer) => answers.push(answer));
  expect(answers).toEqual([]);
  expect(handle).toBeGreaterThan(0);
  expect(await ask('project.fly')).toMatchObject({
    ok: false,
    error: { code: 'bad_request', message: 'unknown method: project.fly' },
  });
  expect(answers).toHaveLength(1);
  expect(await ask('project.snapshot', { project: 'p9' })).toMatchObject({ error: { code: 'project.not_open' } });
  expect(engine.info.methods).toContain('project.transact');
  await stop();
  expect(await ask('project.snapshot', { project: 'p9' })).toMatchObject({ error: { code: 'cancelled' } });
});
