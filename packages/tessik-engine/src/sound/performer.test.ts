/*
 * Plays small songs block by block through a real `Performer` and judges the samples and meters
 * that come out. Most cases go the same way: `stage` plans a song, `play` collects the left
 * channel in `heard`, something is changed in between, and what follows is measured. A steady sine
 * serves as the sound wherever a break in the wave or an exact level matters, and synth notes
 * serve for timing, hanging notes and solos. The sine is written to a folder once for the whole
 * run, and the loaded banks are shared by all stages.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EffectNode, StripRow, Tables } from '@lumivane/core/music';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Material } from '../material/index.ts';
import { arrive, BLOCK } from './effects/index.ts';
import { Performer } from './performer.ts';
import { Planner } from './plan/index.ts';
import { testSong } from './test-song.ts';
import { Banks } from './tracks/index.ts';

const RATE = 48_000;
const TONE = 441;

let folder: string;
let tone: Material;
const banks = new Banks();
beforeAll(async () => {
  await Banks.ready();
  folder = mkdtempSync(join(tmpdir(), 'performer-'));
  const frames = RATE * 8;
  const samples = Float32Array.from({ length: frames }, (_, i) => 0.5 * Math.sin((2 * Math.PI * TONE * i) / RATE));
  // Describes the raw mono floats that are written next; `frames` has to match their number.
  tone = { file: join(folder, 'tone.f32'), channels: 1, frames, sampleRate: RATE };
  writeFileSync(tone.file, samples);
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** A track with a steady tone from start to end. */
function toneSong(strip: Partial<StripRow> = {}): Tables {
  const song = testSong({ bars: 4, tracks: [{ id: 'tone', strip }] });
  // Puts an audio track in the place of the one from `testSong`, so that the clip below is what
  // sounds.
  song.tracks.tone = { id: 'tone', name: 'Tone', kind: 'audio' };
  song.audioClips.clip = {
    id: 'clip',
    trackId: 'tone',
    startTick: 0,
    offsetSamples: 0,
    lengthSamples: tone.frames,
    source: { path: 'tone.wav', sampleRate: RATE },
  };
  return song;
}

function stage(tables: Tables) {
  // Whatever path a song names, it gets the tone, so `tone.wav` need not exist.
  const planner = new Planner(() => tone);
  const performer = new Performer(RATE, banks);
  const change = (next: Tables) => performer.update(planner.plan(next).song);
  change(tables);
  const heard: number[] = [];
  const play = (seconds: number) => {
    // Plays whole blocks, so the time is rounded up to the next one.
    for (let block = 0; block < (seconds * RATE) / BLOCK; block++) {
      // Only `play` collects: a block that a test runs through `performer.block()` itself is not
      // in `heard`.
      performer.block();
      heard.push(...performer.left);
    }
  };
  return { performer, change, heard, play };
}

/** How far a sample is from where the two before it lead in a pure tone: large only where the wave breaks. */
function worstBreak(samples: number[]): number {
  // In a sine each sample is this factor times the last one, less the one before it, whatever its
  // loudness or phase. Here the factor is about 1.9967. If the sound is cut to 0 after two samples
  // near 0.5, the break is |0 - 0.998 + 0.5|, or about 0.5.
  const turn = 2 * Math.cos((2 * Math.PI * TONE) / RATE);
  let worst = 0;
  for (let i = 2; i < samples.length; i++) {
    worst = Math.max(worst, Math.abs(samples[i] - turn * samples[i - 1] + samples[i - 2]));
  }
  return worst;
}

/** The same tone, as it was rendered beforehand. */
function frozen(song: Tables): Tables {
  // Replaces the whole `mixer` entry of the project but leaves the song that was given untouched.
  const strips = { tone: { frozen: true, frozenPath: 'tone.wav' } };
  return { ...song, project: { _: { ...song.project._, mixer: { strips } } } };
}

const withStrip = (song: Tables, change: Partial<StripRow>): Tables => ({
  ...song,
  strips: { ...song.strips, tone: { ...song.strips.tone, ...change } },
});
const insert = (node: EffectNode) => [{ id: 'fx', node }];
const filter = (freq: number): EffectNode => ({ type: 'filter', kind: 'lowPass', freq });

describe('nothing clicks', () => {
  type Stage = ReturnType<typeof stage>;
  // Each case has a name, what is done after 0.3 seconds of playing, and how the strip is set
  // before that.
  const cases: [string, (on: Stage, song: Tables) => void, Partial<StripRow>?][] = [
    ['a jump', ({ performer }) => performer.seek(100_003)],
    ['stopping', ({ performer }) => performer.stop()],
    [
      'a frozen track that stops, goes on and turns round',
      ({ performer, change, play }, song) => {
        change(frozen(song));
        play(0.1);
        performer.stop();
        play(0.1);
        performer.play();
        // Starts 2037 frames before the end of the loop that is set next, so the turn falls within
        // the 0.3 seconds played afterwards.
        performer.seek(38_000);
        performer.loop = [10_000, 40_037];
      },
    ],
    [
      'a loop',
      ({ performer }) => {
        performer.loop = [10_000, 40_037];
        // The loop ends 2037 frames further on, about 42 ms, so playing turns round soon after the
        // jump.
        performer.seek(38_000);
      },
    ],
    ['muting', ({ change }, song) => change(withStrip(song, { mute: true }))],
    ['the fader', ({ change }, song) => change(withStrip(song, { faderDb: -30 }))],
    ['pan', ({ change }, song) => change(withStrip(song, { pan: 1 }))],
    ['a fader in the hand', ({ performer }) => performer.mixer.preview('tone', { faderDb: -40 })],
    ['a new effect', ({ change }, song) => change(withStrip(song, { inserts: insert(filter(200)) }))],
    [
      'an effect taken away',
      ({ change }, song) => change(withStrip(song, { inserts: [] })),
      { inserts: insert(filter(200)) },
    ],
    [
      'a swept filter',
      ({ change }, song) => change(withStrip(song, { inserts: insert(filter(9000)) })),
      { inserts: insert(filter(300)) },
    ],
    [
      'another delay time',
      ({ change }, song) => change(withStrip(song, { inserts: insert({ type: 'delay', samples: 1777, mix: 0.5 }) })),
      { inserts: insert({ type: 'delay', samples: 3000, mix: 0.5 }) },
    ],
    [
      'a clip that is made louder',
      ({ change }, song) => change({ ...song, audioClips: { clip: { ...song.audioClips.clip, gainDb: -12 } } }),
    ],
    ['a clip that is deleted', ({ change }, song) => change({ ...song, audioClips: {} })],
    [
      'a track that is deleted',
      ({ change }, song) => change({ ...testSong({ bars: 4 }), project: { _: { ...song.project._, trackOrder: [] } } }),
    ],
  ];
  test.each(cases)('%s', (_, act, strip) => {
    const song = toneSong(strip);
    const on = stage(song);
    on.performer.play();
    on.play(0.3);
    // The first 4800 frames are left out, so that the start of the sound does not count as a
    // break. The check before the act proves that the tone itself is smooth; without it, a fault
    // in the setup could pass for a click.
    const before = worstBreak(on.heard.slice(RATE / 10));
    expect(before).toBeLessThan(1e-4);
    act(on, song);
    on.play(0.3);
    // A cut at the crest of this tone measures 0.5.
    expect(worstBreak(on.heard.slice(RATE / 10))).toBeLessThan(0.01);
  });
});

describe('a change to a song that stands is whole when its sound begins', () => {
  // Repeats every 0.1 seconds and loses a tenth each time, so it rings long after the clip has
  // stopped.
  const echo = insert({ type: 'delay', samples: 4800, feedback: 0.9, mix: 0.5 });
  const other: StripRow = { id: 'other', kind: 'aux', faderDb: 0 };

  test.each<[string, (song: Tables) => Tables]>([
    ['muted', (song) => withStrip(song, { mute: true })],
    ['another soloed', (song) => ({ ...song, strips: { ...song.strips, other: { ...other, solo: true } } })],
    ['deleted', () => testSong({ bars: 4 })],
  ])('%s while it dies away', (_, change) => {
    const song = toneSong({ inserts: echo });
    const on = stage(song);
    on.performer.play();
    on.play(0.3);
    on.performer.stop();
    on.performer.seek(0);
    on.play(0.05);
    // Makes sure that the echo is still sounding; otherwise the silence expected below would prove
    // nothing.
    expect(Math.max(...on.heard.slice(-BLOCK))).toBeGreaterThan(0.1);
    on.change(change(song));
    on.performer.play();
    // This one block may still hold the end of the old sound. It is not collected, and from the
    // next one on there must be silence.
    on.performer.block();
    on.heard.length = 0;
    on.play(0.3);
    // Exactly 0 and not just soft: a level that still glides down would fail. `Math.abs` also
    // turns -0 into 0, which `toBe` tells apart.
    expect(Math.max(...on.heard.map(Math.abs))).toBe(0);
  });

  const filtered = { inserts: insert(filter(300)) };
  test.each<[string, Partial<StripRow>, Partial<StripRow>]>([
    ['a fader', {}, { faderDb: -30 }],
    ['pan', {}, { pan: 0.8 }],
    ['an effect switched off', filtered, { inserts: [{ ...filtered.inserts[0], bypass: true }] }],
    ['an effect taken away', filtered, { inserts: [] }],
    ['a new effect', {}, filtered],
    ['an effect set anew', filtered, { inserts: insert(filter(9000)) }],
    ['a shorter echo', { inserts: echo }, { inserts: insert({ type: 'delay', samples: 100, mix: 0.5 }) }],
  ])('%s after silence', (_, before, after) => {
    const song = toneSong(before);
    const on = stage(song);
    on.performer.play();
    on.play(0.1);
    on.performer.stop();
    // Long enough for the echo to fade out: 12 seconds are 120 repeats, and 0.9 to the power of
    // 120 is about 0.000003.
    on.play(12);
    on.performer.seek(0);
    on.change(withStrip(song, after));
    // A second stage that had the new setting from the start. The changed one has to sound just
    // like it, with no glide from the old values and nothing left in its effects.
    const fresh = stage(toneSong(after));
    // Drops what came before, so that both recordings start with the same frame and can be
    // compared index by index.
    on.heard.length = 0;
    for (const { performer, play } of [on, fresh]) {
      performer.play();
      play(0.1);
    }
    const apart = on.heard.map((sample, index) => Math.abs(sample - fresh.heard[index]));
    expect(Math.max(...apart)).toBeLessThan(1e-4);
  });

  test('a mute, though another strip wakes at that moment', () => {
    const song = toneSong();
    const { performer, change, heard, play } = stage(song);
    performer.play();
    play(0.1);
    const next = withStrip(song, { sends: [{ id: 's', bus: 'other', levelDb: 0 }] });
    // This strip is new and has an effect of its own, so it starts up in the same block in which
    // the master is muted. `withStrip` has made a new `strips` object, so `song` stays as it was.
    next.strips.other = { ...other, ...filtered };
    next.strips.master = { ...next.strips.master, mute: true };
    change(next);
    // Runs the block with the change in it without collecting it; the blocks after it must already
    // be silent.
    arrive(() => performer.block());
    heard.length = 0;
    play(0.01);
    expect(Math.max(...heard.map(Math.abs))).toBeLessThan(1e-6);
  });

  test.each<[string, EffectNode, number]>([
    ['freq', filter(20_000), 0],
    ['kind', filter(20_000), 0.5],
    ['mix', { type: 'delay', samples: 10 }, 0.5],
  ])('a lane of an effect’s %s, as far as that can be moved', (param, node, peak) => {
    const song = toneSong({ inserts: insert(node) });
    song.lanes.dark = { id: 'dark', target: { kind: 'insert', stripId: 'tone', insertId: 'fx', param } };
    // The same value of 40 goes to all three parameters. As a frequency it puts the low-pass far
    // below the tone of 441 Hz, and next to nothing is left. For `kind` and `mix` the tone must
    // keep its peak of 0.5.
    song.controlPoints.low = { id: 'low', laneId: 'dark', tick: 0, value: 40, interp: 'linear' };
    const { performer, heard, play } = stage(song);
    performer.play();
    play(0.1);
    // One decimal lets the peak be up to 0.05 off.
    expect(Math.max(...heard.map(Math.abs))).toBeCloseTo(peak, 1);
  });
});

const organ = { engine: 'synth', program: 16 } as const;

test('a note begins when it is to begin, wherever in a block that is', () => {
  const heardAt = (beat: number) => {
    // A note is its start in beats, its length in beats and its pitch.
    const notes: [number, number, number][] = [[beat, 1, 60]];
    const { performer, heard, play } = stage(testSong({ tracks: [{ id: 'a', instrument: organ, notes }] }));
    performer.play();
    play(0.1);
    return heard.findIndex((sample) => Math.abs(sample) > 0.003);
  };
  // The organ takes some time to pass the threshold even at beat 0. Taking that off leaves only
  // the shift: at 0.03 beats the note has to come 720 frames later, give or take 24.
  const first = heardAt(0);
  // 0.01 beats are 240 samples; half a millisecond is nothing that an ear could tell.
  for (const hundredths of [1, 2, 3, 5]) {
    expect(Math.abs(heardAt(hundredths / 100) - first - hundredths * 240)).toBeLessThanOrEqual(24);
  }
});

test('no note hangs after a jump, a loop, an edit or the end', () => {
  // Every half beat a note starts that lasts 40 beats, longer than the whole test, so none ends by
  // itself. What falls silent was ended by the performer.
  const notes = Array.from({ length: 16 }, (_, i): [number, number, number] => [i * 0.5, 40, 48 + i]);
  const song = testSong({ bars: 4, tracks: [{ id: 'organ', instrument: organ, notes }] });
  const { performer, change, heard, play } = stage(song);
  performer.play();
  // Listens to the last 8 blocks only, so that notes may fade out first.
  const quietAfter = (seconds: number) => {
    heard.length = 0;
    play(seconds);
    return Math.max(...heard.slice(-BLOCK * 8).map(Math.abs));
  };
  play(1);
  performer.seek(60);
  play(1);
  performer.loop = [0, 30_000];
  play(2);
  performer.loop = undefined;
  // Takes the notes away while they are held; they have to end although their own ends are no
  // longer in the song.
  change({ ...song, notes: {} });
  expect(quietAfter(2)).toBeLessThan(1e-4);
  change(song);
  performer.seek(RATE);
  // Shows that notes sound again after the edit, so the silence after `stop` is not just a song
  // that has gone dumb.
  expect(quietAfter(1)).toBeGreaterThan(0.01);
  performer.stop();
  expect(quietAfter(2)).toBeLessThan(1e-4);
});

test('a soloed track is heard with its reverb, and nothing else is', () => {
  const piano = { engine: 'synth', program: 0 } as const;
  const note: [number, number, number][] = [[0, 4, 60]];
  const sends = [{ id: 's', bus: 'hall', levelDb: 0 }];
  const song = testSong({
    tracks: [
      { id: 'a', instrument: piano, notes: note, strip: { sends } },
      { id: 'b', instrument: piano, notes: note, strip: { sends } },
    ],
    strips: [
      { id: 'hall', kind: 'aux', faderDb: 0, inserts: [{ id: 'r', node: { type: 'reverb', seconds: 2, mix: 1 } }] },
    ],
  });
  // Each call has its own stage, so nothing rings over from the song before.
  const levels = (changed: Tables) => {
    const { performer, play } = stage(changed);
    performer.play();
    play(0.5);
    return ['a', 'b', 'hall', 'master'].map((id) => performer.mixer.strip(id)!.meter.take().peakLeft > 0.001);
  };
  const solo = (id: string): Tables => ({
    ...song,
    strips: { ...song.strips, [id]: { ...song.strips[id], solo: true } },
  });
  expect(levels(song)).toEqual([true, true, true, true]);
  // `b` is hushed although it sends to the same `hall`. The bus stays open because `a` sends to
  // it, and the master because it is the way out.
  expect(levels(solo('a'))).toEqual([true, false, true, true]);
});

test('what is in the hand is heard until it is let go of', () => {
  // At -200 dB the send is as good as shut, so `hall` is silent until the preview opens it.
  const sends = [{ id: 'hall', bus: 'hall', levelDb: -200 }];
  const song = toneSong({ inserts: insert(filter(20_000)), sends });
  song.strips.hall = { id: 'hall', kind: 'aux', faderDb: 0 };
  const { performer, play } = stage(song);
  const { mixer } = performer;
  performer.play();
  const levels = () => {
    play(0.1);
    // Throws away the peaks of the first 0.1 seconds, in which levels may still be gliding, so
    // that only the settled sound is judged.
    for (const id of ['tone', 'hall']) mixer.strip(id)!.meter.take();
    play(0.1);
    return ['tone', 'hall'].map((id) => mixer.strip(id)!.meter.take().peakLeft > 0.2);
  };
  expect(levels()).toEqual([true, false]);
  mixer.preview('tone', { sends: { hall: { levelDb: 0 } } });
  expect(levels()).toEqual([true, true]);
  // Adds to what is already held, so the send stays open. Both strips still fall silent, since the
  // sends take their sound after the effects.
  mixer.preview('tone', { inserts: { fx: { freq: 40 } } });
  expect(levels()).toEqual([false, false]);
  // `null` lets go of each group, and the strip's own values count again.
  mixer.preview('tone', { sends: null, inserts: null });
  expect(levels()).toEqual([true, false]);
});

test('mono bass takes only the low frequencies out of the sides', () => {
  const apart = (freq: number) => {
    // At -1 the tone is on the left only, so the two sides differ as much as they can.
    const song = toneSong({ pan: -1 });
    song.strips.master = { id: 'master', kind: 'master', faderDb: 0, inserts: insert({ type: 'bassMono', freq }) };
    const { performer, play } = stage(song);
    performer.play();
    play(0.3);
    // Empties the meter, so that the peaks below come from the last 0.2 seconds alone.
    performer.mixer.master.meter.take();
    play(0.2);
    const { peakLeft, peakRight } = performer.mixer.master.meter.take();
    // 0 dB means that both sides are alike. With nothing at all on the right this is infinite,
    // which still counts as more than 15.
    return 20 * Math.log10(peakLeft / peakRight);
  };
  // The tone of 441 Hz lies below 4000 Hz and must come out alike on both sides. Above 40 Hz, in
  // the next check, it has to stay on the left.
  expect(apart(4000)).toBeLessThan(1);
  expect(apart(40)).toBeGreaterThan(15);
});

test('lanes move faders, effects and pedals', () => {
  const song = toneSong({ inserts: insert(filter(20_000)) });
  const lane = (id: string, target: Tables['lanes'][string]['target'], values: [number, number][]) => {
    song.lanes[id] = { id, target };
    for (const [tick, value] of values) {
      song.controlPoints[`${id}${tick}`] = { id: `${id}${tick}`, laneId: id, tick, value, interp: 'linear' };
    }
  };
  lane('fade', { kind: 'strip', stripId: 'tone', param: 'fader_db' }, [
    [0, 0],
    [1920, -40],
  ]);
  const { performer, heard, play } = stage(song);
  performer.play();
  play(1);
  // A window of 0.02 seconds holds almost nine waves of the tone, so it is sure to catch a crest.
  const peak = (from: number) => Math.max(...heard.slice(from * RATE, (from + 0.02) * RATE).map(Math.abs));
  // Half of the way to -40 dB is -20. The earlier window starts slightly into the fade, at about
  // -0.4 dB, so the difference is nearer to -19.6; a precision of 0 allows half a decibel.
  expect(20 * Math.log10(peak(0.5) / peak(0.01))).toBeCloseTo(-20, 0);
  expect(worstBreak(heard.slice(500))).toBeLessThan(0.001);
});

/** A long note, with a lane that may hush it. */
function heldNote(program: number, isHushed = false): Tables {
  const instrument = { engine: 'synth', program } as const;
  const song = testSong({ bars: 4, tracks: [{ id: 'a', instrument, notes: [[0, 16, 60]] }] });
  if (!isHushed) return song;
  // With the point of value 0 at the start, this controller hushes the note from its first tick
  // on.
  song.lanes.l = { id: 'l', target: { kind: 'controller', trackId: 'a', controller: 'cc11' } };
  song.controlPoints.p = { id: 'p', laneId: 'l', tick: 0, value: 0, interp: 'linear' };
  return song;
}

test('what a lane has moved is in its usual place when the lane is gone', () => {
  const { performer, change, heard, play } = stage(heldNote(16, true));
  const peak = () => {
    play(0.3);
    // `splice(0)` takes everything out of `heard`, so each call judges its own 0.3 seconds, and of
    // those only the last 20 blocks.
    return Math.max(
      ...heard
        .splice(0)
        .slice(-BLOCK * 20)
        .map(Math.abs),
    );
  };
  performer.play();
  expect(peak()).toBeLessThan(0.001);
  change(heldNote(16));
  expect(peak()).toBeGreaterThan(0.01);
});

test('what a track still plays when it is frozen stays as soft as its lane has it', () => {
  const song = heldNote(89, true);
  const { performer, heard, play } = stage(song);
  performer.play();
  play(1);
  heard.length = 0;
  const strips = { a: { frozen: true, frozenPath: 'a.wav' } };
  song.project._ = { ...song.project._, mixer: { strips } };
  // This planner finds no sound for the frozen track, so whatever is heard can only be what the
  // synth still plays. It has to stay under the lane's hush, though the track has changed over to
  // its rendering.
  performer.update(new Planner(() => 'missing').plan(song).song);
  play(0.3);
  expect(Math.max(...heard.map(Math.abs))).toBeLessThan(0.001);
});

test('a limiter on the master makes all of it late alike, clicks too', () => {
  const heardWith = (inserts: StripRow['inserts']) => {
    // At -20 dB the tone stays far below the limiter's threshold of 0 dB. A limiter that had to
    // turn anything down would change the samples, and they could not be compared exactly.
    const song = toneSong({ faderDb: -20 });
    song.strips.master = { id: 'master', kind: 'master', faderDb: 0, ...(inserts && { inserts }) };
    const { performer, heard, play } = stage(song);
    // The clicks are part of both recordings, so one that came early past the limiter would show
    // as a difference.
    performer.metronome.on = true;
    performer.play();
    play(1.2);
    return { heard, latency: performer.mixer.master.latency };
  };
  const plain = heardWith(undefined);
  const limited = heardWith(insert({ type: 'dynamics', kind: 'limiter', thresholdDb: 0 }));
  expect(plain.latency).toBe(0);
  expect(limited.latency).toBeGreaterThan(0);
  const late = limited.heard.slice(limited.latency);
  // -1 means that no sample differs: without its first `latency` frames, the limited sound equals
  // the plain one bit for bit.
  expect(late.findIndex((sample, index) => sample !== plain.heard[index])).toBe(-1);
});
