/*
 * Runs the document's commands against one prepared song and checks what each does to the tables.
 * One table of cases holds a command, a look at the result and the expected value, and each case
 * also goes through undo and redo. A second table holds transactions that must be refused as a
 * whole, with their error codes. The last tests cover commands that change nothing and the wording
 * of messages about wrong arguments. Nearly all expected numbers follow from BASE, so a change
 * there reaches many cases at once.
 */
import { type Command, PROJECT_ROW, type Tables, type TessikError } from '@lumivane/core/music';
import { describe, expect, test } from 'vitest';
import { commandNames } from './commands/index.ts';
import { songWith } from './testing.ts';

/**
 * The default length is a quarter: a 4/4 bar has 3840 ticks here, so 960 is one beat. Onsets count
 * from the start of the bar and not of the song.
 */
const note = (id: string, onsetTickInBar: number, midiPitch: number, durationTicks = 960) => ({
  id,
  onsetTickInBar,
  durationTicks,
  midiPitch,
  velocity: 90,
});
/**
 * Names a lane by what it controls, so points can be added without knowing a lane's id. Adding to
 * it a second time must find the same lane, which the addPoints case checks by counting one lane.
 * The same case sends in a value of 90 and expects 12, the top of the fader's range.
 */
const level = { kind: 'strip', stripId: 'lead', param: 'fader_db' } as const;
/**
 * A single note on the first degree, which sounds as 60 in BASE. Its 480 ticks would fit into the
 * bar eight times, yet the clip that uses it is expected to hold one note only. With degree 5 the
 * note becomes 67, and in a section in D minor degree 1 becomes 62.
 */
const riff = { id: 'riff', events: [{ offsetTicks: 0, durationTicks: 480, scaleDegree: 1 }], lengthTicks: 480 };

/**
 * The parts lean on each other on purpose. The tie t1 joins n3 with the note at the start of bar
 * 2, so n3 lasts 960 + 480 = 1440 ticks and x is no note of its own. Clip m1 names a groove late
 * that is not set here: the setGroove case adds it with an offset of 24, which at strength 0.5
 * moves the note by 12. Lead and bass form a group, so a fader, mute or record arm set on lead
 * reaches bass too. The transition rise owns a1, and deleting either removes both.
 */
const BASE: Command[] = [
  { cmd: 'addTrack', track: { id: 'lead', name: 'Lead', kind: 'instrument' } },
  { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
  { cmd: 'addTrack', track: { id: 'tape', name: 'Tape', kind: 'audio' } },
  { cmd: 'addTrack', track: { id: 'bass', name: 'Bass', kind: 'instrument', voicing: 'mono' } },
  {
    cmd: 'writeBarClip',
    trackId: 'lead',
    startBar: 1,
    endBar: 2,
    clipId: 'c1',
    bars: [
      { barNumber: 1, notes: [note('n1', 0, 60), note('n2', 960, 64), { ...note('n3', 2880, 67), tie: 't1' }] },
      { barNumber: 2, notes: [{ ...note('x', 0, 67, 480), tie: 't1' }] },
    ],
  },
  { cmd: 'writeBarClip', trackId: 'lead', startBar: 3, endBar: 3, clipId: 'c2' },
  {
    cmd: 'writeBarClip',
    trackId: 'voice',
    startBar: 1,
    endBar: 1,
    clipId: 'v1',
    bars: [{ barNumber: 1, notes: [{ ...note('la', 0, 60), lyric: { text: 'la' } }] }],
  },
  { cmd: 'setPhonemeOverride', noteId: 'la', phonemes: ['l', 'ah'] },
  { cmd: 'setMotif', motif: riff },
  { cmd: 'addSection', section: { id: 'verse', type: 'verse', startBar: 1, endBar: 4 } },
  { cmd: 'setGroove', grooveId: 'even', groove: { swingPercent: 50, offsets: [] } },
  {
    cmd: 'writeBarClip',
    trackId: 'bass',
    startBar: 1,
    endBar: 1,
    clipId: 'm1',
    motifRef: { motifId: 'riff', transforms: [{ op: 'apply_groove', grooveId: 'late', strength: 0.5 }] },
  },
  {
    cmd: 'addAudioClip',
    id: 'a1',
    trackId: 'tape',
    startTick: 0,
    path: 'audio/a.wav',
    sampleRate: 48_000,
    lengthSamples: 192_000,
  },
  { cmd: 'addTransition', transition: { id: 'rise', atBar: 2, type: 'riser', audioClipId: 'a1' } },
  { cmd: 'addBus', id: 'hall', name: 'Hall', kind: 'reverb' },
  { cmd: 'addBus', id: 'drums', name: 'Drums', kind: 'group' },
  { cmd: 'setSend', stripId: 'lead', bus: 'hall', levelDb: -12, pan: 0.5 },
  { cmd: 'addInsert', stripId: 'lead', insert: { id: 'eq', node: { type: 'filter', kind: 'peak', freq: 900 } } },
  {
    cmd: 'addInsert',
    stripId: 'lead',
    insert: { id: 'comp', node: { type: 'dynamics', kind: 'compressor', thresholdDb: -20 } },
  },
  { cmd: 'mixer', op: { op: 'setGroup', id: 'band', members: ['lead', 'bass'] } },
  { cmd: 'mixer', op: { op: 'setFolder', id: 'all', members: ['lead', 'tape'] } },
  {
    cmd: 'addPoints',
    target: level,
    points: [
      { tick: 0, value: -6, interp: 'linear' },
      { tick: 960, value: 0, interp: 'step' },
    ],
  },
];

/**
 * Stand for ids that are not known until BASE has run. They are in capitals because the
 * replacement goes through the whole text of a command and must not touch names such as setLane or
 * updatePoints.
 */
const [laneId, pointId] = ['LANE', 'POINT'];

/** Lanes and their points get their ids from the engine. */
function withIds<T>(command: T, tables: Tables): T {
  // BASE automates one parameter only, so the first lane is the one meant.
  const [lane] = Object.keys(tables.lanes);
  // The point at tick 0 has the value -6, which is how the updatePoints case can tell that it
  // moved to 100 and kept its value.
  const point = Object.values(tables.controlPoints).find((one) => one.tick === 0)?.id ?? '';
  // Replacing in the JSON text reaches an id at any depth, also within edits or lists. The command
  // must therefore survive JSON: a field set to undefined would vanish and NaN would become null,
  // so commands with such values are tested outside this table.
  return JSON.parse(JSON.stringify(command).replaceAll(laneId, lane).replaceAll(pointId, point));
}

/**
 * Sorted, so that the order in which rows were added does not matter. The sort compares as text,
 * and expected lists have to follow that: 100 would come before 60. A clip that is gone, or has no
 * notes, gives an empty list.
 */
const pitches = (tables: Tables, clipId: string) =>
  Object.values(tables.notes)
    .filter((one) => one.clipId === clipId)
    .map((one) => one.midiPitch)
    .sort();
/**
 * Undefined when the project has no mixer data, hence the question marks in the cases. Several of
 * them expect that an emptied group, folder or strip entry leaves undefined and not an empty
 * object.
 */
const mixer = (tables: Tables) => tables.project[PROJECT_ROW].mixer;
const timeline = (tables: Tables) => tables.project[PROJECT_ROW].timelineMap;

/** A command, what to look at afterwards, and what it should be. */
type Case = [Command, (tables: Tables) => unknown, unknown];

/**
 * Each case starts from BASE again, so they are independent of order. Some numbers: the copy of c1
 * and c2 adds two clips to four and three notes to five, giving 6 and 8. Tick 4000 is 160 into bar
 * 2. An audio clip at 28800 starts halfway through bar 8; its two seconds are 3840 ticks, so it
 * ends in bar 9 and the song grows to 9 bars. Splitting a1 at 1920 ticks is one second in, or
 * 48000 samples. Singing la again keeps the note's id and phonemes, while lo keeps the id and
 * drops the phonemes.
 */
const cases: Case[] = [
  [
    { cmd: 'addTrack', track: { id: 'pad', kind: 'instrument' }, before: 'voice' },
    (t) => [t.project[PROJECT_ROW].trackOrder, t.strips.pad],
    [['lead', 'pad', 'voice', 'tape', 'bass'], { id: 'pad', kind: 'track', faderDb: 0 }],
  ],
  [
    { cmd: 'addTrack', track: { id: 'kit', role: 'drums', kind: 'instrument' } },
    (t) => t.tracks.kit!.instrument,
    { engine: 'synth', program: 0, bank: 128 },
  ],
  [
    { cmd: 'removeTrack', trackId: 'lead' },
    (t) => [
      ['n1', 'c1', 'lead', laneId].map((id) => id in t.notes || id in t.clips || id in t.tracks || id in t.strips),
      Object.keys(t.lanes).length + Object.keys(t.controlPoints).length,
      mixer(t)?.groups,
      mixer(t)?.folders?.all.members,
    ],
    [[false, false, false, false], 0, undefined, ['tape']],
  ],
  [
    { cmd: 'updateTrack', trackId: 'lead', name: 'Solo', colorSlot: null, instrument: { engine: 'synth', program: 3 } },
    (t) => t.tracks.lead,
    { id: 'lead', name: 'Solo', kind: 'instrument', voicing: 'poly', instrument: { engine: 'synth', program: 3 } },
  ],
  [{ cmd: 'moveTrack', trackId: 'lead' }, (t) => t.project[PROJECT_ROW].trackOrder, ['voice', 'tape', 'bass', 'lead']],
  [{ cmd: 'setTrackRecord', trackId: 'tape', armed: true }, (t) => t.tracks.tape.record, { armed: true }],
  [
    {
      cmd: 'writeBarClip',
      trackId: 'lead',
      startBar: 1,
      endBar: 2,
      bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 0, durationTicks: 480, midiPitch: 60 }] }],
    },
    (t) => [Object.keys(t.clips).sort(), pitches(t, 'c1'), t.notes.n1.durationTicks],
    [['c1', 'c2', 'm1', 'v1'], [60], 480],
  ],
  [
    { cmd: 'moveClips', clipIds: ['c1'], deltaBars: 7 },
    (t) => [t.clips.c1.startBar, t.notes.n3.bar, timeline(t).totalBars],
    [8, 8, 9],
  ],
  [
    { cmd: 'duplicateClips', clipIds: ['c1', 'c2'], deltaBars: 3 },
    (t) => [Object.keys(t.clips).length, Object.keys(t.notes).length],
    [6, 8],
  ],
  [
    { cmd: 'splitClip', clipId: 'c1', atBar: 2 },
    (t) => [t.clips.c1.endBar, Object.keys(t.clips).length, t.notes.n3.durationTicks],
    [1, 5, 1440],
  ],
  [{ cmd: 'mergeClips', clipIds: ['c2', 'c1'] }, (t) => [t.clips.c1.endBar, t.clips.c2], [3, undefined]],
  [{ cmd: 'deleteClips', clipIds: ['c1', 'c2'] }, (t) => pitches(t, 'c1'), []],
  [{ cmd: 'realizeClips', clipIds: ['m1'] }, (t) => [t.clips.m1.motifRef, pitches(t, 'm1')], [undefined, [60]]],
  [
    {
      cmd: 'addNotes',
      trackId: 'lead',
      startBar: 2,
      endBar: 3,
      bars: [{ barNumber: 3, notes: [note('new', 0, 72)] }],
    },
    (t) => t.notes.new.clipId,
    'c2',
  ],
  [
    { cmd: 'moveNotes', noteIds: ['n1', 'n2'], deltaTicks: 3840, deltaPitch: 12 },
    (t) => [t.notes.n2.bar, t.notes.n2.onsetTickInBar, t.notes.n2.midiPitch],
    [2, 960, 76],
  ],
  [{ cmd: 'resizeNotes', noteIds: ['n2'], edge: 'start', deltaTicks: -480 }, (t) => t.notes.n2.durationTicks, 1440],
  [
    { cmd: 'setNoteProps', noteIds: ['la'], lyric: null, velocity: 20 },
    (t) => t.notes.la,
    { id: 'la', clipId: 'v1', bar: 1, onsetTickInBar: 0, durationTicks: 960, midiPitch: 60, velocity: 20 },
  ],
  [
    { cmd: 'setNotes', edits: [{ noteId: 'n1', tick: 4000, durationTicks: 100 }] },
    (t) => [t.notes.n1.bar, t.notes.n1.onsetTickInBar, t.notes.n1.durationTicks],
    [2, 160, 100],
  ],
  [{ cmd: 'deleteNotes', noteIds: ['n1'] }, (t) => pitches(t, 'c1'), [64, 67]],
  [{ cmd: 'setPhonemeOverride', noteId: 'la', phonemes: ['l', 'a'] }, (t) => t.notes.la.phonemes, ['l', 'a']],
  [
    {
      cmd: 'addAudioClip',
      trackId: 'tape',
      startTick: 28_800,
      path: 'b.wav',
      sampleRate: 44_100,
      lengthSamples: 88_200,
    },
    (t) => timeline(t).totalBars,
    9,
  ],
  [
    { cmd: 'updateAudioClip', audioClipId: 'a1', startTick: 960, gainDb: -3 },
    (t) => [t.audioClips.a1.startTick, t.audioClips.a1.gainDb],
    [960, -3],
  ],
  [
    { cmd: 'duplicateAudioClips', audioClipIds: ['a1'], deltaTicks: 7680 },
    (t) => Object.values(t.audioClips).map((clip) => clip.startTick),
    [0, 7680],
  ],
  [
    { cmd: 'splitAudioClip', audioClipId: 'a1', atTick: 1920 },
    (t) => Object.values(t.audioClips).map((clip) => [clip.offsetSamples, clip.lengthSamples]),
    [
      [0, 48_000],
      [48_000, 144_000],
    ],
  ],
  [{ cmd: 'deleteAudioClips', audioClipIds: ['a1'] }, (t) => t.fxTransitions, {}],
  [{ cmd: 'setMetadata', title: 'Sun' }, (t) => t.project[PROJECT_ROW].metadata.title, 'Sun'],
  [
    {
      cmd: 'setTempo',
      points: [
        { position: { bar: 3 }, bpm: 60 },
        { position: { bar: 1 }, bpm: 90 },
      ],
    },
    (t) => timeline(t).tempoAutomation.map((point) => point.bpm),
    [90, 60],
  ],
  [
    { cmd: 'setMeters', changes: [{ bar: 1, numerator: 3, denominator: 4 }] },
    (t) => Object.values(t.controlPoints).map((point) => point.tick),
    [0, 960],
  ],
  [{ cmd: 'setTotalBars', totalBars: 4 }, (t) => timeline(t).totalBars, 4],
  [{ cmd: 'addSection', section: { type: 'outro', startBar: 9, endBar: 12 } }, (t) => timeline(t).totalBars, 12],
  [
    { cmd: 'updateSection', sectionId: 'verse', keySignature: { root: 'D', scale: 'minor' } },
    (t) => pitches(t, 'm1'),
    [62],
  ],
  [{ cmd: 'deleteSection', sectionId: 'verse' }, (t) => t.sections, {}],
  [
    {
      cmd: 'setChords',
      sectionId: 'verse',
      bars: { startBar: 1, endBar: 2 },
      chords: [{ bar: 2, onsetTickInBar: 0, durationTicks: 3840, roman: 'V', symbol: 'G' }],
    },
    (t) => t.sections.verse.chordProgression?.length,
    1,
  ],
  [
    { cmd: 'setMotif', replace: true, motif: { ...riff, events: [{ ...riff.events[0], scaleDegree: 5 }] } },
    (t) => pitches(t, 'm1'),
    [67],
  ],
  [
    { cmd: 'setGroove', grooveId: 'late', groove: { swingPercent: 50, offsets: [24] } },
    (t) => Object.values(t.notes).find(({ clipId }) => clipId === 'm1')?.onsetTickInBar,
    12,
  ],
  [{ cmd: 'deleteGroove', grooveId: 'even' }, (t) => t.project[PROJECT_ROW].grooves, undefined],
  [{ cmd: 'deleteMotif', motifId: 'riff' }, (t) => [t.clips.m1.motifRef, pitches(t, 'm1')], [undefined, [60]]],
  [
    { cmd: 'addTransition', transition: { id: 'fall', atBar: 4, type: 'downer' } },
    (t) => Object.keys(t.fxTransitions),
    ['rise', 'fall'],
  ],
  [{ cmd: 'removeTransitions', ids: ['rise'] }, (t) => t.audioClips, {}],
  [
    { cmd: 'setStrip', stripId: 'lead', faderDb: -4, mute: true },
    (t) => [t.strips.lead.faderDb, t.strips.bass.faderDb, t.strips.bass.mute],
    [-4, -4, true],
  ],
  [
    { cmd: 'addInsert', stripId: 'lead', index: 0, insert: { node: { type: 'delay', samples: 2400 } } },
    (t) => t.strips.lead.inserts?.map((insert) => insert.id),
    ['fx3', 'eq', 'comp'],
  ],
  [
    { cmd: 'updateInsert', stripId: 'lead', insertId: 'eq', sidechain: { strip: 'bass', tap: 'pre' } },
    (t) => t.strips.lead.inserts?.[0].sidechain?.strip,
    'bass',
  ],
  [
    { cmd: 'removeInsert', stripId: 'lead', insertId: 'eq' },
    (t) => t.strips.lead.inserts?.map((insert) => insert.id),
    ['comp'],
  ],
  [{ cmd: 'moveInsert', stripId: 'lead', insertId: 'eq', index: 9 }, (t) => t.strips.lead.inserts?.[1].id, 'eq'],
  [
    { cmd: 'setSend', stripId: 'lead', bus: 'hall', mute: true },
    (t) => t.strips.lead.sends,
    [{ id: 'hall', bus: 'hall', levelDb: -12, mute: true }],
  ],
  [
    { cmd: 'removeSend', stripId: 'lead', bus: 'hall' },
    (t) => [t.strips.lead.sends, mixer(t)?.strips],
    [undefined, undefined],
  ],
  [{ cmd: 'addBus', id: 'room', name: 'Room', kind: 'send' }, (t) => t.strips.room.kind, 'aux'],
  [{ cmd: 'removeBus', stripId: 'hall' }, (t) => t.strips.lead.sends, undefined],
  [
    { cmd: 'mixer', op: { op: 'setRecordArm', stripId: 'lead', on: true } },
    (t) => [t.tracks.lead.record, t.tracks.bass.record],
    [{ armed: true }, { armed: true }],
  ],
  [
    { cmd: 'mixer', op: { op: 'setFolder', id: 'all', collapsed: true } },
    (t) => mixer(t)?.folders?.all.members,
    ['lead', 'tape'],
  ],
  [{ cmd: 'mixer', op: { op: 'removeFolder', id: 'all' } }, (t) => mixer(t)?.folders, undefined],
  [{ cmd: 'mixer', op: { op: 'setGroup', id: 'band', members: [] } }, (t) => mixer(t)?.groups, undefined],
  [
    { cmd: 'mixer', op: { op: 'setMeter', stripId: 'lead', kind: 'ppm_bbc' } },
    (t) => mixer(t)?.strips?.lead.meter,
    'ppm_bbc',
  ],
  [
    { cmd: 'mixer', op: { op: 'setFrozen', stripId: 'lead', path: 'bounces/l.wav' } },
    (t) => mixer(t)?.strips?.lead.frozen,
    true,
  ],
  ...(['la', 'lo'] as const).map(
    (text): Case => [
      {
        cmd: 'writeBarClip',
        trackId: 'voice',
        startBar: 1,
        endBar: 1,
        bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 0, durationTicks: 480, midiPitch: 60, lyric: { text } }] }],
      },
      ({ notes: { la } }) => [la.durationTicks, la.lyric?.text, la.phonemes],
      [480, text, text === 'la' ? ['l', 'ah'] : undefined],
    ],
  ),
  [
    { cmd: 'mixer', op: { op: 'setAutomationMode', stripId: 'lead', mode: 'off' } },
    (t) => mixer(t)?.strips?.lead.automation,
    'off',
  ],
  [{ cmd: 'mixer', op: { op: 'setAutomationFollowsClips', on: true } }, (t) => mixer(t)?.automationFollowsClips, true],
  [
    { cmd: 'addPoints', target: level, points: [{ tick: 480, value: 90, interp: 'linear' }] },
    (t) => [Object.keys(t.lanes).length, Object.values(t.controlPoints).at(-1)?.value],
    [1, 12],
  ],
  [
    { cmd: 'updatePoints', edits: [{ pointId, tick: 100 }] },
    (t) => Object.values(t.controlPoints).map((point) => [point.tick, point.value]),
    [
      [100, -6],
      [960, 0],
    ],
  ],
  [{ cmd: 'deletePoints', pointIds: [pointId] }, (t) => Object.keys(t.controlPoints).length, 1],
  [
    {
      cmd: 'replaceLaneRange',
      target: level,
      startTick: 0,
      endTick: 960,
      points: [{ tick: 10, value: 1, interp: 'step' }],
    },
    (t) => Object.values(t.controlPoints).map((point) => point.tick),
    [960, 10],
  ],
  [{ cmd: 'setLane', laneId, off: true }, (t) => Object.values(t.lanes)[0].off, true],
  [{ cmd: 'deleteLane', laneId }, (t) => t.controlPoints, {}],
];

/**
 * One cmd covers all mixer operations, so the operation is added to keep the titles of the tests
 * apart.
 */
const nameOf = (command: Command) => (command.cmd === 'mixer' ? `mixer ${command.op.op}` : command.cmd);

test('the cases name every command', () => {
  // Fails in both directions: when a command is added without a case, and when a case names one
  // that is gone. The set is needed because several commands have more than one case. Mixer
  // operations count as a single command, so a new operation without a case does not show here.
  expect([...new Set(cases.map(([command]) => command.cmd))].sort()).toEqual([...commandNames].sort());
});

describe('a command', () => {
  // The name is put in front for the title alone, which is why the first parameter is ignored; the
  // rest of the row is the case itself.
  test.each(cases.map((one) => [nameOf(one[0]), ...one] as const))('%s', (_, command, look, expected) => {
    const { song, copy } = songWith(BASE);
    // A deep clone, since the comparison after undo needs the state as it was, even if the tables
    // are changed in place.
    const before = structuredClone(song.tables);
    // The copy must agree with the song's tables at each stage: at the start, after the command,
    // after undo and after redo. A change that reaches the tables but is not passed on would show
    // as a difference between the two.
    expect(copy).toEqual(before);
    // Ids are filled in here, after BASE has run, because the lane and its points exist only now.
    song.transact([withIds(command, song.tables)]);
    expect(look(song.tables)).toEqual(expected);
    // In a command null means that a field goes away, as with colorSlot or lyric, and it must not
    // end up in a row. As JSON writes NaN as null, this finds a number that went wrong too.
    expect(JSON.stringify(song.tables)).not.toContain('null');
    const after = structuredClone(song.tables);
    expect(copy).toEqual(after);
    // One undo must take back the whole transaction, also what followed from the command: removing
    // lead, for example, takes its clips, notes and automation along, and all of these have to
    // return.
    song.undo();
    expect(song.tables).toEqual(before);
    expect(copy).toEqual(before);
    // Compared with the state after the first run, ids included. Ids that the engine made up must
    // come back the same, so redo cannot simply invent new ones.
    song.redo();
    expect(song.tables).toEqual(after);
    expect(copy).toEqual(after);
  });
});

/**
 * Valid values, so that the refusal of an audio clip on lead comes from the kind of track and not
 * from a missing field.
 */
const wav = { sampleRate: 48_000, lengthSamples: 10 };
/**
 * Each entry breaks one rule. Moving n1 and n3 on by a bar fails for n3 alone, which would end at
 * 2880 + 1440 = 4320 in the clip's last bar of 3840. Splitting a1 at 7680 falls on its very end:
 * 192000 samples are four seconds. Three bars are too few because verse runs to bar 4. Where an
 * entry has two commands, it takes both to break the rule: n1 one tick longer overlaps n2, which a
 * poly track allows and a mono one does not.
 */
const refused: [string, Command[]][] = [
  ['bad_request', [{ cmd: 'updateTrack', trackId: 'voice', vocal: { voicebank: { packId: '../..', path: 'home' } } }]],
  ['bad_request', [{ cmd: 'mixer', op: { op: 'setAutomationMode', stripId: 'lead', mode: 'write' as never } }]],
  ['cmd.note_gone', [{ cmd: 'deleteNotes', noteIds: ['n1', 'gone'] }]],
  ['cmd.not_found', [{ cmd: 'setStrip', stripId: 'gone', mute: true }]],
  ['cmd.not_found', [{ cmd: 'addPoints', target: { kind: 'send', stripId: 'lead', bus: 'drums' }, points: [] }]],
  ['cmd.out_of_range', [{ cmd: 'moveNotes', noteIds: ['n1', 'n3'], deltaTicks: 3840, deltaPitch: 0 }]],
  ['cmd.out_of_range', [{ cmd: 'moveNotes', noteIds: ['n1'], deltaTicks: 0, deltaPitch: 100 }]],
  ['cmd.out_of_range', [{ cmd: 'resizeNotes', noteIds: ['n1'], edge: 'end', deltaTicks: -960 }]],
  ['cmd.out_of_range', [{ cmd: 'moveClips', clipIds: ['c2', 'c1'], deltaBars: -1 }]],
  ['cmd.out_of_range', [{ cmd: 'splitAudioClip', audioClipId: 'a1', atTick: 7680 }]],
  [
    'cmd.derived_note',
    [
      {
        cmd: 'addNotes',
        trackId: 'bass',
        startBar: 1,
        endBar: 1,
        bars: [{ barNumber: 1, notes: [note('z', 960, 1)] }],
      },
    ],
  ],
  ['cmd.clip_overlap', [{ cmd: 'moveClips', clipIds: ['c2'], deltaBars: -1 }]],
  ['cmd.clip_overlap', [{ cmd: 'writeBarClip', trackId: 'lead', startBar: 2, endBar: 5 }]],
  ['cmd.too_short', [{ cmd: 'setTotalBars', totalBars: 3 }]],
  [
    'ir.bar.overlap',
    [
      {
        cmd: 'addNotes',
        trackId: 'voice',
        startBar: 1,
        endBar: 1,
        bars: [{ barNumber: 1, notes: [note('z', 480, 62)] }],
      },
    ],
  ],
  [
    'ir.bar.overlap',
    [
      { cmd: 'resizeNotes', noteIds: ['n1'], edge: 'end', deltaTicks: 1 },
      { cmd: 'updateTrack', trackId: 'lead', voicing: 'mono' },
    ],
  ],
  [
    'cmd.send_loop',
    [
      { cmd: 'setStrip', stripId: 'hall', output: { bus: 'drums' } },
      { cmd: 'setSend', stripId: 'drums', bus: 'hall' },
    ],
  ],
  ['cmd.send_loop', [{ cmd: 'setSend', stripId: 'hall', bus: 'hall' }]],
  [
    'cmd.frozen',
    [
      { cmd: 'mixer', op: { op: 'setFrozen', stripId: 'lead', path: 'l.wav' } },
      { cmd: 'deleteNotes', noteIds: ['n1'] },
    ],
  ],
  [
    'cmd.frozen',
    [
      { cmd: 'mixer', op: { op: 'setFrozen', stripId: 'voice', path: 'v.wav' } },
      { cmd: 'updateTrack', trackId: 'voice', voiceConversion: { model: 'alto' } },
    ],
  ],
  ['bad_request', [{ cmd: 'addAudioClip', trackId: 'lead', startTick: 0, path: 'a.wav', ...wav }]],
  ['bad_request', [{ cmd: 'addTrack', track: { id: 'hall', kind: 'audio' } }]],
  ['bad_request', [{ cmd: 'mixer', op: { op: 'setRecordArm', stripId: 'voice', on: true } }]],
  ['bad_request', [{ cmd: 'setStrip', stripId: 'lead', faderDb: Number.NaN }]],
  ['bad_request', [{ cmd: 'explode' } as never]],
  ['bad_request', [{ cmd: 'addTrack', track: { id: '__proto__', kind: 'audio' } }]],
];

test.each(refused)('%s: the whole transaction is refused and leaves no trace', (code, commands) => {
  const { song, events } = songWith(BASE);
  const before = structuredClone(song.tables);
  // The lookup of notes by clip is checked apart from the tables, as it has to forget a refused
  // change as well. In BASE it finds three notes.
  const known = song.rowsOf('notes', 'c1').length;
  // A valid command goes first, so that a track would be left behind if the transaction kept what
  // came before the refused command.
  const first: Command = { cmd: 'addTrack', track: { id: 'first', kind: 'audio' } };
  // Stays undefined when nothing is thrown, and the comparison of the code then fails. Catching by
  // hand lets the test look at the code and afterwards at the song.
  let error: TessikError | undefined;
  try {
    song.transact([first, ...commands]);
  } catch (caught) {
    error = caught as TessikError;
  }
  expect(error?.code).toBe(code);
  expect(song.tables).toEqual(before);
  expect(song.rowsOf('notes', 'c1')).toHaveLength(known);
  // The one event is that of BASE: a refused transaction must not announce anything.
  expect(events).toHaveLength(1);
});

test('a new clip where one has come meanwhile takes nothing from it, and fields without a value change nothing', () => {
  const { song, events } = songWith(BASE);
  const known = events.length;
  // Clip c1 already fills bars 1 to 2 of lead. Writing there without bars leaves its notes alone,
  // whereas a bar that is given replaces what the clip had, as the case with a single note shows.
  // The cast is there because the types do not take undefined as a value.
  song.transact([
    { cmd: 'writeBarClip', trackId: 'lead', startBar: 1, endBar: 2 },
    { cmd: 'updateTrack', trackId: 'lead', name: undefined, role: undefined },
    { cmd: 'setStrip', stripId: 'lead', mute: undefined },
  ] as unknown as Command[]);
  // Commands that change nothing must not cause an event, although the transaction itself is
  // accepted.
  expect(events).toHaveLength(known);
});

// The expected text need only be a part of the message, so some entries stop early, as after the
// word must or within the list of known fields. The path leads from the command's name down to the
// wrong value, and places in lists count from 0: edits[1] is the second edit.
test.each([
  [{ cmd: 'mixer', op: { op: 'setFolder', id: 'a', members: 'x' } }, 'mixer.op.members must be text[]'],
  [
    { cmd: 'addInsert', stripId: 'a', insert: { node: { type: 'filter', kind: 'peak' } } },
    'addInsert.insert.node.freq must',
  ],
  [
    { cmd: 'setStrip', stripId: 'a', fader: 3 },
    'setStrip.fader is unknown; there are: cmd, stripId, ungrouped, name, faderDb',
  ],
  [{ cmd: 'setSend', stripId: 'a', bus: 'b', pan: 'left' }, 'setSend.pan must be num'],
  [
    { cmd: 'setNotes', edits: [{ noteId: 'a' }, { noteId: 'b', velocity: 0 }] },
    'setNotes.edits[1].velocity must be int 1..127',
  ],
])('a wrong argument is told at its place: %j', (command, message) => {
  // BASE is left out, and ids such as a and b belong to nothing in it. The messages still speak of
  // the argument and not of a missing strip or note, so the form of a command has to be checked
  // before its ids are looked up.
  const { song } = songWith();
  expect(() => song.transact([command as never])).toThrow(message);
});
