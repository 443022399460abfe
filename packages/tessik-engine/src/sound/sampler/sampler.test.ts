/*
 * Plays small SFZ texts through a real `Sampler` and compares the loudness at chosen moments with
 * numbers that can be worked out by hand. Each text is written to a folder beside raw sample
 * files, parsed into a patch and handed to the sampler together with its materials. Timed acts are
 * then fed in between rendered pieces, and single frames are picked from the finished buffers.
 * Since the samples hold constant values, a sum such as 0.3 shows which regions sounded together.
 * The two tables cover separate strikes and longer courses of events; the last tests cover
 * repeatable chance and odd opcode values.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import type { Material } from '../../material/index.ts';
import { patchOf } from '../../samplers/index.ts';
import { Pages, Sampler } from './index.ts';

/**
 * The same rate serves the sampler and the files, so a note at its root key steps through a sample
 * frame by frame.
 */
const RATE = 48_000;
/**
 * Ten milliseconds, the grid on which acts take effect.
 */
const PIECE = 480;
/** Samples of two seconds, each of which is one number throughout: what is heard tells which of them sound, and how loud. */
const SAMPLES: Record<string, number[]> = { a: [0.1], b: [0.2], c: [0.4], sides: [0.1, 0.3] };

/**
 * Lists of these have to be in order of time, because only the front one is looked at before each
 * piece.
 */
type Act = [second: number, act: (sampler: Sampler) => void];
const on =
  (key = 60, velocity = 127) =>
  (sampler: Sampler) =>
    sampler.noteOn(key, velocity);
const off =
  (key = 60) =>
  (sampler: Sampler) =>
    sampler.noteOff(key);
const control = (name: string, value: number) => (sampler: Sampler) => sampler.control(name, value);

function instrument(text: string, sampler = new Sampler(RATE, new Pages())): Sampler {
  const folder = folderWith({ 'a.sfz': text });
  const materials = Object.entries(SAMPLES).map(([name, values]): [string, Material] => {
    const file = join(folder, `${name}.f32`);
    // Raw floats with the channels interleaved: `sides` alternates 0.1 and 0.3, so it holds twice
    // as many numbers as `a` for the same count of frames.
    writeFileSync(
      file,
      Float32Array.from({ length: 2 * RATE * values.length }, (_, i) => values[i % values.length]),
    );
    // The key is the path a region names, while the data lies in the `.f32` file. A region whose
    // path has no entry here stays silent instead of failing.
    return [
      join(folder, `${name}.wav`),
      { file, channels: values.length as 1 | 2, frames: 2 * RATE, sampleRate: RATE },
    ];
  });
  const asset = { path: join(folder, 'a.sfz') };
  sampler.play(patchOf({ engine: 'sfz', asset }, ({ path }) => path)!, Object.fromEntries(materials));
  return sampler;
}

/** What stands on the left, and on the right where that differs, at some moments. */
function heard(sampler: Sampler, acts: Act[], seconds: number[]): (number | [number, number])[] {
  // One piece more than the latest moment needs, so that its frame lies inside: 0.05 s is frame
  // 2400, and the buffer has 2880.
  const left = new Float32Array(Math.ceil((Math.max(...seconds) * RATE) / PIECE + 1) * PIECE);
  const right = new Float32Array(left.length);
  const waiting = [...acts];
  for (let at = 0; at < left.length; at += PIECE) {
    // An act comes before the piece that begins at or after its time, so a moment equal to an
    // act's time is already heard with that act done.
    while (waiting.length > 0 && waiting[0][0] * RATE <= at) waiting.shift()![1](sampler);
    sampler.render(left, right, at, PIECE);
  }
  // Rounding hides the inexactness of 32-bit floats. Adding 0 turns -0 into 0, which `toEqual`
  // tells apart.
  const round = (value: number) => Math.round(value * 1000) / 1000 + 0;
  return seconds.map((second) => {
    const at = Math.round(second * RATE);
    const sides = [round(left[at]), round(right[at])] as [number, number];
    return sides[0] === sides[1] ? sides[0] : sides;
  });
}

/**
 * A note begins every 0.2 s and is let go after 0.1 s, which leaves its release 0.15 s to die down
 * before the next note is measured.
 */
const strike = (...velocities: number[]): Act[] =>
  velocities.flatMap((velocity, index): Act[] => [
    [index * 0.2, on(60, velocity)],
    [index * 0.2 + 0.1, off()],
  ]);
const strikes = (count: number) => strike(...Array.from({ length: count }, () => 127));
/**
 * Halfway between a note's start and its end, while the key is still down.
 */
const moments = (count: number) => Array.from({ length: count }, (_, index) => index * 0.2 + 0.05);

// Some levels worked out: velocity 64 gives 0.4 · (64/127)² = 0.102; velocity 40 lies halfway from
// 20 to 60, so the layers give 0.1 + 0.2; 14 and 6 dB add up to 20, which is ten times 0.1. A
// controller at 0.5 stands at 63.5 of 127 and still passes `hicc75=63` but not `locc75=64`, hence
// 0.1 + 0.2. Panned hard left, a sound gets √2 times its level, 0.141.
it.each<[string, string, Act[], (number | [number, number])[]]>([
  ['as loud as its file', '<region> sample=a.wav', strikes(1), [0.1]],
  ['with the sides of its file', '<region> sample=sides.wav', strikes(1), [[0.1, 0.3]]],
  ['softly by the square of the velocity', '<region> sample=c.wav', strike(127, 64), [0.4, 0.102]],
  ['as loudly as it is told', '<region> sample=a.wav amp_veltrack=0 volume=20', strike(127, 1), [1, 1]],
  [
    'along its own curve of velocities',
    '<region> sample=a.wav amp_velcurve_64=1 amp_velcurve_1=0.5',
    strike(1, 64, 100),
    [0.05, 0.1, 0.1],
  ],
  [
    'only the layer of the velocity',
    '<region> sample=a.wav hivel=63 amp_veltrack=0 <region> sample=b.wav lovel=64 amp_veltrack=0',
    strike(63, 64),
    [0.1, 0.2],
  ],
  [
    'layers that fade into each other',
    `<global> amp_veltrack=0 xf_velcurve=gain
     <region> sample=b.wav xfout_lovel=20 xfout_hivel=60 <region> sample=c.wav xfin_lovel=20 xfin_hivel=60`,
    strike(20, 40, 60),
    [0.2, 0.3, 0.4],
  ],
  [
    'what its controllers let sound at first',
    `<control> set_cc74=64 set_hdcc75=0.5 <group> locc74=1 <region> sample=a.wav
     <region> sample=b.wav hicc75=63 <region> sample=c.wav locc75=64 <region> sample=c.wav locc76=1`,
    strikes(1),
    [0.3],
  ],
  [
    'at the level of its controllers, along a curve',
    `<control> set_hdcc20=0.5 <curve> curve_index=9 v000=0 v064=0 v127=1
     <region> sample=a.wav amplitude_oncc20=100 <region> sample=c.wav amplitude_oncc20=100 amplitude_curvecc20=9`,
    strikes(1),
    [0.05],
  ],
  [
    'with what groups add, and one program',
    '<group> group_volume=14 master_volume=6 <region> sample=a.wav <region> sample=c.wav loprog=1 hiprog=1',
    strikes(1),
    [1],
  ],
  [
    'its samples in turn',
    `<group> seq_length=3 <region> sample=a.wav seq_position=1 <region> sample=b.wav seq_position=2
     <region> sample=c.wav seq_position=3`,
    strikes(4),
    [0.1, 0.2, 0.4, 0.1],
  ],
  ['on one side', '<region> sample=a.wav pan=-100', strikes(1), [[0.141, 0]]],
  ['without width', '<region> sample=sides.wav width=0', strikes(1), [0.2]],
])('plays %s', (_, text, acts, levels) => {
  expect(heard(instrument(text), acts, moments(levels.length))).toEqual(levels);
});

// The moments stay below the two seconds of a sample, except in the loop case, where 2.9 s can
// only be heard through the loop. With the pedal, the release sample counts from key down to the
// lift of the pedal: one second at 10 dB per second makes 0.2 into 0.063. Limits count notes
// rather than regions, so both samples of the newest note stay and give 0.3. Key 25 lies below
// `lokey`, so it switches without sounding.
it.each<[string, string, Act[], number[], number[]]>([
  [
    'a pedal holds a note, and what follows it comes when that is lifted',
    '<region> sample=a.wav <region> sample=b.wav trigger=release rt_decay=10',
    [
      [0, on()],
      [0.2, control('sustain', 127)],
      [0.4, off()],
      [1, control('sustain', 0)],
    ],
    [0.3, 0.9, 1.1],
    [0.1, 0.1, 0.063],
  ],
  [
    'a pedal that is half down lets a note fall more slowly',
    '<region> sample=c.wav ampeg_release=0.09 ampeg_releasecc64=9 ampeg_dynamic=1 sustain_cc=90',
    [
      [0, on()],
      [0.1, control('sustain', 127)],
      [0.2, off()],
      [1.2, control('sustain', 0)],
    ],
    [0.15, 1.2, 1.3],
    [0.4, 0.148, 0],
  ],
  [
    'a one-shot rings to its end, and fades when the playhead leaves',
    '<region> sample=a.wav loop_mode=one_shot',
    [
      [0, on()],
      [0.1, off()],
      [1, (sampler) => sampler.leave(new Set())],
    ],
    [0.9, 1.4],
    [0.1, 0],
  ],
  [
    'a loop goes on while its key is held',
    '<region> sample=a.wav loop_mode=loop_continuous loop_start=100 loop_end=9000',
    [
      [0, on()],
      [3, off()],
    ],
    [2.9, 3.1],
    [0.1, 0],
  ],
  [
    'a sound of another group ends it',
    '<region> sample=a.wav key=60 group=1 off_by=2 loop_mode=one_shot <region> sample=b.wav key=61 group=2',
    [
      [0, on()],
      [0.2, on(61)],
    ],
    [0.1, 0.4],
    [0.1, 0.2],
  ],
  [
    'a key has room for one note',
    '<region> sample=a.wav note_polyphony=1 loop_mode=one_shot <region> sample=b.wav note_polyphony=1 loop_mode=one_shot',
    [
      [0, on()],
      [0.2, on()],
      [0.4, on(61)],
    ],
    [0.1, 0.3, 0.6],
    [0.3, 0.3, 0.6],
  ],
  [
    'a limit concerns only those that have it',
    '<region> sample=a.wav key=60 <region> sample=b.wav key=61 polyphony=1 <region> sample=c.wav key=62 polyphony=1',
    [
      [0, on(60)],
      [0.2, on(61)],
      [0.4, on(62)],
    ],
    [0.3, 0.6],
    [0.3, 0.5],
  ],
  [
    'a key switches to other samples',
    `<global> lokey=40 sw_default=24 <region> sample=a.wav sw_last=24 <region> sample=b.wav sw_last=25`,
    [
      [0, on()],
      [0.1, off()],
      [0.2, on(25)],
      [0.3, off(25)],
      [0.4, on()],
    ],
    [0.05, 0.25, 0.5],
    [0.1, 0, 0.2],
  ],
  [
    'controllers move what sounds, and go back to where the instrument has them',
    '<control> set_cc20=127 <region> sample=a.wav volume_oncc20=6.0206',
    [
      [0, on()],
      [0.2, control('cc20', 0)],
      [0.4, (sampler) => sampler.control('cc20', undefined)],
    ],
    [0.1, 0.3, 0.5],
    [0.2, 0.1, 0.2],
  ],
  [
    'an envelope falls to its level',
    '<region> sample=c.wav ampeg_attack=0.2 ampeg_hold=0.1 ampeg_decay=0.1 ampeg_sustain=50',
    [[0, on()]],
    [0.1, 0.25, 0.5],
    [0.2, 0.4, 0.2],
  ],
])('%s', (_, text, acts, seconds, levels) => {
  expect(heard(instrument(text), acts, seconds)).toEqual(levels);
});

// Chance comes from a note's number and turns from the history of keys, so a playhead that starts
// in the middle must hear what a run from the beginning would.
it('lets chance and turns depend on the notes before, wherever it begins', () => {
  const text = `<global> hirand=0.5 <region> sample=a.wav <region> sample=b.wav lorand=0.5 hirand=1
    <region> sample=c.wav hirand=1 seq_length=5 seq_position=2`;
  const all = heard(instrument(text), strikes(12), moments(12));
  // Both halves of the chance have to occur among the twelve, or the comparison below would prove
  // little.
  expect(all).toEqual(expect.arrayContaining([0.1, 0.2]));
  const later = instrument(text);
  // Seven notes remembered make the next one number 7. The third sample takes its turn at numbers
  // 1, 6 and 11, so the five notes that follow include one of its turns.
  later.remember(Array.from({ length: 7 }, () => 60));
  expect(heard(later, strikes(5), moments(5))).toEqual(all.slice(7));
});

it('bears numbers that mean nothing', () => {
  const broken = ['NaN', '-1e308', '1e308', 'Infinity', '-1', '0', ''];
  const opcodes = [
    'volume',
    'tune',
    'offset',
    'end',
    'cutoff',
    'ampeg_attack',
    'ampeg_release',
    'pan_oncc7',
    'loop_start',
  ];
  const more = ['seq_length', 'polyphony', 'lfo1_freq', 'eq1_freq', 'eq1_gain', 'delay', 'pitch_keycenter', 'loop_end'];
  for (const value of broken)
    for (const opcode of [...opcodes, ...more]) {
      // The loop and the LFO are there so that the opcodes for them have something to act on. The
      // value under test comes last.
      const text = `<region> sample=a.wav lfo1_pitch=9 loop_mode=loop_continuous ${opcode}=${value}`;
      const levels = heard(instrument(text), strikes(2), [0.05, 0.25]).flat();
      // `NaN` and infinities survive the rounding in `heard`, so they are caught here; the bound
      // catches levels that are finite but far too loud.
      expect(levels.every((level) => Number.isFinite(level) && Math.abs(level) < 100)).toBe(true);
    }
});
