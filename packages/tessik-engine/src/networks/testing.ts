import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

// Just enough of the ONNX format (protocol buffers) for networks of a few nodes.
function varint(value: number): Buffer {
  const bytes: number[] = [];
  let left = value;
  for (; left > 127; left = Math.floor(left / 128)) bytes.push((left % 128) | 128);
  return Buffer.from([...bytes, left]);
}
const number = (field: number, value: number) => Buffer.concat([varint(field * 8), varint(value)]);
const part = (field: number, ...content: (string | Uint8Array)[]) => {
  const bytes = Buffer.concat(content.map((one) => Buffer.from(one)));
  return Buffer.concat([varint(field * 8 + 2), varint(bytes.length), bytes]);
};

/** The numbers that the format has for types. */
const TYPES = { float32: 1, int64: 7, bool: 9, float16: 10 };
type Type = keyof typeof TYPES;

/** A text stands for any size. */
type Size = number | string;
const port = (field: number, name: string, shape: Size[], type: Type) => {
  const sizes = shape.map((size) => part(1, typeof size === 'string' ? part(2, size) : number(1, size)));
  return part(field, part(1, name), part(2, part(1, number(1, TYPES[type]), part(2, ...sizes))));
};
export const input = (name: string, shape: Size[], type: Type = 'float32'): Buffer => port(11, name, shape, type);
export const output = (name: string, shape: Size[], type: Type = 'float32'): Buffer => port(12, name, shape, type);

export function node(type: string, from: string[], to: string, attributes: Record<string, number> = {}): Buffer {
  const given = Object.entries(attributes).map(([name, value]) =>
    part(5, part(1, name), number(3, value), number(20, 2)),
  );
  return part(1, ...from.map((one) => part(1, one)), part(2, to), part(4, type), ...given);
}
/** The same numbers as another type. */
export const cast = (from: string, to: string, type: Type): Buffer => node('Cast', [from], to, { to: TYPES[type] });

export function constant(name: string, shape: number[], values: Float32Array | BigInt64Array): Buffer {
  const type = number(2, TYPES[values instanceof Float32Array ? 'float32' : 'int64']);
  return part(5, ...shape.map((size) => number(1, size)), type, part(8, name), part(9, new Uint8Array(values.buffer)));
}

/** The values of a constant that gives sizes or places. */
export const whole = (...values: number[]): BigInt64Array => BigInt64Array.from(values, BigInt);

/** The bytes of a file that holds these nodes, constants, inputs and outputs. */
export const model = (...graph: Buffer[]): Buffer =>
  Buffer.concat([number(1, 8), part(7, ...graph, part(2, 'test')), part(8, part(1, ''), number(2, 13))]);

const BINS = 2048;
const spectrum: Size[] = ['batch', 4, BINS, 128];

/** Gives back what it gets, with each bin as loud as `gain` says. `work` lets it take longer. */
function spectral(gain: (hertz: number) => number, work = 0): Buffer {
  const mask = Float32Array.from({ length: BINS }, (_, bin) => gain((bin * 44_100) / 4096));
  const turns = Array.from({ length: work }, (_, index) => node('Sin', [`x${index}`], `x${index + 1}`));
  return model(
    node('Mul', ['input', 'mask'], work > 0 ? 'x0' : 'output'),
    ...turns,
    ...(work > 0 ? [node('Identity', [`x${work}`], 'output')] : []),
    constant('mask', [1, 1, BINS, 1], mask),
    input('input', spectrum),
    output('output', spectrum),
  );
}

/** Four stems of which each is a quarter of the song: an eighth from the wave, and one from the spectrum. */
function quarters(): Buffer {
  const wave = [1, 2, 343_980];
  const planes = [1, 4, BINS, 336];
  const fourTimes = (from: string, to: string) => [
    node('Mul', [from, 'eighth'], `${from}-1`),
    node('Unsqueeze', [`${from}-1`, 'one'], `${from}-2`),
    node('Concat', Array(4).fill(`${from}-2`), to, { axis: 1 }),
  ];
  return model(
    ...fourTimes('mix', 'waves'),
    ...fourTimes('spec', 'spectra'),
    constant('eighth', [1], Float32Array.of(0.125)),
    constant('one', [1], whole(1)),
    input('mix', wave),
    input('spec', planes),
    output('spectra', [1, 4, ...planes.slice(1)]),
    output('waves', [1, 4, ...wave.slice(1)]),
  );
}

const MODELS = {
  /** Finds all of the song. */
  Everything: () => spectral(() => 1),
  /** Finds what lies below 1 kHz. */
  Low: () => spectral((hertz) => (hertz < 1000 ? 1 : 0)),
  /** Takes about a minute for a second of sound. */
  Slow: () => spectral(() => 1, 4000),
  Quarters: quarters,
};

/** Writes small models that take sounds apart into a folder, and the table of their parameters. */
export function writeTestModels(folder: string, names: (keyof typeof MODELS)[]): { table: string } {
  const entries = names.map((name) => {
    const file = MODELS[name]();
    writeFileSync(join(folder, `${name}.onnx`), file);
    const numbers = { mdx_dim_f_set: BINS, mdx_dim_t_set: 7, mdx_n_fft_scale_set: 4096, compensate: 1 };
    return [createHash('md5').update(file).digest('hex'), { ...numbers, primary_stem: 'Vocals' }];
  });
  const table = join(folder, 'table.json');
  writeFileSync(table, JSON.stringify(Object.fromEntries(entries)));
  return { table };
}
