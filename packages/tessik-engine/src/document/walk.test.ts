/*
 * Walks one song through a thousand random edits, tool calls, undos and redos for each seed, while
 * a second copy of its tables has to stay equal to it. Ids are drawn from the tables as they stand
 * at that step, so commands often fit the song, and those that don't are refused and noted by
 * code. After the walk the tables must survive a trip through the project file and the history one
 * through JSON. At last everything is undone and redone, and the song must come out the same.
 */
import type { Command, MixerOperation, SectionType, Tables } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import type { Context, Tool } from '../engine/index.ts';
import { randomFrom } from '../signal/index.ts';
import { makeSinging } from '../singer/index.ts';
import { readProject, writeProject } from './file.ts';
import { History } from './history.ts';
import { Store } from './store.ts';
import { editElsewhere, songWith } from './testing.ts';
import { documentTools } from './tools/index.ts';

/** Any command, more or less sensible, on what the song holds just now. */
function anyCommand(tables: Tables, random: () => number): Command {
  // Whole numbers from 0 up to but not including the end; `from` likewise leaves out its end, so
  // from(1, 4) gives 1, 2 or 3.
  const upTo = (end: number) => Math.floor(random() * end);
  const from = (start: number, end: number) => start + upTo(end - start);
  // An empty list gives undefined here in spite of the type, since upTo(0) is 0 and there is no
  // first entry. Whoever draws from a list that may be empty needs a fallback, such as the 'none'
  // below.
  const any = <T>(list: readonly T[]): T => list[upTo(list.length)];
  const idOf = (table: keyof Tables) => any(Object.keys(tables[table])) ?? 'none';
  // One to three ids, and the same one may come twice, so commands also meet duplicates in their
  // lists.
  const some = (table: keyof Tables) => Array.from({ length: from(1, 4) }, () => idOf(table));
  const startBar = from(1, 20);
  const note = () => ({ onsetTickInBar: upTo(3000), durationTicks: from(1, 900), midiPitch: upTo(128) });
  // Between none and four notes, which may overlap or share an onset.
  const bars = [{ barNumber: startBar, notes: Array.from({ length: upTo(5) }, note) }];
  const clips = { clipIds: some('clips'), deltaBars: from(-6, 7) };
  const param = any(['fader_db', 'pan', 'mute'] as const);
  const target = { kind: 'strip', stripId: idOf('strips'), param } as const;
  // The ticks come in no order and may repeat, so a lane gets its points unsorted.
  const points = Array.from({ length: from(1, 5) }, () => ({
    tick: upTo(40_000),
    value: random() * 8 - 4,
    interp: any(['gap', 'step', 'linear', 'smooth'] as const),
  }));
  // Ids come from pools of three, so later draws change a group or folder made earlier. A folder
  // may be given itself as its parent, or one that doesn't exist.
  const op = any<MixerOperation>([
    { op: 'setGroup', id: `g${upTo(3)}`, members: some('strips') },
    { op: 'setFolder', id: `f${upTo(3)}`, members: some('tracks'), parent: any([null, 'f0', 'f1']) },
    { op: 'setRecordArm', stripId: idOf('tracks'), on: random() < 0.5 },
    { op: 'setAutomationFollowsClips', on: random() < 0.7 },
    { op: 'setFrozen', stripId: idOf('tracks'), path: random() < 0.2 ? 'frozen.wav' : null },
  ]);
  // All candidates are built before one is picked. Removing a track is among them in only about a
  // fifth of the calls, so that the song isn't emptied faster than it grows.
  return any<Command>([
    { cmd: 'addTrack', track: { kind: any(['audio', 'instrument', 'vocal'] as const) } },
    ...(random() < 0.2 ? [{ cmd: 'removeTrack', trackId: idOf('tracks') } as const] : []),
    { cmd: 'updateTrack', trackId: idOf('tracks'), voicing: any(['mono', 'poly'] as const) },
    { cmd: 'moveTrack', trackId: idOf('tracks'), before: idOf('tracks') },
    { cmd: 'writeBarClip', trackId: idOf('tracks'), startBar, endBar: startBar + upTo(3), bars },
    { cmd: 'writeBarClip', trackId: idOf('tracks'), startBar, endBar: startBar, motifRef: { motifId: idOf('motifs') } },
    { cmd: 'moveClips', ...clips },
    { cmd: 'duplicateClips', ...clips, toTrackId: idOf('tracks') },
    { cmd: 'splitClip', clipId: idOf('clips'), atBar: startBar },
    { cmd: 'mergeClips', clipIds: some('clips') },
    { cmd: 'deleteClips', clipIds: [idOf('clips')] },
    { cmd: 'realizeClips', clipIds: some('clips') },
    { cmd: 'addNotes', trackId: idOf('tracks'), startBar, endBar: startBar, bars },
    {
      cmd: 'moveNotes',
      noteIds: some('notes'),
      deltaTicks: from(-900, 900),
      deltaPitch: from(-5, 6),
      copy: random() < 0.3,
    },
    { cmd: 'resizeNotes', noteIds: some('notes'), edge: any(['start', 'end'] as const), deltaTicks: from(-400, 400) },
    { cmd: 'setNoteProps', noteIds: some('notes'), velocity: from(1, 128), lyric: any([null, { text: 'oh' }]) },
    { cmd: 'setNoteProps', noteIds: some('notes'), vocalMode: any([null, 'rap']), midiPitch: any([null, 60]) },
    { cmd: 'setPhonemeOverride', noteId: idOf('notes'), phonemes: ['o', 'u'], offsets: [0, upTo(300)] },
    { cmd: 'deleteNotes', noteIds: some('notes') },
    {
      cmd: 'addAudioClip',
      trackId: idOf('tracks'),
      startTick: upTo(40_000),
      path: 'a.wav',
      sampleRate: 48_000,
      lengthSamples: from(1, 500_000),
      ...(random() < 0.5 && { loopMode: { sourceBpm: 100, followTempo: true } }),
    },
    { cmd: 'updateAudioClip', audioClipId: idOf('audioClips'), startTick: upTo(40_000) },
    {
      cmd: 'updateAudioClip',
      audioClipId: idOf('audioClips'),
      takes: ['x', 'y'].map((id) => ({
        id,
        path: `${id}.wav`,
        sampleRate: 44_100,
        offsetSamples: upTo(10_000),
        lengthSamples: from(1, 500_000),
        startTick: upTo(40_000),
      })),
      comp: [
        { tick: upTo(20_000), takeId: 'x' },
        { tick: from(20_000, 40_000), takeId: 'y' },
      ],
    },
    { cmd: 'splitAudioClip', audioClipId: idOf('audioClips'), atTick: upTo(40_000) },
    { cmd: 'duplicateAudioClips', audioClipIds: some('audioClips'), deltaTicks: from(-5000, 9000) },
    {
      cmd: 'setTempo',
      points: [
        { position: { bar: startBar }, bpm: from(40, 200), curve: 'linear' },
        { position: { bar: 1 }, bpm: 90 },
      ],
    },
    { cmd: 'setMeters', changes: [{ bar: startBar, numerator: from(2, 8), denominator: 4 }] },
    { cmd: 'setTotalBars', totalBars: from(10, 40) },
    {
      cmd: 'addSection',
      section: {
        type: 'verse' as SectionType,
        startBar,
        endBar: startBar + 3,
        keySignature: { root: 'E', scale: 'minor' },
      },
    },
    { cmd: 'deleteSection', sectionId: idOf('sections') },
    {
      cmd: 'setMotif',
      motif: { events: [{ offsetTicks: 0, durationTicks: 300, scaleDegree: from(1, 9) }], lengthTicks: 300 },
    },
    { cmd: 'deleteMotif', motifId: idOf('motifs') },
    { cmd: 'setStrip', stripId: idOf('strips'), faderDb: from(-70, 12), pan: random() * 2 - 1 },
    { cmd: 'setStrip', stripId: idOf('strips'), output: any([null, { bus: idOf('strips') }]) },
    {
      cmd: 'addInsert',
      stripId: idOf('strips'),
      insert: { node: { type: 'reverb', seconds: 1 }, sidechain: { strip: idOf('strips'), tap: 'pre' } },
    },
    { cmd: 'setSend', stripId: idOf('strips'), bus: idOf('strips'), levelDb: -6, pan: 0.1 },
    { cmd: 'addBus', name: 'Bus', kind: any(['send', 'group', 'reverb'] as const) },
    { cmd: 'removeBus', stripId: idOf('strips') },
    { cmd: 'mixer', op },
    { cmd: 'addPoints', target, points },
    { cmd: 'replaceLaneRange', target, startTick: 0, endTick: 40_000, points },
    { cmd: 'deleteLane', laneId: idOf('lanes') },
  ]);
}

/**
 * The context holds nothing but `lang`, so whatever else the singing tools read from it while they
 * are made or run here is undefined.
 */
const tools = [...documentTools, ...(makeSinging({ lang: () => 'en' } as Context).tools ?? [])];

/** A tool that edits notes or the curves over them, on what the song holds just now. */
function anyTool(tables: Tables, random: () => number): [Tool, Record<string, unknown>] {
  const any = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)];
  const notes = Object.values(tables.notes);
  // Each note is taken with a chance of one in ten, so a song with few notes often gives an empty
  // list.
  const some = notes.filter(() => random() < 0.1).map(({ id }) => id);
  const sung = Object.values(tables.tracks).filter(({ kind }) => kind === 'vocal');
  const trackId = any(sung)?.id ?? 'none';
  const startBar = 1 + Math.floor(random() * 20);
  const [name, args] = any<[string, object]>([
    ['bake_pitch', { noteIds: some, clear: random() < 0.3 }],
    ['sculpt_vocal', { noteIds: some, mode: any(['normal', 'rap']), pitch: { midiPitch: 60 } }],
    [
      'sculpt_vocal',
      { noteIds: some, ops: [{ op: any(['scoop', 'fall']), cents: -200, lengthMs: 90, layered: random() < 0.5 }] },
    ],
    ['sculpt_vocal', { noteIds: some, ops: [{ op: 'vibrato', depthCents: 50, rateHz: 5, delayRatio: random() }] }],
    ['insert_breaths', { minRestMs: 50 }],
    [
      'flow_pattern',
      {
        action: 'apply',
        startBar,
        endBar: startBar + Math.floor(random() * 4),
        patternId: any(['eighths', 'sixteenths', 'laidback', 'rolls', 'triplets']),
        replace: random() < 0.6,
        groove: any(['grid', 'late', 'random']),
        pocket: Math.floor(random() * 121) - 60,
      },
    ],
    ['humanize', { noteIds: some, trackId: undefined }],
  ]);
  // The drawn arguments are spread last and win over `trackId`: humanize sets it to undefined and
  // is left with the notes alone. A name that no tool has gives undefined, and the test then fails
  // where it reads `tool.spec`.
  return [tools.find(({ spec }) => spec.name === `tessik_${name}`)!, { trackId, ...args }];
}

/** The words of a song, each with how it is to be sung. Breaths are none: rhythms bring their own. */
const wordsIn = ({ notes }: Tables) =>
  Object.values(notes).flatMap(({ id, lyric, phonemes }) =>
    lyric && lyric.text !== 'AP' ? [`${id} ${lyric.text} ${phonemes}`] : [],
  );

/** What no edit may break, and so no step that was taken back without its neighbours. */
function expectOrder({ tables, bars }: ReturnType<typeof songWith>['song']): void {
  // Sorting both sides leaves the order itself unchecked but finds an id that is missing, left
  // over or doubled. The spread makes a copy first, because sort works in place and would reorder
  // the song's own list.
  expect([...tables.project._.trackOrder].sort()).toEqual(Object.keys(tables.tracks).sort());
  for (const trackId of Object.keys(tables.tracks)) {
    const clips = Object.values(tables.clips)
      .filter((clip) => clip.trackId === trackId)
      .sort((a, b) => a.startBar - b.startBar);
    // Both ends of a clip count as its bars: after one that ends in bar 4 the next may start in
    // bar 5 at the earliest. The first clip is measured against 0, so it can't start before bar 1.
    for (const [index, clip] of clips.entries()) expect(clip.startBar).toBeGreaterThan(clips[index - 1]?.endBar ?? 0);
    expect(clips.at(-1)?.endBar ?? 0).toBeLessThanOrEqual(bars.totalBars);
  }
}

// The choices of the walk are drawn from a single source made from the seed, so the seed in the
// title tells which walk went wrong.
test.each([1, 2, 3, 4])('whatever is done, a client and the history have the same song (seed %i)', async (seed) => {
  const random = randomFrom(seed);
  const { song, copy } = songWith();
  let done = 0;
  let used = 0;
  const refusals = new Set<string>();
  for (let step = 0; step < 1000; step++) {
    // One draw settles the step: 8% undo, 4% redo, 18% a tool, 8% an edit through `editElsewhere`
    // and the remaining 62% a plain transaction.
    const kind = random();
    // Undo and redo are called without asking first whether there is anything to take back, and
    // outside of any try, so they must bear an empty history without throwing.
    if (kind < 0.08) song.undo();
    else if (kind < 0.12) {
      song.redo();
      expectOrder(song);
    } else if (kind < 0.3) {
      const [tool, args] = anyTool(song.tables, random);
      // These are strings made before the tool runs, so what it does to the tables can't change
      // them.
      const words = wordsIn(song.tables);
      const call = { actor: 'agent:a', label: 'Tool', signal: new AbortController().signal, progress: () => {} };
      try {
        await tool.run(song, args, call);
        used++;
      } catch (error) {
        refusals.add((error as { code?: string }).code ?? String(error));
      }
      const after = wordsIn(song.tables);
      // Id, text and phonemes form one string, so a note that was removed, given other words or
      // other phonemes counts as lost. New words are allowed. The check also runs after a refusal,
      // when a tool may have stopped halfway.
      const lost = words.filter((word) => !after.includes(word));
      expect(lost, `${tool.spec.name} ${JSON.stringify(args)}`).toEqual([]);
    } else
      try {
        // Both commands are drawn before either is applied, so the second may name a row that the
        // first has just removed.
        const commands = [anyCommand(song.tables, random), anyCommand(song.tables, random)];
        const actor = ['human', 'agent:a', 'agent:b'][Math.floor(random() * 3)];
        if (kind < 0.38) editElsewhere(song, ...commands);
        else song.transact(commands, { actor });
        done++;
      } catch (error) {
        // Anything else than a refusal is a fault of ours.
        refusals.add((error as { code?: string }).code ?? String(error));
      }
    // A difference between the two shows up at most 50 steps late; the comparison after the loop
    // covers the steps after 950.
    if (step % 50 === 0) expect(copy).toEqual(song.tables);
  }
  // Without these two bounds a walk in which nearly everything was refused would pass and prove
  // nothing.
  expect(done).toBeGreaterThan(100);
  expect(used).toBeGreaterThan(20);
  // Codes are matched by their beginning. An error without a code was noted as its whole text,
  // such as "TypeError: …", which fits none of these and so fails the test by name.
  expect([...refusals].filter((code) => !/^(cmd|ir|bad_request|flow.no_room|rap.need_pitch)/.test(code))).toEqual([]);
  expect(copy).toEqual(song.tables);
  // What `rowsOf` finds for a clip must agree in number with a plain count over the table, after
  // all the moves, splits and undos.
  for (const clip of Object.values(song.tables.clips))
    expect(song.rowsOf('notes', clip.id)).toHaveLength(
      Object.values(song.tables.notes).filter((note) => note.clipId === clip.id).length,
    );

  // Nothing is left without what it belongs to, and the file holds it all.
  const file = readProject(writeProject(song.tables, { fields: {}, tables: {} }));
  expect(file.damaged).toEqual([]);
  expect(file.tables).toEqual(song.tables);

  // `write` gives the members of a JSON object without its braces, so they are put around it here.
  // The store gets a clone, which keeps the second history apart from the song.
  const stored = new History();
  stored.read(JSON.parse(`{${song.history.write()}}`), new Store(structuredClone(song.tables)));
  expect(stored.items()).toEqual(song.items());

  // The walk may end with steps still undone. Going to the newest state first makes it the one
  // that the last round of redo must reach again; the clone keeps it from changing with the undos.
  while (song.flags.canRedo) song.redo();
  const newest = structuredClone(song.tables);
  while (song.flags.canUndo) {
    song.undo();
    expectOrder(song);
  }
  expect(copy).toEqual(song.tables);
  while (song.flags.canRedo) song.redo();
  expect(song.tables).toEqual(newest);
  expect(copy).toEqual(newest);
});
