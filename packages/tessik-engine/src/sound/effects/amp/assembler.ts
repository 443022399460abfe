/** WebAssembly's instructions as bytes, written the way they nest. */
export type Code = readonly number[];

/**
 * LEB128: seven bits to a byte, lowest first, with the top bit set while more follow. 300 becomes
 * 0xac, 0x02.
 */
const unsigned = (value: number): number[] =>
  value < 0x80 ? [value] : [(value & 0x7f) | 0x80, ...unsigned(value >>> 7)];
const signed = (value: number): number[] => {
  const rest = value >> 7;
  // The reader extends the sign from bit 0x40 of the last byte, so that bit must agree with the
  // rest. 64 therefore takes two bytes, 0xc0 and 0x00, while -1 fits in 0x7f.
  const isLast = (rest === 0 && (value & 0x40) === 0) || (rest === -1 && (value & 0x40) !== 0);
  return isLast ? [value & 0x7f] : [(value & 0x7f) | 0x80, ...signed(rest)];
};

export const I32 = 0x7f;
export const F32 = 0x7d;
export const V128 = 0x7b;

/**
 * The index is written as one plain byte, so locals must stay below 128.
 */
export const get = (local: number): Code => [0x20, local];
export const set = (local: number, value: Code): Code => [...value, 0x21, local];
export const number = (value: number): Code => [0x41, ...signed(value)];

/**
 * WebAssembly works on a stack: both operands are put there first, and `a` lies below `b`, which
 * matters for `divide` and `isBelow`.
 */
const binary =
  (...operation: number[]) =>
  (a: Code, b: Code): Code => [...a, ...b, ...operation];
export const plus = binary(0x6a);
export const times = binary(0x6c);
/**
 * Compares without sign, so a negative counter would count as a very large one.
 */
const isBelow = binary(0x49);
export const step = (local: number, by: Code): Code => set(local, plus(get(local), by));

/** Instructions that take four floats at a time. */
const simd = (code: number): number[] => [0xfd, ...unsigned(code)];
/**
 * The 2 promises alignment to 2² = 4 bytes, so an address may point at any single float and not
 * only at every fourth.
 */
const address = (offset: number) => [2, ...unsigned(offset)];
export const load = (from: Code, offset = 0): Code => [...from, ...simd(0), ...address(offset)];
/** One float, four times. */
export const spread = (from: Code, offset = 0): Code => [...from, ...simd(9), ...address(offset)];
/**
 * Leaves nothing on the stack, unlike `load`, so it stands as a statement within a body.
 */
export const store = (to: Code, value: Code): Code => [...to, ...value, ...simd(11), ...address(0)];
export const fill = (value: Code): Code => [...value, ...simd(19)];
export const add = binary(...simd(228));
export const multiply = binary(...simd(230));
export const divide = binary(...simd(231));
export const least = binary(...simd(232));
export const greatest = binary(...simd(233));
/**
 * The four bytes come in the machine's own order; WebAssembly wants the lowest first, as on
 * little-endian machines. 1 gives 0, 0, 128, 63.
 */
export const float = (value: number): Code => fill([0x43, ...new Uint8Array(new Float32Array([value]).buffer)]);

/** Runs at least once, and again while `counter` is below `end`. */
export const repeat = (body: Code, counter: number, end: Code): Code => [
  ...[0x03, 0x40],
  ...body,
  ...isBelow(get(counter), end),
  ...[0x0d, 0, 0x0b],
];

export interface Routine {
  name: string;
  takes: readonly number[];
  /** Types of the locals that follow those that it takes. */
  locals: readonly number[];
  /**
   * Must leave the stack empty, as every routine is declared without a result. Locals are numbered
   * on from the parameters: with three taken, the first own local is 3.
   */
  body: Code;
}

const list = (items: readonly (readonly number[])[]): number[] => [...unsigned(items.length), ...items.flat()];
/**
 * The length counts bytes and not items, so the content has to be complete before it is written.
 */
const section = (id: number, content: readonly number[]): number[] => [id, ...unsigned(content.length), ...content];
/**
 * One byte for each letter, so names must be plain ASCII.
 */
const text = (value: string): number[] => list([...value].map((letter) => [letter.charCodeAt(0)]));

/** A module with these routines over a memory that it is given as `own.memory`. */
export function moduleOf(routines: readonly Routine[]): Uint8Array<ArrayBuffer> {
  const bodies = routines.map(({ locals, body }) => {
    const code = [...list(locals.map((type) => [1, type])), ...body, 0x0b];
    return [...unsigned(code.length), ...code];
  });
  // The format demands this order of sections: types, imports, functions, exports, code. Each
  // routine has a type of its own under the same index, so the function section simply counts up.
  // The imported memory has a numbering of its own and doesn't shift the routines; it must have at
  // least one page of 64 KiB.
  return new Uint8Array([
    ...[0, 0x61, 0x73, 0x6d, 1, 0, 0, 0],
    ...section(1, list(routines.map(({ takes }) => [0x60, ...list(takes.map((type) => [type])), 0]))),
    ...section(2, list([[...text('own'), ...text('memory'), 2, 0, 1]])),
    ...section(3, list(routines.map((_, index) => unsigned(index)))),
    ...section(7, list(routines.map(({ name }, index) => [...text(name), 0, ...unsigned(index)]))),
    ...section(10, list(bodies)),
  ]);
}
