import { TYPES } from './model.ts';

/** A record is given as the list of its members, bytes are written as they are. */
export type Plain = string | number | boolean | Uint8Array | readonly Plain[];

/** An identifier's 16 bytes: its first three numbers are stored with the low byte first. */
export function auid(id: string): Buffer {
  const bytes = Buffer.from(id.replaceAll('-', ''), 'hex');
  for (const [from, to] of [
    [0, 4],
    [4, 6],
    [6, 8],
  ])
    bytes.subarray(from, to).reverse();
  return bytes;
}

function integer(value: number, size: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigInt64LE(BigInt(value));
  return bytes.subarray(0, size);
}

/** A number as a fraction of two numbers of 32 bits. */
export function ratioOf(value: number): [number, number] {
  const below = Math.abs(value) < 2 ? 1e9 : 1e6;
  return [Math.round(value * below), below];
}

/** What a property of a plain type holds. */
export function bytesOf(type: string, value: Plain): Buffer {
  if (value instanceof Uint8Array) return Buffer.from(value);
  const [, kind, of, more] = TYPES[type];
  const each = (types: readonly string[]) =>
    Buffer.concat((value as readonly Plain[]).map((one, index) => bytesOf(types[index % types.length], one)));
  if (kind === 'int') return integer(Number(value), of as number);
  if (kind === 'enum' || kind === 'rename') return bytesOf(of as string, value);
  if (kind === 'string') return Buffer.from(`${value}\0`, 'utf16le');
  if (kind === 'names') return auid((of as Record<string, string>)[String(value)]);
  if (type === 'AUID') return auid(String(value));
  if (kind === 'record') return each(Object.values(of as Record<string, string>));
  if (kind === 'list' || kind === 'set') return each([of as string]);
  // Names its own type first. All that is written so here are fractions.
  if (kind === 'indirect')
    return Buffer.concat([Buffer.from([0x4c]), auid(TYPES.Rational[0]), bytesOf('Rational', value)]);
  throw new Error(`AAF: no plain value of type ${type} (${kind}, ${more})`);
}
