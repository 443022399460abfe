/*
 * Drives a whole engine through its requests, with real files in a temporary folder that each test
 * gets for itself. `start` makes the engine and two ways to talk to it: `ask` hands back any
 * reply, for tests that expect a refusal, and `call` throws on one and returns the bare result.
 * What is written to disk or opened by a second engine is looked at only after `stop` has been
 * awaited. The tests follow a song from its making to its reopening, then the tools of agents, the
 * places they may name, and sound that is copied in.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type {
  EngineEvent,
  HistoryItem,
  OpenProject,
  ProjectSnapshot,
  Reply,
  RowName,
  ToolSpecs,
  Transacted,
} from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createEngine } from './index.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'engine-'));
});
// The promise is returned so that the runner waits for the removal before the next test begins.
afterEach(() => rm(folder, { recursive: true, force: true }));

function start(lang: 'zh' | 'en' = 'en') {
  const events: EngineEvent[] = [];
  const engine = createEngine(
    { nativePath: '', libraryRoot: join(folder, 'sounds'), idleExitMs: 60_000, lang },
    {
      emit: (event) => events.push(event),
      // Saving writes straight to the given path, so the tests can read the project file with
      // plain file calls.
      save: (path, content) => writeFile(path, content),
      cacheFolder: folder,
      log: () => undefined,
    },
  );
  // A refusal resolves the promise as well, since it is an ordinary reply. The handle that
  // `request` returns is dropped here.
  const ask = (method: string, params: object = {}) =>
    new Promise<Reply>((resolve) => void engine.request(method, params, resolve));
  // An unexpected refusal ends the test with its code and message rather than with a missing
  // property further on.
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
  // The ending in mixed case has to be accepted both when the song is created and when it is
  // opened.
  const path = join(folder, 'Rain.Tessik.JSON');
  const { project } = await first.call<OpenProject>('project.create', { path, new: song });
  // The second command names the track by the id that the first one gives it, so commands of one
  // transaction must see what those before them did.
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
  // There is one output for each command, so [1] belongs to the clip: the clip row comes first,
  // then its note.
  expect(done.commit?.outputs[1].created.map((row) => row.table)).toEqual(['clips', 'notes']);
  const before = await first.call<ProjectSnapshot>('project.snapshot', { project });
  await first.stop();

  const second = start();
  const opened = await second.call<OpenProject>('project.open', { path });
  // The first engine made the only edit, so `canUndo` shows that the history came back from the
  // file along with the tables.
  expect(opened).toMatchObject({ title: 'Rain', canUndo: true });
  const after = await second.call<ProjectSnapshot>('project.snapshot', { project: opened.project });
  expect(after.tables).toEqual(before.tables);
  await second.call('project.undo', { project: opened.project });
  await second.stop();
  // The undo was made in the second engine, on an edit of the first, and must have reached the
  // file by the time that engine has stopped.
  expect(JSON.parse(await readFile(path, 'utf8')).tables.notes).toEqual({});
});

test('every request is answered once, after it was made, and unknown ones by name', async () => {
  const { engine, ask, stop } = start();
  const answers: Reply[] = [];
  // The handle is there at once, but the answer must not arrive inside the call: a caller could
  // otherwise be answered before it knows its handle.
  const handle = engine.request('host.ping', {}, (answer) => answers.push(answer));
  expect(answers).toEqual([]);
  expect(handle).toBeGreaterThan(0);
  expect(await ask('project.fly')).toMatchObject({
    ok: false,
    error: { code: 'bad_request', message: 'unknown method: project.fly' },
  });
  // The ping was asked before the unknown method, so by now its answer must be there, and exactly
  // once.
  expect(answers).toHaveLength(1);
  expect(await ask('project.snapshot', { project: 'p9' })).toMatchObject({ error: { code: 'project.not_open' } });
  expect(engine.info.methods).toContain('project.transact');
  await stop();
  // A stopped engine still answers. If it kept silent, the promise in `ask` would never settle and
  // the test would hang.
  expect(await ask('project.snapshot', { project: 'p9' })).toMatchObject({ error: { code: 'cancelled' } });
});

test('agents get every tool with its description, and see and edit the song as one step of undo', async () => {
  const { engine, call, stop } = start();
  const path = join(folder, 'Rain.tessik.json');
  const { project } = await call<OpenProject>('project.create', { path, new: song });
  const { tools, categories } = await call<ToolSpecs>('engine.toolSpecs');
  expect(tools.map((tool) => tool.name)).toEqual(engine.info.tools);
  // A tool in two categories or in none breaks this equality, as the flattened lists must match
  // the names one to one.
  expect(Object.values(categories).flat().sort()).toEqual([...(engine.info.tools ?? [])].sort());

  const tool = (name: string, args: object) =>
    call<Record<string, unknown>>('project.tool', { project, name, args, actor: 'agent:7' });
  const outline = await tool('tessik_set_blueprint', {
    bpm: 100,
    totalBars: 16,
    sections: [{ type: 'verse', startBar: 1, endBar: 8 }],
    tracks: [{ name: 'Bass\nline', kind: 'instrument' }],
  });
  const [track] = (outline.created as RowName[]).filter((row) => row.table === 'tracks');
  const notes = [0, 960, 1920].map((onsetTickInBar) => ({ onsetTickInBar, durationTicks: 960, midiPitch: 40 }));
  const bars = [{ barNumber: 2, notes }];
  const clip = { trackId: track.id, startBar: 1, endBar: 2, bars };
  expect(await tool('tessik_write_bar_clip', clip)).toMatchObject({ clipId: expect.any(String), issues: [] });
  const { text } = await tool('tessik_get_ir_view', { scope: { trackIds: [track.id] } });
  // The line break in the track's name appears as a backslash and an n, so a name can't start a
  // line of its own in the view.
  expect(text).toContain('"Bass\\nline", instrument');
  // Bar 2, onset 0 and length 960, then pitch 40 as E2 (with 60 as C4). The notes were written
  // without a velocity and show 100.
  expect(text).toContain('2: 0+960 E2 v100 #');

  const { tables } = await call<ProjectSnapshot>('project.snapshot', { project });
  const noteIds = Object.keys(tables.notes);
  expect(await tool('tessik_humanize', { noteIds, seed: 3 })).toMatchObject({ changed: 3 });
  const shaped = await tool('tessik_shape_expression', { trackId: track.id, ops: [{ op: 'vibrato' }] });
  expect(shaped).toMatchObject({
    planned: [{ op: 'vibrato', skipped: [] }],
    written: [{ points: expect.any(Number) }],
  });
  await tool('tessik_edit', { commands: [{ cmd: 'setStrip', stripId: track.id, mute: true }] });
  const chain = { tool: 'master_chain', bassMonoBelowHz: 120, glue: false };
  await tool('tessik_mix_tool', { ...chain, ceilingDb: -3 });
  // Arrays must match in length too, so the second call has to leave two inserts, with the limiter
  // at the new -1, and not add another pair to those of the first.
  expect(await tool('tessik_mix_tool', { ...chain, ceilingDb: -1 })).toMatchObject({
    inserts: [{ node: { type: 'bassMono' } }, { node: { kind: 'limiter', thresholdDb: -1 } }],
  });

  const { items } = await call<{ items: HistoryItem[] }>('project.history', { project });
  // All the edits since the outline were made by the same agent and stand in the history as one
  // item, which keeps the label of the first. That is why the single undo below removes even the
  // track.
  expect(items).toEqual([expect.objectContaining({ label: 'Song outline', actor: { kind: 'agent', user: '7' } })]);
  await call('project.undo', { project });
  expect((await call<ProjectSnapshot>('project.snapshot', { project })).tables.tracks).toEqual({});
  await stop();
});

test('an agent names no file outside of the project, in no command and by no link', async () => {
  const { ask, call, stop } = start();
  const path = join(folder, 'song', 'Rain.tessik.json');
  // The song gets a folder of its own, so that the temporary folder above it counts as outside.
  await mkdir(join(folder, 'song'));
  await writeFile(join(folder, 'secret.wav'), '');
  // By its spelling a path through this link stays in the project; only following the link shows
  // that it leads out.
  await symlink(folder, join(folder, 'song', 'link'));
  const { project } = await call<OpenProject>('project.create', { path, new: song });
  await call('project.transact', { project, commands: [{ cmd: 'addTrack', track: { id: 'a', kind: 'audio' } }] });
  const sound = (file: string, actor: string) =>
    ask('project.transact', {
      project,
      actor,
      commands: [{ cmd: 'addAudioClip', trackId: 'a', startTick: 0, path: file, sampleRate: 48_000, lengthSamples: 9 }],
    });
  // The three ways out: an absolute path, a step up, and a link that lies inside.
  for (const file of ['/etc/passwd', '../secret.wav', 'link/secret.wav'])
    expect(await sound(file, 'agent:1'), file).toMatchObject({ error: { code: 'path.refused' } });
  // The very path that was refused to the agent is accepted from a person.
  expect(await sound('../secret.wav', 'human')).toMatchObject({ ok: true });
  // Nothing was written at this path: the place decides, not whether the file is there.
  expect(await sound('audio/new.wav', 'agent:1')).toMatchObject({ ok: true });
  const edit = (command: object) =>
    ask('project.tool', { project, name: 'tessik_edit', args: { commands: [command] }, actor: 'agent:1' });
  // The path sits in a field of a custom node, so nested values of a command have to be looked at
  // as well.
  const ir = { type: 'custom', kind: 'tessik.cabSim', irPath: '/etc/passwd' };
  expect(await edit({ cmd: 'addInsert', stripId: 'a', insert: { node: ir } })).toMatchObject({
    error: { code: 'path.refused' },
  });
  // With a `packId` the asset is looked for in the sound library, without one in the project's
  // folder.
  const playing = (asset: object) =>
    edit({ cmd: 'addTrack', track: { kind: 'instrument', instrument: { engine: 'one_shot', asset } } });
  // The name of a pack is no way out of the sound library.
  for (const packId of ['..', '../..', 'Strings/../..'])
    expect(await playing({ packId, path: 'secret.wav' }), packId).toMatchObject({ ok: false });
  expect(await playing({ packId: 'Strings', path: 'violin.wav' })).toMatchObject({ ok: true });
  await writeFile(join(folder, 'song', 'own.sfz'), '<region> sample=own.wav');
  // The instrument lies inside the project, but the sample it names does not, so the text of the
  // file has to be read before it is accepted.
  await writeFile(join(folder, 'song', 'stray.sfz'), '<region> sample=../secret.wav');
  expect(await playing({ path: 'own.sfz' })).toMatchObject({ ok: true });
  expect(await playing({ path: 'stray.sfz' })).toMatchObject({ error: { code: 'path.refused' } });
  await writeFile(join(folder, 'token.txt'), 'hunter2');
  await writeFile(join(folder, 'song', 'curious.sfz'), '<region> sample=/#include "../token.txt"');
  const refused = await playing({ path: 'curious.sfz' });
  expect(refused).toMatchObject({ error: { code: 'path.refused' } });
  // The refusal may tell which file was refused but must not carry text from the one it includes.
  expect(JSON.stringify(refused)).not.toContain('hunter2');
  // The export below names no place to write to, so the default folder is what counts, and here
  // that is a link to the outside.
  await symlink(folder, join(folder, 'song', 'exports'));
  const master = { name: 'tessik_export_master', args: { preset: 'custom', custom: { outputs: [{ format: 'wav' }] } } };
  expect(await ask('project.tool', { project, ...master, actor: 'agent:1' })).toMatchObject({
    error: { code: 'path.refused' },
  });
  // Whose voice it is, and that it may be used, only the user can say.
  const voiceConversion = { model: 'voice', consent: true };
  expect(await edit({ cmd: 'updateTrack', trackId: 'a', voiceConversion })).toMatchObject({
    error: { code: 'flow.user_only' },
  });
  expect(await edit({ cmd: 'setTrackRecord', trackId: 'a', monitor: 'fx' })).toMatchObject({
    error: { code: 'flow.user_only' },
  });
  await stop();
});

/** A second of a tone, mono, 16 bit. */
function tone(sampleRate: number): Uint8Array {
  // A header of 44 bytes and two bytes for each sample: 88,244 bytes at 44,100 Hz. The RIFF size
  // leaves out the first eight, which makes 88,236.
  const data = Buffer.alloc(44 + sampleRate * 2);
  data.write('RIFF', 0);
  data.writeUInt32LE(data.length - 8, 4);
  data.write('WAVEfmt ', 8);
  // The 32 bit fields: length of the format chunk, sample rate, bytes per second and bytes of
  // sound. The last two are equal because the sound lasts one second.
  for (const [at, value] of [
    [16, 16],
    [24, sampleRate],
    [28, sampleRate * 2],
    [40, sampleRate * 2],
  ])
    data.writeUInt32LE(value, at);
  // The 16 bit fields: plain PCM, one channel, two bytes per frame, 16 bits per sample.
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ])
    data.writeUInt16LE(value, at);
  data.write('data', 36);
  // A tenth of a radian per sample makes a wave of about 63 samples, some 700 Hz at 44,100; the
  // peak of 9000 stays well inside 16 bits.
  for (let i = 0; i < sampleRate; i++) data.writeInt16LE(Math.round(9000 * Math.sin(i / 10)), 44 + i * 2);
  return data;
}

test('dropped sound is copied into the project once, and lies there with its own length', async () => {
  const { ask, call, stop } = start();
  await mkdir(join(folder, 'song'));
  const { project } = await call<OpenProject>('project.create', {
    path: join(folder, 'song', 'Rain.tessik.json'),
    new: song,
  });
  const dropped = join(folder, 'rain.wav');
  // The source is read-only, and its copy must not be: the mode is checked further down.
  await writeFile(dropped, tone(44_100), { mode: 0o444 });
  await writeFile(join(folder, 'text.wav'), 'no sound');
  await call('project.transact', { project, commands: [{ cmd: 'addTrack', track: { id: 'a', kind: 'audio' } }] });
  // Neither sample rate nor length is given, so the engine has to take both from the file itself.
  const drop = (path: string, actor = 'human') =>
    ask('project.transact', { project, actor, commands: [{ cmd: 'addAudioClip', trackId: 'a', startTick: 0, path }] });
  expect(await drop(dropped)).toMatchObject({ ok: true });
  expect(await drop(dropped)).toMatchObject({ ok: true });
  expect(await drop(dropped, 'agent:1')).toMatchObject({ error: { code: 'path.refused' } });
  expect(await drop(join(folder, 'text.wav'))).toMatchObject({ error: { code: 'file.format' } });
  expect(await drop(join(folder, 'gone.wav'))).toMatchObject({ error: { code: 'file.missing' } });
  // One file after two drops of the same sound, and nothing left behind by the drops that were
  // refused.
  expect((await readdir(join(folder, 'song', 'audio'))).sort()).toEqual(['rain.wav']);
  // Else nobody but root could flush the copy.
  expect((await stat(join(folder, 'song/audio/rain.wav'))).mode & 0o200).toBe(0o200);
  const { tables } = await call<ProjectSnapshot>('project.snapshot', { project });
  const [first, second] = Object.values(tables.audioClips);
  expect(first.source.path).toBe('audio/rain.wav');
  // Samples divided by their rate give seconds, 44,100 / 44,100 = 1, whatever rate the copy has.
  expect(first.lengthSamples / first.source.sampleRate).toBeCloseTo(1, 3);
  expect(second.source).toEqual(first.source);
  await stop();
});
