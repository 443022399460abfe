/*
 * Builds a WebAssembly module with the inner loops for models made of convolutions, working on
 * four floats at a time. The routines are written as lists of instructions, in which parameters
 * and locals are known by their index alone, and `loopsOver` compiles them once and binds them to
 * a given memory. Callers put samples and weights into that memory and pass byte addresses.
 * Lengths have to fill whole steps, 32 bytes for `convolve` and 16 for the others, or samples
 * beyond the end would be touched.
 */
import {
  add,
  type Code,
  divide,
  F32,
  fill,
  float,
  get,
  greatest,
  I32,
  least,
  load,
  moduleOf,
  multiply,
  number,
  plus,
  type Routine,
  repeat,
  set,
  spread,
  step,
  store,
  times,
  V128,
} from './assembler.ts';

/** Frames and outputs that a convolution makes at once. */
export const FRAMES = 8;
/**
 * Rows and weights are padded to a multiple of this, since `convolve` always writes four rows.
 */
export const OUTPUTS = 4;
/**
 * Bytes in one vector, which are four floats.
 */
const VECTOR = 16;

/** Addresses and distances are in bytes. */
export interface Loops {
  /**
   * Four rows of outputs, `frames` long. The weights are four biases, four factors of `extra`, then four for each input and
   * tap. `input` is where the oldest tap begins.
   */
  convolve(
    output: number,
    outputStride: number,
    input: number,
    inputStride: number,
    weights: number,
    inputs: number,
    taps: number,
    dilation: number,
    extra: number,
    extraStride: number,
    frames: number,
  ): void;
  /** `scale` · tanh(`inside` · x) + `offset`, in place as all that follow. */
  tanh(from: number, to: number, inside: number, scale: number, offset: number): void;
  /** Below 0 only `slope` of it. */
  rectify(from: number, to: number, slope: number): void;
  /** Held between -1 and 1. */
  clamp(from: number, to: number): void;
  /**
   * `other` is read over the same length as the row that is changed.
   */
  add(from: number, to: number, other: number): void;
  multiply(from: number, to: number, other: number): void;
}

/**
 * Sums eight frames of four outputs over all inputs and taps in locals and stores them once at the
 * end, which spares a load and a store of the outputs for each tap.
 */
function convolve(): Routine {
  const [output, outputRow, input, inputRow, weights, inputs, taps, dilation, extra, extraRow, frames] =
    Array(11).keys();
  // Locals are numbered on from the eleven parameters. These six are integers and the eleven from
  // 17 on are vectors, so the list in `locals` below has to keep the same order and counts.
  const [frame, place, at, tap, channel, weight] = [11, 12, 13, 14, 15, 16];
  // `sums` is the first of eight, two for each output: the second half of output 3 is 20 + 2 * 3 +
  // 1 = 27.
  const [early, late, factor, sums] = [17, 18, 19, 20];
  const each = (body: (output: number) => Code): Code =>
    Array.from({ length: OUTPUTS }, (_, index) => body(index)).flat();
  // `frame` counts in bytes, so it is added to the address as it is.
  const row = (base: number, stride: number, index: number): Code =>
    plus(plus(get(base), get(frame)), times(get(stride), number(index)));

  // The sums start at bias + factor * extra. The factor of output 2 lies at byte 16 + 4 * 2 = 24.
  // With an `extraStride` of 0 all four outputs read the same row.
  const begin = each((index) => [
    ...set(factor, spread(get(weights), VECTOR + 4 * index)),
    ...[0, 1].flatMap((half) => {
      const other = multiply(get(factor), load(row(extra, extraRow, index), half * VECTOR));
      return set(sums + 2 * index + half, add(spread(get(weights), 4 * index), other));
    }),
  ]);
  // The eight input frames are loaded once and serve all four outputs. Then `weight` moves on by
  // four weights and `at` by one dilation towards the newer taps.
  const addTap: Code = [
    ...set(early, load(get(at))),
    ...set(late, load(get(at), VECTOR)),
    ...each((index) => [
      ...set(factor, spread(get(weight), 4 * index)),
      ...set(sums + 2 * index, add(get(sums + 2 * index), multiply(get(factor), get(early)))),
      ...set(sums + 2 * index + 1, add(get(sums + 2 * index + 1), multiply(get(factor), get(late)))),
    ]),
    ...step(weight, number(VECTOR)),
    ...step(at, get(dilation)),
    ...step(tap, number(1)),
  ];
  // `at` and `tap` start anew for each input, but `weight` runs on, because the next input's
  // weights follow directly.
  const addInput: Code = [
    ...set(at, get(place)),
    ...set(tap, number(0)),
    ...repeat(addTap, tap, get(taps)),
    ...step(place, get(inputRow)),
    ...step(channel, number(1)),
  ];
  const end = each((index) =>
    [0, 1].flatMap((half) =>
      store(plus(row(output, outputRow, index), number(half * VECTOR)), get(sums + 2 * index + half)),
    ),
  );
  // Every eight frames use the same weights, so `weight` goes back to the first one, behind the 32
  // bytes of biases and factors.
  const body: Code = [
    ...begin,
    ...set(weight, plus(get(weights), number(2 * VECTOR))),
    ...set(place, plus(get(input), get(frame))),
    ...set(channel, number(0)),
    ...repeat(addInput, channel, get(inputs)),
    ...end,
    ...step(frame, number(FRAMES * 4)),
  ];
  return {
    name: 'convolve',
    takes: Array(11).fill(I32),
    locals: [...Array(6).fill(I32), ...Array(3 + 2 * OUTPUTS).fill(V128)],
    body: repeat(body, frame, times(get(frames), number(4))),
  };
}

/** Changes four floats at a time. `value` finds them at local 0, and what else it takes from local 2 on. */
const inPlace = (name: string, more: readonly number[], value: Code, locals: readonly number[] = []): Routine => ({
  name,
  takes: [I32, I32, ...more],
  locals,
  body: repeat([...store(get(0), value), ...step(0, number(VECTOR))], 0, get(1)),
});

/** With another row beside it, which begins at local 2. */
const withOther = (name: string, operation: (a: Code, b: Code) => Code): Routine => ({
  ...inPlace(name, [I32], []),
  body: repeat(
    [...store(get(0), operation(load(get(0)), load(get(2)))), ...step(0, number(VECTOR)), ...step(2, number(VECTOR))],
    0,
    get(1),
  ),
});

/** x · P(x²) / Q(x²), the highest powers first; within 2e-6 of the true value. */
const TANH = {
  limit: 7,
  over: [1.2373768e-5, 3.0338355e-3, 0.13001191, 0.9999998],
  under: [2.7735267e-7, 2.5064696e-4, 2.4149585e-2, 0.46334444, 1],
};

/**
 * Sigmoid comes from the same routine, as 0.5 * tanh(0.5 * x) + 0.5.
 */
function tanh(): Routine {
  const [inside, scale, offset, x, square] = [2, 3, 4, 5, 6];
  // Nests the powers: three factors a, b, c become (a * x² + b) * x² + c.
  const powers = ([first, ...others]: number[]): Code =>
    others.reduce((sum: Code, factor) => add(multiply(sum, get(square)), float(factor)), float(first));
  // The polynomial below has the higher degree, so far out the quotient would sink back towards 0.
  // At 7 tanh is already within 2e-6 of 1.
  const held = least(greatest(multiply(load(get(0)), fill(get(inside))), float(-TANH.limit)), float(TANH.limit));
  const result = divide(multiply(get(x), powers(TANH.over)), powers(TANH.under));
  return {
    name: 'tanh',
    takes: [I32, I32, F32, F32, F32],
    locals: [V128, V128],
    body: repeat(
      [
        ...set(x, held),
        ...set(square, multiply(get(x), get(x))),
        ...store(get(0), add(multiply(result, fill(get(scale))), fill(get(offset)))),
        ...step(0, number(VECTOR)),
      ],
      0,
      get(1),
    ),
  };
}

/**
 * The names have to be those of the methods in `Loops`, as nothing checks the cast of the exports.
 * `rectify` takes the greater of x and slope * x, which is right for slopes from 0 to 1: -2 with
 * 0.01 gives -0.02, while 2 stays 2.
 */
const ROUTINES = [
  convolve(),
  tanh(),
  inPlace('rectify', [F32], greatest(load(get(0)), multiply(load(get(0)), fill(get(2))))),
  inPlace('clamp', [], least(greatest(load(get(0)), float(-1)), float(1))),
  withOther('add', add),
  withOther('multiply', multiply),
];

let compiled: WebAssembly.Module | undefined;

export function loopsOver(memory: WebAssembly.Memory): Loops {
  // Compiled at the first call and shared by all later ones; only the instance belongs to one
  // memory.
  compiled ??= new WebAssembly.Module(moduleOf(ROUTINES));
  return new WebAssembly.Instance(compiled, { own: { memory } }).exports as unknown as Loops;
}
