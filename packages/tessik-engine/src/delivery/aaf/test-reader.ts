import { ancestryOf, CLASSES } from './model.ts';
import { auid } from './values.ts';

const END = 0xfffffffe;

interface Entry {
  id: string;
  content: Buffer;
  inside: Map<string, Entry>;
}

/** A compound file with sectors of 4096 bytes, by the names of its entries. */
function readContainer(file: Buffer): Entry {
  const sectors = Array.from({ length: file.readUInt32LE(44) }, (_, index) => file.readUInt32LE(76 + index * 4));
  const next = (sector: number) => file.readUInt32LE((sectors[sector >> 10] + 1) * 4096 + (sector & 1023) * 4);
  const chain = (first: number) => {
    const pieces: Buffer[] = [];
    for (let at = first; at !== END; at = next(at)) pieces.push(file.subarray((at + 1) * 4096, (at + 2) * 4096));
    return Buffer.concat(pieces);
  };
  const directory = chain(file.readUInt32LE(48));
  const small = chain(directory.readUInt32LE(116));
  const smallTable = chain(file.readUInt32LE(60));
  const read = (index: number): Entry => {
    const entry = directory.subarray(index * 128, index * 128 + 128);
    const size = Number(entry.readBigUInt64LE(120));
    const inside = new Map<string, Entry>();
    const visit = (one: number) => {
      if (one === 0xffffffff) return;
      const at = one * 128;
      visit(directory.readUInt32LE(at + 68));
      inside.set(directory.toString('utf16le', at, at + directory.readUInt16LE(at + 64) - 2), read(one));
      visit(directory.readUInt32LE(at + 72));
    };
    visit(entry.readUInt32LE(76));
    const pieces: Buffer[] = [];
    if (size < 4096)
      for (let at = size > 0 ? entry.readUInt32LE(116) : END; at !== END; at = smallTable.readUInt32LE(at * 4))
        pieces.push(small.subarray(at * 64, at * 64 + 64));
    const whole = size < 4096 || index === 0 ? Buffer.concat(pieces) : chain(entry.readUInt32LE(116));
    return { id: entry.toString('hex', 80, 96), content: whole.subarray(0, size), inside };
  };
  return read(0);
}

export interface Found {
  is: string;
  /** Plain values and references as bytes. */
  fields: Record<string, Buffer>;
  one: Record<string, Found>;
  many: Record<string, Found[]>;
}

const NAMES = new Map(Object.entries(CLASSES).map(([name, [id]]) => [auid(id).toString('hex'), name]));

function readObject({ id, inside }: Entry): Found {
  const { content } = inside.get('properties')!;
  const is = NAMES.get(id)!;
  const names = new Map(
    ancestryOf(is).flatMap(([, , , properties]) =>
      Object.entries(properties).map(([name, [number]]): [number, string] => [number, name]),
    ),
  );
  const found: Found = { is, fields: {}, one: {}, many: {} };
  const count = content.readUInt16LE(2);
  let at = 4 + count * 6;
  for (let i = 0; i < count; i++) {
    const [number, form, size] = [0, 2, 4].map((offset) => content.readUInt16LE(4 + i * 6 + offset));
    const name = names.get(number)!;
    const bytes = content.subarray(at, at + size);
    const place = textOf(bytes);
    at += size;
    if (form === 0x22) found.one[name] = readObject(inside.get(place)!);
    else if (form === 0x32 || form === 0x3a) {
      const length = inside.get(`${place} index`)!.content.readUInt32LE(0);
      found.many[name] = Array.from({ length }, (_, key) => readObject(inside.get(`${place}{${key.toString(16)}}`)!));
    } else found.fields[name] = form === 0x42 ? inside.get(textOf(bytes.subarray(1)))!.content : bytes;
  }
  return found;
}

export const textOf = (bytes: Buffer): string => bytes.toString('utf16le').replace(/\0.*$/s, '');
export const numberOf = (bytes: Buffer): number => Number(bytes.readBigInt64LE());

/** The header of an AAF file, with all that it leads to. */
export const readAaf = (file: Buffer): Found => readObject(readContainer(file).inside.get('Header-2')!);
