/*
 * Checks the amp models at three levels: the numbers a network computes, the refusal of files that
 * can't be used, and the finished effect in a song. Models are written as plain objects with
 * computed weights and pass through `readAmp` as JSON text, as a file's content would. `answer`
 * runs a bare network, while the last test goes through `createEffect` and so includes levels,
 * offset removal and the song's rate.
 */
import { expect, test } from 'vitest';
import { BLOCK, createEffect } from '../index.ts';
import { Convolutions } from './convolutions.ts';
import { readAmp, UnreadableAmp } from './file.ts';
import { Lstm } from './lstm.ts';

/**
 * Repeatable weights between -0.5 and 0.5 without a simple pattern, so that weights read in the
 * wrong order would change the result.
 */
const weightsOf = (count: number) => Array.from({ length: count }, (_, index) => 0.5 * Math.sin(1.7 * index + 0.4));

const array = { input_size: 1, condition_size: 1, channels: 3, kernel_size: 3, dilations: [1, 4], activation: 'Tanh' };
/**
 * Five taps and one bias make six weights; the refusals below vary this count by one. The tone in
 * `answer` starts at 0, so frame 0 gives the bias alone: 0.5 · sin(1.7 · 5 + 0.4) = 0.2505, the
 * first expected figure.
 */
const tiny = { architecture: 'Linear', config: { receptive_field: 5, bias: true }, weights: weightsOf(6) };
/**
 * `more` is spread last, so a row can replace any field, such as the version.
 */
const wave = (layers: object[], weights: number, more = {}) => ({
  ...{ version: '0.5.4', architecture: 'WaveNet', config: { layers }, weights: weightsOf(weights) },
  ...more,
});

/** What the model makes of a tone that begins after silence. */
function answer(file: object, frames: number): Float32Array {
  const { network } = readAmp(JSON.stringify(file));
  const runs = network.type === 'lstm' ? new Lstm(network) : new Convolutions(network);
  // Rounded up to whole blocks, because `run` is given exactly `BLOCK` frames each time and
  // overwrites them with its answer.
  const sound = Float32Array.from({ length: Math.ceil(frames / BLOCK) * BLOCK }, (_, t) => 0.8 * Math.sin(0.11 * t));
  for (let from = 0; from < sound.length; from += BLOCK) runs.run(sound.subarray(from, from + BLOCK));
  return sound;
}

// The figures are those of the trainer's own player.
test.each<[string, object, number[]]>([
  [
    'two arrays',
    wave(
      [
        { ...array, head_size: 2, gated: false, head_bias: false },
        { ...array, input_size: 3, channels: 2, dilations: [2], head_size: 1, gated: false, head_bias: true },
      ],
      131,
    ),
    [0.02943, 0.10092, -0.05137, 0.03856],
  ],
  [
    'gates',
    wave([{ ...array, head_size: 1, gated: true, head_bias: true }], 164),
    [-0.2453, -0.16577, -0.32679, -0.2389],
  ],
  [
    'kernels of several lengths and a long head',
    wave(
      [
        {
          ...{ input_size: 1, condition_size: 1, channels: 3, kernel_sizes: [6, 2], dilations: [1, 4] },
          ...{ activation: { type: 'LeakyReLU', negative_slope: 0.01 }, bottleneck: 3, head1x1: { active: false } },
          head: { out_channels: 1, kernel_size: 4, bias: true },
        },
      ],
      125,
      { version: '0.7.0' },
    ),
    [-0.15053, -0.14365, -0.1642, -0.157],
  ],
  [
    'a state',
    { architecture: 'LSTM', config: { input_size: 1, hidden_size: 3, num_layers: 2 }, weights: weightsOf(160) },
    [0.31429, 0.30872, 0.29777, 0.31182],
  ],
  [
    'a plain chain',
    {
      architecture: 'ConvNet',
      config: { channels: 3, dilations: [1, 2, 4], batchnorm: false, activation: 'ReLU' },
      weights: weightsOf(55),
    },
    [-0.35185, -0.3471, -0.4988, -0.31354],
  ],
  [
    'batches',
    {
      architecture: 'ConvNet',
      config: { channels: 3, dilations: [1, 2], batchnorm: true, activation: 'Tanh' },
      weights: weightsOf(54).map((weight) => Math.abs(weight) + 0.01),
    },
    [0.47739, 0.68523, 0.23133, 0.50522],
  ],
  ['one filter', tiny, [0.25051, 0.48755, -0.02997, 0.26634]],
  [
    'several sizes',
    { architecture: 'SlimmableContainer', config: { submodels: [{ max_value: 1, model: tiny }] }, weights: [] },
    [0.25051, 0.48755, -0.02997, 0.26634],
  ],
])('an amp with %s sounds as it was trained', (_, file, expected) => {
  // Beyond the point at which the past moves back.
  const sound = answer(file, 3000);
  // Four frames are compared, each to within 0.00005: the very first, two soon after it and one
  // far into the tone.
  for (const [index, frame] of [0, 10, 100, 1000].entries()) expect(sound[frame]).toBeCloseTo(expected[index], 4);
  expect(sound.every(Number.isFinite)).toBe(true);
});

// Each row is valid JSON and has to be caught by its meaning. For example, 1e99 is an ordinary
// double but infinite as a 32-bit float, and `constructor` and `toString` are found on every plain
// object, so a careless lookup by name would accept them. The row with 200 dilations would need a
// past of 2 · 65,536 · 200 = 26,214,400 frames.
test.each<[string, object]>([
  ['no weights', { ...tiny, weights: [] }],
  ['a weight too few', { ...tiny, weights: weightsOf(5) }],
  ['a weight too many', { ...tiny, weights: weightsOf(7) }],
  ['a text for a weight', { ...tiny, weights: [...weightsOf(5), '1'] }],
  ['a weight without end', { ...tiny, weights: [...weightsOf(5), 1e99] }],
  ['a kind that every object has', { ...tiny, architecture: 'constructor' }],
  ['no kind', { hello: 1 }],
  ['half a tap', { ...tiny, config: { receptive_field: 5.5, bias: true } }],
  ['a rate that no sound has', { ...tiny, sample_rate: 1 }],
  ['a memory of gigabytes', wave([{ ...array, dilations: Array(200).fill(65_536), head_size: 1 }], 9000)],
  ['an unknown activation', wave([{ ...array, activation: 'toString', head_size: 1 }], 131)],
  [
    'arrays that don’t fit',
    wave(
      [
        { ...array, head_size: 2 },
        { ...array, head_size: 1 },
      ],
      262,
    ),
  ],
  ['a filter that isn’t computed here', wave([{ ...array, head_size: 1, conv_pre_film: { active: true } }], 131)],
  [
    'a container in a container',
    { architecture: 'SlimmableContainer', config: { submodels: [{ model: { architecture: 'SlimmableContainer' } }] } },
  ],
])('a model with %s is refused with a reason', (_, file) => {
  // A function, since `toThrow` has to make the call itself; it runs once for each expectation.
  const read = () => readAmp(JSON.stringify(file));
  expect(read).toThrow(UnreadableAmp);
  // The reason is for people to read, so a missing field must not show up in it as the word
  // `undefined`.
  expect(read).not.toThrow(/undefined/);
});

test('an amp hears both sides, begins in silence, and keeps its pitch in a song of another rate', () => {
  // Can name `node` before its declaration because it is first called further down, when `node`
  // has its value.
  const amp = (rate: number) => createEffect(node, rate, { amp: { ...readAmp(JSON.stringify(tiny)), key: '' } })!;
  const node = { type: 'custom', kind: 'tessik.nam', assetPath: 'a.nam', outputDb: 6 } as const;
  const heard = [48_000, 44_100].map((rate) => {
    const left = Float32Array.from({ length: rate - (rate % BLOCK) }, (_, t) =>
      Math.sin((2 * Math.PI * 440 * t) / rate),
    );
    // The right side starts silent, so the equality below shows that the answer reaches both
    // sides.
    const right = new Float32Array(left.length);
    const effect = amp(rate);
    const silence = [new Float32Array(BLOCK), new Float32Array(BLOCK)] as const;
    effect.process(...silence);
    // This model gives 0.25 for silence, so the very first block stays quiet only if that offset
    // is already settled when the effect is made.
    expect(Math.max(...silence[0].map(Math.abs))).toBeLessThan(1e-5);
    for (let from = 0; from < left.length; from += BLOCK)
      effect.process(left.subarray(from, from + BLOCK), right.subarray(from, from + BLOCK));
    expect(right).toEqual(left);
    // Leaves out the first half second, so that the start of the tone doesn't count in the
    // measurement.
    const later = left.subarray(rate / 2);
    // Counts upward passes through 0, one for each cycle. Over half a second one pass more or less
    // shifts the result by about 2 Hz, which the margin of 3 allows for.
    const crossings = later.filter((sample, at) => at > 0 && sample >= 0 && later[at - 1] < 0).length;
    return { hertz: (crossings * rate) / later.length, peak: Math.max(...later) };
  });
  for (const { hertz, peak } of heard) {
    expect(Math.abs(hertz - 440)).toBeLessThan(3);
    // Compares the loudness with that of the run at 48,000, to within one percent.
    expect(Math.abs(peak / heard[0].peak - 1)).toBeLessThan(0.01);
  }
});
