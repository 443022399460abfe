/*
 * Builds four small songs as lists of engine commands, and has an engine turn a chosen one into a
 * saved project with the sounds it names. Patterns are functions from a bar number, counted from
 * 1, to the notes of that bar; they are expanded over spans of bars, wrapped in track and clip
 * commands, and joined with sections and mixer settings. `writeSong` starts an engine, puts the
 * sounds in its folder, replays the list and reads back the saved file. `agentEdit` stands apart
 * as one more edit, which none of the lists contains.
 */
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Bar, BarNote, Command, InstrumentSetting, SectionRow } from '@lumivane/core/music';
import { soundFile } from '../../harness/index.ts';
import { startMusicEngine } from '../../harness/music-engine.ts';

/**
 * Ticks in a beat; four of them make a bar of 3840.
 */
const BEAT = 960;
const BAR = 4 * BEAT;
const DRUMS = 128;

/** C, G, Am and F, over and over. */
const CHORDS = [
  { symbol: 'C', roman: 'I', keys: [60, 64, 67] },
  { symbol: 'G', roman: 'V', keys: [59, 62, 67] },
  { symbol: 'Am', roman: 'vi', keys: [57, 60, 64] },
  { symbol: 'F', roman: 'IV', keys: [57, 60, 65] },
];
/**
 * Bars count from 1, so bar 5 gives (5 - 1) % 4 = 0 and begins again with C.
 */
const chordOf = (bar: number) => CHORDS[(bar - 1) % CHORDS.length]!;
/**
 * Places and lengths are given in beats and rounded to whole ticks. The sounding length is cut to
 * 95 percent, so a note of one beat lasts 912 ticks and ends before its neighbour starts.
 */
const note = (beat: number, beats: number, midiPitch: number, velocity = 88): BarNote => ({
  onsetTickInBar: Math.round(beat * BEAT),
  durationTicks: Math.round(beats * BEAT * 0.95),
  midiPitch,
  velocity,
});

type Pattern = (bar: number) => BarNote[];
const MELODY = [
  [76, 74, 72, 74],
  [74, 71, 67, 71],
  [72, 71, 69, 72],
  [77, 76, 72, 69],
];
const patterns = {
  arpeggio: (bar) => {
    const [low, middle, high] = chordOf(bar).keys as [number, number, number];
    // Eight half beats: the three keys up and back, then again from the lowest key an octave
    // higher. Bar 1 gives 60, 64, 67, 64, 72, 64, 67, 64, with velocities that climb 70, 78, 86,
    // 94 twice.
    return [low, middle, high, middle, low + 12, middle, high, middle].map((key, at) =>
      note(at / 2, 0.5, key, 70 + (at % 4) * 8),
    );
  },
  chord: (bar) => chordOf(bar).keys.map((key) => note(0, 4, key, 64)),
  // Takes the lowest key of the voicing two octaves down, which need not be the root: C gives 36,
  // but G starts with 59 and gives 35.
  bass: (bar) => [0, 1.5, 2, 3.5].map((beat) => note(beat, 0.5, chordOf(bar).keys[0]! - 24, 100)),
  // The last note of a bar is held a little longer: 912 ticks against 821 for the other three.
  melody: (bar) => MELODY[(bar - 1) % 4]!.map((key, beat) => note(beat, beat === 3 ? 1 : 0.9, key, 92)),
  // The same in whatever bar. The eight half beats on key 42 alternate between 84 on the beat and
  // 60 behind it.
  beat: () => [
    ...[0, 2, 2.5].map((beat) => note(beat, 0.25, 36, 110)),
    ...[1, 3].map((beat) => note(beat, 0.25, 38, 100)),
    ...Array.from({ length: 8 }, (_, half) => note(half / 2, 0.25, 42, half % 2 ? 60 : 84)),
  ],
} satisfies Record<string, Pattern>;

/**
 * Both ends belong to the span: [5, 14] makes ten bars, numbered 5 to 14. The pattern gets the
 * bar's number in the song, so two clips side by side continue the chords.
 */
const barsOf = (pattern: Pattern, [startBar, endBar]: [number, number]): Bar[] =>
  Array.from({ length: endBar - startBar + 1 }, (_, at) => ({
    barNumber: startBar + at,
    notes: pattern(startBar + at),
  }));

function part(
  id: string,
  name: string,
  instrument: InstrumentSetting,
  pattern: Pattern,
  ...clips: [number, number][]
): Command[] {
  // The track comes first, because the clips name it by its id; then follows one clip for each
  // span.
  return [
    { cmd: 'addTrack', track: { id, name, kind: 'instrument', instrument } },
    ...clips.map(
      (span): Command => ({
        cmd: 'writeBarClip',
        trackId: id,
        startBar: span[0],
        endBar: span[1],
        bars: barsOf(pattern, span),
      }),
    ),
  ];
}
/**
 * Without a bank, or with bank 0, the spread adds nothing and the key `bank` is missing
 * altogether.
 */
const synth = (program: number, bank?: number): InstrumentSetting => ({
  engine: 'synth',
  program,
  ...(bank && { bank }),
});

const section = (
  id: string,
  type: SectionRow['type'],
  startBar: number,
  endBar: number,
  targetEnergy: number,
): Command => ({
  cmd: 'addSection',
  section: {
    ...{ id, type, startBar, endBar, targetEnergy, keySignature: { root: 'C', scale: 'major' } },
    chordProgression: Array.from({ length: endBar - startBar + 1 }, (_, at) => {
      // Asks for the chord by the song's bar, as the patterns do, so the written progression
      // agrees with the notes. A section from bar 9 begins with C again.
      const { symbol, roman } = chordOf(startBar + at);
      return { bar: startBar + at, onsetTickInBar: 0, durationTicks: BAR, symbol, roman };
    }),
  },
});

/** Two bars of a drum at 104 beats a minute. */
const loop = (pitch: number) =>
  soundFile(
    (8 * 60) / 104,
    (second) => {
      // Starts the clock anew at each beat of about 0.577 seconds, so eight separate hits fill the
      // 4.6 seconds. By the next beat a hit has faded to about 0.0003 of its strength, which keeps
      // the restart from being heard as a jump.
      const since = second % (60 / 104);
      return 0.7 * Math.sin(since * pitch * 2 * Math.PI) * Math.exp(-14 * since);
    },
    16_000,
  );

/**
 * Names strips by the track ids of `basic`, so it has to run after those tracks are added; the bus
 * likewise precedes the sends into it. The fader points count ticks from 0: 4 * BAR is the start
 * of bar 5, where the strings enter, and 14 * BAR the end of bar 14, where they stop.
 */
const mixed: Command[] = [
  { cmd: 'addBus', id: 'hall', name: '大厅', kind: 'reverb' },
  { cmd: 'setSend', stripId: 'melody', bus: 'hall', levelDb: -12 },
  { cmd: 'setSend', stripId: 'strings', bus: 'hall', levelDb: -9 },
  { cmd: 'setStrip', stripId: 'strings', faderDb: -8, pan: -0.3 },
  { cmd: 'setStrip', stripId: 'guitar', faderDb: -5, pan: 0.4 },
  {
    cmd: 'addInsert',
    stripId: 'bass',
    insert: { id: 'press', node: { type: 'dynamics', kind: 'compressor', thresholdDb: -18, ratio: 4 } },
  },
  {
    cmd: 'addPoints',
    target: { kind: 'strip', stripId: 'strings', param: 'fader_db' },
    points: [
      { tick: 4 * BAR, value: -24, interp: 'smooth' },
      { tick: 8 * BAR, value: -6, interp: 'linear' },
      { tick: 14 * BAR, value: -10, interp: 'linear' },
    ],
  },
];

/**
 * Clips count bars from 1 but audio starts at a tick from 0, so the loop at 4 * BAR enters with
 * the drums of bar 5, and the one at 8 * BAR with the chorus of bar 9.
 */
const basic: Command[] = [
  { cmd: 'setTotalBars', totalBars: 16 },
  ...part('piano', '钢琴', synth(0), patterns.arpeggio, [1, 8], [9, 16]),
  ...part('strings', '弦乐', synth(48), patterns.chord, [5, 14]),
  ...part('melody', '长笛', synth(73), patterns.melody, [5, 8], [9, 12]),
  ...part('guitar', '吉他', synth(25), patterns.chord, [9, 14]),
  ...part('bass', '贝斯', synth(33), patterns.bass, [5, 14]),
  ...part('drums', '鼓', synth(0, DRUMS), patterns.beat, [5, 14]),
  ...part('pad', '铺底', synth(89), patterns.chord, [1, 4], [15, 16]),
  { cmd: 'addTrack', track: { id: 'shaker', name: '打击循环', kind: 'audio' } },
  { cmd: 'addAudioClip', trackId: 'shaker', startTick: 4 * BAR, path: 'loop.wav' },
  { cmd: 'addAudioClip', trackId: 'shaker', startTick: 8 * BAR, path: 'loop.wav' },
  section('intro', 'intro', 1, 4, 0.2),
  section('verse', 'verse', 5, 8, 0.5),
  section('chorus', 'chorus', 9, 14, 0.9),
  section('outro', 'outro', 15, 16, 0.3),
  ...mixed,
];

/** The drums go on to the song's end. */
export const agentEdit = {
  commands: [
    { cmd: 'writeBarClip', trackId: 'drums', startBar: 15, endBar: 16, bars: barsOf(patterns.beat, [15, 16]) },
  ] satisfies Command[],
  actor: 'agent:preview',
  label: '鼓延到结尾',
};

/** One of them is written as in Japanese, which nobody can read here: the roll shows a remark. */
const FOREIGN = '桜';
/**
 * Spreading splits the text into 19 characters, the foreign one at index 9.
 */
const WORDS = [...`晨光落在窗前风吹过${FOREIGN}花我们慢慢走到明天`];
const sung: Pattern = (bar) =>
  MELODY[(bar - 1) % 4]!.map((key, beat) => {
    // Runs through the words four to a bar and starts over at the end. The foreign one falls on
    // bar 3, second note (2 * 4 + 1 = 9), and again on bar 8, first note (28 % 19 = 9).
    const text = WORDS[((bar - 1) * 4 + beat) % WORDS.length]!;
    const lang = text === FOREIGN ? 'ja' : 'zh';
    // The melody an octave lower, with a breath behind the last note of the bar; on the others the
    // key `breathAfter` is left out.
    return { ...note(beat, 0.95, key - 12), lyric: { text, lang, ...(beat === 3 && { breathAfter: true }) } };
  });
const vocal: Command[] = [
  { cmd: 'setTotalBars', totalBars: 8 },
  { cmd: 'addTrack', track: { id: 'voice', name: '主唱', kind: 'vocal' } },
  { cmd: 'writeBarClip', trackId: 'voice', startBar: 1, endBar: 4, bars: barsOf(sung, [1, 4]) },
  { cmd: 'writeBarClip', trackId: 'voice', startBar: 5, endBar: 8, bars: barsOf(sung, [5, 8]) },
  ...part('piano', '钢琴', synth(0), patterns.arpeggio, [1, 8]),
  ...part('bass', '贝斯', synth(33), patterns.bass, [1, 8]),
  section('verse', 'verse', 1, 4, 0.4),
  section('chorus', 'chorus', 5, 8, 0.8),
];

/**
 * The track `take` gets no clip here, so it starts empty.
 */
const rec: Command[] = [
  { cmd: 'setTotalBars', totalBars: 8 },
  ...part('piano', '钢琴', synth(0), patterns.arpeggio, [1, 8]),
  ...part('drums', '鼓', synth(0, DRUMS), patterns.beat, [1, 8]),
  { cmd: 'addTrack', track: { id: 'take', name: '麦克风', kind: 'audio' } },
];

/**
 * The loop's source speed of 104 is the tempo that `writeSong` sets, so following the tempo leaves
 * its speed as it is.
 */
const deliver: Command[] = [
  { cmd: 'setTotalBars', totalBars: 8 },
  ...part('piano', '钢琴', synth(0), patterns.arpeggio, [1, 8]),
  ...part('bass', '贝斯', synth(33), patterns.bass, [1, 8]),
  ...part('drums', '鼓', synth(0, DRUMS), patterns.beat, [1, 8]),
  { cmd: 'addTrack', track: { id: 'loops', name: '循环素材', kind: 'audio' } },
  {
    cmd: 'addAudioClip',
    trackId: 'loops',
    startTick: 0,
    path: 'loop.wav',
    loopMode: { sourceBpm: 104, followTempo: true },
  },
  { cmd: 'setMetadata', references: [{ id: 'model', name: '参考曲', path: 'reference.wav' }] },
  section('verse', 'verse', 1, 8, 0.6),
];

export const SONGS = {
  basic: { title: '清晨', description: '八条轨、段落、和弦、自动化，和一次 AI 的修改', commands: basic },
  vocal: { title: '窗前', description: '带歌词的人声轨', commands: vocal },
  rec: { title: '录音', description: '一条预备好的音频轨和它的录音', commands: rec },
  deliver: { title: '交付', description: '循环素材、母带和参考曲', commands: deliver },
};
export type SessionName = keyof typeof SONGS;

/** The song as files that lie beside each other. */
export async function writeSong(name: SessionName): Promise<{ file: string; files: Record<string, Uint8Array> }> {
  const { folder, call, edit, stop } = await startMusicEngine();
  const { title, commands } = SONGS[name];
  // The keys must be the very paths which the commands use.
  const sounds: Record<string, Uint8Array> = { 'loop.wav': loop(180), 'reference.wav': loop(330) };
  try {
    // The sounds have to lie in the folder before commands that name them by a bare file name are
    // run.
    for (const [sound, bytes] of Object.entries(sounds)) writeFileSync(join(folder, sound), bytes);
    await edit(
      { cmd: 'removeTrack', trackId: 'flute' },
      { cmd: 'setMetadata', title },
      { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 104 }] },
    );
    await edit(...commands);
    const { path } = await call<{ path: string }>('project.save');
    const file = `${title}.tessik.json`;
    // The file is awaited inside the `try`, so it has been read before `finally` stops the engine.
    // A failing edit stops the engine too.
    return { file, files: { ...sounds, [file]: await readFile(path) } };
  } finally {
    await stop();
  }
}
