/*
 * Turns a tree of objects, each a class name with its fields, into the storages and streams the
 * container is written from. `rootOf` begins with the dictionary and the header, `storageOf` looks
 * up each field in the model, and `written` picks the stored form by the kind of its type. Objects
 * that belong to others lead back to `storageOf`, so the work follows the tree downwards.
 * References hold just an id and the number of a place, and the list of places is stored once at
 * the root.
 */
import type { FileContent, Storage, Stream } from './container.ts';
import { ancestryOf, CLASSES, propertyOf, TYPES } from './model.ts';
import { auid, bytesOf, type Plain } from './values.ts';

/**
 * `is` has to be a class of the model, and each field a property of that class or of one it comes
 * from; `propertyOf` throws for others.
 */
export interface AafObject {
  is: string;
  fields: Record<string, Plain | AafObject | readonly AafObject[] | FileContent>;
}

export const object = (is: string, fields: AafObject['fields'] = {}): AafObject => ({ is, fields });

const DEFINITION_ID = 0x1b01;

/** Where the definitions lie that others refer to by their ids: the properties that lead there, and the one with the id. */
const TARGETS: Record<string, { path: number[]; key: number }> = {
  ClassDefinition: { path: [1, 3], key: 5 },
  TypeDefinition: { path: [1, 4], key: 5 },
  DataDefinition: { path: [2, 0x3b04, 0x2605], key: DEFINITION_ID },
  ParameterDefinition: { path: [2, 0x3b04, 0x2604], key: DEFINITION_ID },
  InterpolationDefinition: { path: [2, 0x3b04, 0x2609], key: DEFINITION_ID },
  OperationDefinition: { path: [2, 0x3b04, 0x2603], key: DEFINITION_ID },
  ContainerDefinition: { path: [2, 0x3b04, 0x2608], key: DEFINITION_ID },
};

/**
 * Puts all values one after another with the lowest byte first, each in `size` bytes: `numbers(2,
 * 1, 0x2605)` gives 01 00 05 26.
 */
const numbers = (size: 1 | 2 | 4, ...values: number[]): Buffer => {
  const bytes = Buffer.alloc(size * values.length);
  for (const [index, value] of values.entries()) bytes.writeUIntLE(value, index * size, size);
  return bytes;
};

/** The number by which a reference names its target's place, the property with the id there, and the id's size. */
function targetOf(type: string): Buffer {
  // The place is the position in `TARGETS`, and `targetPaths` writes the paths in that same order,
  // so both must go on using the one table. A reference to a DataDefinition starts with 02 00 01
  // 1b 10.
  const name = TYPES[type][2] as string;
  return Buffer.concat([numbers(2, Object.keys(TARGETS).indexOf(name), TARGETS[name].key), numbers(1, 16)]);
}

function targetPaths(): Stream {
  // Each path ends with a zero, and the total in the head counts these too: two paths of two
  // numbers and five of three make 26.
  const paths = Object.values(TARGETS).flatMap(({ path }) => [...path, 0]);
  const head = [numbers(1, 0x4c), numbers(2, Object.keys(TARGETS).length), numbers(4, paths.length)];
  return { name: 'referenced properties', content: Buffer.concat([...head, numbers(2, ...paths)]) };
}

/** Readers work these names out themselves. Collections leave room for the numbers of their members. */
function storedName(property: string, number: number, most: 31 | 21): string {
  // A name that is too long keeps its beginning and its end with a dash between them, and fills
  // the room exactly. With 21 characters and a number of four hex digits, 16 are left, so
  // EssenceDescription would become `EssenceD-ription` before the number.
  const end = `-${number.toString(16)}`;
  const room = most - end.length;
  const half = room >> 1;
  const short = property.length > room ? `${property.slice(0, half)}-${property.slice(half + 1 - room)}` : property;
  return short + end;
}

/** What tells the members of a set apart: a parameter's definition, or what its class names. */
function keyOf({ is, fields }: AafObject): { number: number; bytes: Buffer } {
  // The ancestry holds the very entries of `CLASSES`, so `includes` can compare them by identity.
  // It starts with the class itself, which is why the nearest property marked `u` wins.
  const classes = ancestryOf(is);
  const isParameter = classes.includes(CLASSES.Parameter);
  const unique = classes.flatMap(([, , , properties]) => Object.entries(properties));
  const [name, [number, , type]] = unique.find(([name, [, , , flags]]) =>
    isParameter ? name === 'Definition' : flags.includes('u'),
  )!;
  // A parameter is told apart by the id of its definition, so the number given is that of the id
  // and not that of the `Definition` property.
  return { number: isParameter ? DEFINITION_ID : number, bytes: bytesOf(type, fields[name] as Plain) };
}

interface Written {
  form: number;
  /**
   * The value itself for plain kinds. Owned objects, streams and collections have only the name
   * here under which their content lies beside.
   */
  bytes: Buffer;
  /** What lies beside the object's properties. */
  beside?: (Storage | Stream)[];
}

function collection(name: string, members: readonly AafObject[], isSet: boolean): Written {
  // The head of a set states one key number and one key size, both from the first member. All
  // members therefore need keys of the same property and length.
  const keys = isSet ? members.map(keyOf) : [];
  const list = [numbers(4, members.length, members.length, 0xffffffff)];
  // An empty set names its members' key, too: only sounds may be lacking.
  if (isSet) list.push(numbers(2, keys[0]?.number ?? 0x2701), numbers(1, keys[0]?.bytes.length ?? 32));
  // The numbers must match those in the members' storage names, which are hexadecimal: the
  // eleventh member has number 10 and lies in `{a}`.
  for (const index of members.keys())
    list.push(isSet ? Buffer.concat([numbers(4, index, 1), keys[index].bytes]) : numbers(4, index));
  return {
    form: isSet ? 0x3a : 0x32,
    bytes: bytesOf('aafString', name),
    beside: [
      { name: `${name} index`, content: Buffer.concat(list) },
      ...members.map((member, index) => storageOf(`${name}{${index.toString(16)}}`, member)),
    ],
  };
}

function written(property: string, number: number, type: string, value: AafObject['fields'][string]): Written {
  const [, kind, of] = TYPES[type];
  // Only lists and sets have an element to look at. Everything that none of the cases below takes
  // ends up as plain bytes among the properties.
  const element = kind === 'list' || kind === 'set' ? TYPES[of as string] : undefined;
  if (kind === 'weak') return { form: 0x02, bytes: Buffer.concat([targetOf(type), auid(value as string)]) };
  if (kind === 'strong') {
    const name = storedName(property, number, 31);
    return { form: 0x22, bytes: bytesOf('aafString', name), beside: [storageOf(name, value as AafObject)] };
  }
  if (kind === 'stream') {
    const name = storedName(property, number, 31);
    const bytes = Buffer.concat([numbers(1, 0x55), bytesOf('aafString', name)]);
    return { form: 0x42, bytes, beside: [{ name, content: value as FileContent }] };
  }
  const name = storedName(property, number, 21);
  if (element?.[1] === 'strong')
    // Parameters are stored as a set, whatever their type says.
    return collection(name, value as readonly AafObject[], kind === 'set' || property === 'Parameters');
  // A collection of references needs no storages of its own: its index stream names the place once
  // and then lists all ids.
  if (element?.[1] === 'weak') {
    const ids = value as readonly string[];
    const index = Buffer.concat([numbers(4, ids.length), targetOf(of as string), ...ids.map(auid)]);
    const beside = [{ name: `${name} index`, content: index }];
    return { form: kind === 'set' ? 0x1a : 0x12, bytes: bytesOf('aafString', name), beside };
  }
  return { form: 0x82, bytes: bytesOf(type, value as Plain) };
}

/**
 * All heads come first, then all values in the same order. No offsets are stored, so a value is
 * found by adding up the lengths before it. Those lengths have 16 bits, and `writeUIntLE` throws
 * for a longer value.
 */
function propertiesOf(entries: { number: number; value: Written }[]): (Storage | Stream)[] {
  const heads = entries.map(({ number, value }) => numbers(2, number, value.form, value.bytes.length));
  const bytes = entries.map(({ value }) => value.bytes);
  const content = Buffer.concat([numbers(1, 0x4c, 32), numbers(2, entries.length), ...heads, ...bytes]);
  return [{ name: 'properties', content }, ...entries.flatMap(({ value }) => value.beside ?? [])];
}

function storageOf(name: string, { is, fields }: AafObject): Storage {
  const entries = Object.entries(fields).map(([property, value]) => {
    const [number, , type] = propertyOf(is, property);
    return { number, value: written(property, number, type, value) };
  });
  return { name, id: auid(CLASSES[is][0]), inside: propertiesOf(entries) };
}

const ROOT = 'b3b398a5-1c90-11d4-8053-080036210804';

/** All of a file: what its classes and types are, and what it says. */
export function rootOf(dictionary: AafObject, header: AafObject): Storage {
  // The position gives the number, 1 for the dictionary and 2 for the header. The paths in
  // `TARGETS` begin with these numbers, so the two can't change places.
  const entries = [dictionary, header].map(({ is, fields }, index) => {
    const name = storedName(is, index + 1, 31);
    const beside = [storageOf(name, { is, fields })];
    return { number: index + 1, value: { form: 0x22, bytes: bytesOf('aafString', name), beside } };
  });
  return { name: 'Root Entry', id: auid(ROOT), inside: [...propertiesOf(entries), targetPaths()] };
}
