/*
 * Runs an engine in this process, joins several clients to it through port pairs and checks that
 * what each client shows is what the engine holds. running makes the engine with a small host that
 * passes requests, replies and events on; dice and anyEdit make up edits that can be repeated. The
 * tests cover edits by two clients at once, opening a song whose notes come later, closing it
 * midway, and the playhead during playback.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Command, EngineEvent } from '@lumivane/core/music';
import { EngineClient, type ProjectClient } from '@lumivane/tessik-client/client';
import { createPortPair, type Port, type PortMessage } from '@lumivane/tessik-client/wire';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createEngine } from './index.ts';

/** The engine with a host of a few lines, which tells every client of everything. */
async function running() {
  const folder = await mkdtemp(join(tmpdir(), 'engine-clients-'));
  const ends: Port[] = [];
  // From the engine's number for a request to the client that made it and that client's own
  // number, since two clients may use the same one.
  const asked = new Map<number, { end: Port; id: number }>();
  const emit = (event: EngineEvent, bin?: Uint8Array) => {
    // Progress goes only to the client that asked, under the number it knows. Everything else, and
    // progress that nobody here asked for, goes to all.
    const { end: asker, id = 0 } = (event.ev === 'progress' && asked.get(event.id)) || {};
    if (asker) asker.post({ t: 'ev', ...event, id } as PortMessage);
    else for (const end of ends) end.post({ t: 'ev', ...event, ...(bin && { bin }) });
  };
  const engine = createEngine(
    { nativePath: '', libraryRoot: folder, idleExitMs: 60_000 },
    { emit, save: (path, content) => writeFile(path, content), cacheFolder: folder, log: () => {} },
  );
  // The engine is shut down before its folder is deleted, so that it doesn't write into a folder
  // that is gone.
  onTestFinished(async () => {
    await new Promise<void>((done) => engine.shutdown(done));
    await rm(folder, { recursive: true, force: true });
  });

  async function connect(): Promise<EngineClient> {
    const [port, end] = createPortPair();
    ends.push(end);
    end.onMessage((message) => {
      // A client says hello before it asks for anything, and attachPort needs the welcome to go
      // on.
      if (message.t === 'hello') end.post({ t: 'welcome', protocol: 1, gen: 1, engine: engine.info, clockMs: 0 });
      if (message.t !== 'req') return;
      const { id, method, params } = message;
      // Nothing to do for a subscription, since emit already tells every client.
      if (method === 'host.subscribe') end.post({ t: 'res', id, ok: true, result: {} });
      else
        asked.set(
          engine.request(method, params, (reply) => end.post({ t: 'res', id, ...reply })),
          { end, id },
        );
    });
    const client = new EngineClient({ clockResyncMs: 0 });
    await client.attachPort(port);
    return client;
  }
  return { path: join(folder, 'Song.tessik.json'), connect };
}

/** The same sequence for the same seed (mulberry32). */
function dice(seed: number) {
  let state = seed;
  const next = () => {
    // | 0 keeps the state within 32 bits, where it wraps instead of losing digits.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    // >>> 0 makes the number unsigned, so the result is at least 0 and below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  // most itself never comes up: upTo(4) gives 0 to 3. For an empty list oneOf therefore gives
  // undefined, which anyEdit catches with ??.
  const upTo = (most: number) => Math.floor(next() * most);
  return { upTo, oneOf: <T>(values: readonly T[]) => values[upTo(values.length)] };
}

/** Something that a person might do with the song as this client sees it. */
function anyEdit({ mirror }: ProjectClient, { upTo, oneOf }: ReturnType<typeof dice>): Command[] {
  // In a song without clips the edit names one that doesn't exist, which the engine has to refuse.
  const clip = oneOf(mirror.list('clips')) ?? { id: 'gone', trackId: 'gone', startBar: 1, endBar: 4 };
  const clipId = clip.id;
  // Two times in three the clip's own track, otherwise any track.
  const trackId = upTo(3) ? clip.trackId : (oneOf(mirror.trackOrder()) ?? 'gone');
  // One to four notes of the clip, and one time in twenty an unknown one among them.
  const noteIds = [...mirror.noteIdsOfClip(clipId).slice(0, 1 + upTo(4)), ...(upTo(20) ? [] : ['gone'])];
  const { startBar, endBar } = clip;
  // Both ends count: a clip over bars 3 to 5 gives 3, 4 or 5.
  const bar = startBar + upTo(1 + endBar - startBar);
  // From 1 to 64, so it may lie far behind the 16 bars that the song starts with.
  const free = 1 + upTo(64);
  const notes = Array.from({ length: 1 + upTo(6) }, () => ({
    onsetTickInBar: upTo(8) * 480,
    durationTicks: 240 + upTo(4) * 960,
    midiPitch: 40 + upTo(40),
  }));
  const barsAt = (barNumber: number) => [{ barNumber, notes }];
  const target = { kind: 'strip', stripId: trackId, param: 'fader_db' } as const;
  // A list of functions, so that only the chosen edit rolls its dice. Removals are held back, a
  // track one time in eight and a clip one in three, or little would be left to edit. The last one
  // joins a new title to a delete that half the time names an unknown note: a client that kept the
  // title of a refused edit would then differ from the others.
  return oneOf<() => Command[]>([
    () => [{ cmd: 'addTrack', track: { kind: 'instrument', name: `Track ${upTo(100)}` } }],
    () => [{ cmd: upTo(8) ? 'moveTrack' : 'removeTrack', trackId }],
    () => [{ cmd: 'updateTrack', trackId, name: `Track ${upTo(100)}`, role: oneOf(['bass', null]) }],
    () => [{ cmd: 'writeBarClip', trackId, startBar: free, endBar: free + upTo(3), bars: barsAt(free) }],
    () => [{ cmd: 'writeBarClip', trackId: clip.trackId, startBar, endBar, bars: barsAt(bar) }],
    () => [{ cmd: 'addNotes', trackId, startBar: bar, endBar: bar, bars: barsAt(bar) }],
    () => [{ cmd: 'moveClips', clipIds: [clipId], deltaBars: upTo(5) - 2, toTrackId: oneOf(mirror.trackOrder()) }],
    () => [{ cmd: 'duplicateClips', clipIds: [clipId], deltaBars: 1 + upTo(8) }],
    () => [{ cmd: 'splitClip', clipId, atBar: bar }],
    () => (upTo(3) ? [] : [{ cmd: 'deleteClips', clipIds: [clipId] }]),
    () => [
      { cmd: 'moveNotes', noteIds, deltaTicks: (upTo(9) - 4) * 960, deltaPitch: upTo(5) - 2, copy: upTo(2) === 0 },
    ],
    () => [{ cmd: 'setNoteProps', noteIds, velocity: 1 + upTo(127), lyric: oneOf([{ text: 'la' }, null]) }],
    () => [{ cmd: 'deleteNotes', noteIds }],
    () => [{ cmd: 'setStrip', stripId: trackId, faderDb: -upTo(30), mute: upTo(2) === 0 }],
    () => [{ cmd: 'addPoints', target, points: [{ tick: bar * 960, value: -upTo(9), interp: 'linear' }] }],
    () => [{ cmd: 'setMeters', changes: [{ bar: 1, numerator: 3 + upTo(3), denominator: 4 }] }],
    () => [
      { cmd: 'setMetadata', title: `Song ${upTo(100)}` },
      { cmd: 'deleteNotes', noteIds: upTo(2) ? noteIds : ['gone'] },
    ],
  ])();
}

const settings = { title: 'Song', bpm: 120, timeSignature: [4, 4] as [number, number], bars: 16 };

it('shows two clients the same song after a thousand edits of both at once', async () => {
  const { path, connect } = await running();
  // The third connects now but opens the song only at the end, so its mirror is loaded whole and
  // serves as the measure for the two that followed every edit.
  const [one, other, late] = await Promise.all([connect(), connect(), connect()]);
  const first = await one.createProject({ path, new: settings });
  const second = await other.openProject({ path });
  const count = { done: 0, refused: 0 };

  async function work(project: ProjectClient, seed: number): Promise<void> {
    const random = dice(seed);
    for (let n = 0; n < 500; n++) {
      // Of twelve throws 0 is a redo, 1 an undo and the rest are new edits.
      const change = random.upTo(12);
      const edit = change > 1 ? project.transact(anyEdit(project, random)) : project[change ? 'undo' : 'redo']();
      // A refusal is expected now and then, as the mirror may lag behind the other client's edits.
      // Only codes that begin like this are accepted; any other fails the test.
      const settled = edit.then(
        () => count.done++,
        (error) => {
          expect(error.code).toMatch(/^(cmd|ir|bad_request)/);
          count.refused++;
        },
      );
      // Every now and then several are under way.
      if (random.upTo(3)) await settled;
    }
  }
  await Promise.all([work(first, 1), work(second, 2)]);
  // Both mirrors must have reached this version before they are compared, or the last edits could
  // still be on their way.
  const { version } = await first.refreshInfo();
  await Promise.all([first, second].map((project) => project.whenVersion(version ?? 0)));

  // Keeps the test from passing on an empty song or on edits that were nearly all refused; there
  // are 1000 in all.
  expect(count.done).toBeGreaterThan(500);
  expect(count.refused).toBeGreaterThan(20);
  expect(first.mirror.size('notes')).toBeGreaterThan(20);
  // A resync would load the song anew and so cover up a mirror that had gone wrong.
  expect([first.resyncs, second.resyncs]).toEqual([0, 0]);
  const fresh = await late.openProject({ path });
  expect(first.mirror.toTables()).toEqual(fresh.mirror.toTables());
  expect(second.mirror.toTables()).toEqual(fresh.mirror.toTables());
  for (const { mirror } of [first, second]) {
    // Besides the tables, the lists and the lookup by bars must agree. The lookup is compared by
    // sorted ids, so its order doesn't matter.
    expect(mirror.list('notes')).toEqual(fresh.mirror.list('notes'));
    for (const track of fresh.mirror.trackOrder()) {
      const notes = mirror.notesInBars(track, 1, 999).map(({ id }) => id);
      expect(notes.toSorted()).toEqual(
        fresh.mirror
          .notesInBars(track, 1, 999)
          .map(({ id }) => id)
          .toSorted(),
      );
    }
  }
});

it.each([
  ['from its file', false, false],
  ['that another window has open', true, false],
  ['that is edited meanwhile', false, true],
])('shows the clips of a song %s before its notes are read', async (_, isOpen, isEdited) => {
  const { path, connect } = await running();
  const [one, other] = await Promise.all([connect(), connect()]);
  const first = await one.createProject({ path, new: settings });
  // The lyric holds a line break and a brace, so that text which looks like the end of a block
  // stands inside a note.
  const notes = [{ onsetTickInBar: 0, durationTicks: 960, midiPitch: 60, lyric: { text: '\n}' } }];
  await first.transact([
    { cmd: 'addTrack', track: { id: 'lead', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'lead', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes }] },
  ]);
  // Once closed, the song has to be read from its file by the second client.
  if (!isOpen) await one.call('project.close', { project: first.handle });

  const early: object[] = [];
  const refused: Promise<unknown>[] = [];
  const edit: Command = { cmd: 'addNotes', trackId: 'lead', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes }] };
  const heard = vi.fn();
  // Runs while openProject is still under way: the clips are there, the notes are not, and an edit
  // through the song is refused.
  const project = await other.openProject({ path }, (song) => {
    const { mirror, status } = song;
    early.push({ status, notes: mirror.size('notes'), clips: mirror.list('clips') });
    mirror.subscribeBars('lead', 1, 1, heard);
    refused.push(song.transact([edit]).catch(({ code }) => code));
    // Goes straight to the engine, past the client's own check, so this note is added before the
    // others have arrived. It must show up exactly once, hence two notes at the end.
    if (isEdited) void one.call('project.transact', { project: song.handle, commands: [edit] });
  });
  // A single entry also shows that the callback ran once.
  expect(early).toEqual([{ status: 'resyncing', notes: 0, clips: project.mirror.list('clips') }]);
  expect([project.status, project.mirror.size('notes')]).toEqual(['ready', isEdited ? 2 : 1]);
  expect(project.mirror.notesInBars('lead', 1, 1)).toHaveLength(isEdited ? 2 : 1);
  // The subscription was made before there were notes, and their arrival has to set it off.
  expect(heard).toHaveBeenCalled();
  expect(await Promise.all(refused)).toEqual(['project.version_conflict']);
  const fresh = await (await connect()).openProject({ path });
  expect(project.mirror.toTables()).toEqual(fresh.mirror.toTables());
});

it.each<[string, (song: ProjectClient) => unknown]>([
  ['as soon as it is shown', (song) => song.close()],
  [
    'while its notes are on their way',
    (song) => {
      // finally passes the snapshot on only after the close, so openProject gets notes for a song
      // that is already closed.
      const ask = song.notesSnapshot;
      song.notesSnapshot = () => ask().finally(() => song.close());
    },
  ],
])('closes a song %s, without an error', async (_, close) => {
  const { path, connect } = await running();
  const [one, other] = await Promise.all([connect(), connect()]);
  const { handle } = await one.createProject({ path, new: settings });
  // Has to resolve although the song was closed on the way; a rejection would fail the test here.
  const project = await other.openProject({ path }, close);
  expect(project.status).toBe('closed');
  // Asked by the client that made the song, so the close is seen to reach the engine. Polled, as
  // it may take effect a little later.
  const ask = () => one.call('project.info', { project: handle }).catch(({ code }) => code);
  await expect.poll(ask).toBe('project.not_open');
});

it('moves the playhead of its clients from the first sound on, and their meters with it', async () => {
  // Set before the engine is made, and taken back afterwards so that other tests don't see it.
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { path, connect } = await running();
  const project = await (await connect()).createProject({ path, new: settings });
  // 3840 ticks are the whole bar, two seconds at 120 beats a minute.
  const notes = [{ onsetTickInBar: 0, durationTicks: 3840, midiPitch: 60 }];
  await project.transact([
    { cmd: 'addTrack', track: { id: 'lead', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 'lead', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes }] },
  ]);
  await project.startAudio();
  await project.play();
  const shown = [0];
  // Every look at the playhead is kept, not just the last, so that jumps on the way can be found.
  await vi.waitUntil(
    () => {
      shown.push(project.playhead.read().sample);
      return shown.at(-1)! > 24_000;
    },
    { timeout: 20_000, interval: 5 },
  );
  // A busy machine may hold the sound up for a moment.
  const stepsBack = shown.map((sample, at) => (shown[at - 1] ?? 0) - sample);
  // A step is positive where the playhead went back: 500 and then 300 gives 200. The first entry
  // has none before it and gives 0.
  expect(Math.max(...stepsBack)).toBeLessThan(12_000);
  expect(project.playhead.read().tick).toBeGreaterThan(900);
  // Above -60 dB means that sound has come through the track, not just that time has passed.
  expect(project.meters.read('lead').holdDb[0]).toBeGreaterThan(-60);
});
