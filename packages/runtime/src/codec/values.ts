/**
 * Values on their way between page and main process: JSON text beside the byte arrays, which travel
 * uncopied. What JSON cannot say becomes a record whose only key is `$`.
 */
export interface Packed {
  /**
   * For `[new Date(5)]` this is `[{"$":["date",5]}]`.
   */
  text: string;
  /**
   * A tag in the text names an array by its index here, so the order must hold until unpack.
   */
  bytes: Uint8Array[];
}

type Tag = { $: [string, ...unknown[]] };

const views = { Int8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array, Float32Array } as const;
const wideViews = { Float64Array, BigInt64Array, BigUint64Array, DataView } as const;
/**
 * Uint8Array is absent because arriving bytes already are one. Views of a class not named here,
 * such as Buffer, arrive as a Uint8Array too.
 */
const viewOf: Record<string, new (buffer: ArrayBuffer) => unknown> = { ...views, ...wideViews };

export function pack(value: unknown): Packed {
  const bytes: Uint8Array[] = [];
  const text = JSON.stringify(isJson(value) ? value : plain(value, bytes));
  return { text, bytes };
}

/**
 * Every tag is written with `"$"`, so a text without it needs no walk. A mere string `$` also sets
 * off the walk, which then changes nothing.
 */
export function unpack(text: string, bytes: Uint8Array[]): unknown {
  const value = JSON.parse(text);
  return text.includes('"$"') ? restore(value, bytes) : value;
}

const tag = (...parts: [string, ...unknown[]]): Tag => ({ $: parts });

/** Whether JSON carries all of it as it is. Most messages are such, and some hold a whole song: nothing is made for them. */
function isJson(value: unknown): boolean {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return true;
  // JSON would write NaN and the infinities as null, and -0 as 0.
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (typeof value !== 'object') return false;
  if (Array.isArray(value)) {
    // Counting by index also meets the holes of a sparse list, which read as undefined and are
    // refused; `every` would skip them.
    for (let index = 0; index < value.length; index++) if (!isJson(value[index])) return false;
    return true;
  }
  const kind = Object.getPrototypeOf(value);
  if (kind !== Object.prototype && kind !== null) return false;
  // A record with a key `$` of its own would be taken for a tag on arrival.
  for (const key in value) if (key === '$' || !isJson((value as Record<string, unknown>)[key])) return false;
  return true;
}

/** The value itself where JSON can carry it; only what holds something else is copied. */
function plain(value: unknown, bytes: Uint8Array[]): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value;
    case 'number':
      if (Number.isFinite(value) && !Object.is(value, -0)) return value;
      // String(-0) is '0', so the sign is written by hand. Number turns '-0', 'NaN' and 'Infinity'
      // back.
      return tag('number', Object.is(value, -0) ? '-0' : String(value));
    case 'undefined':
      return tag('none');
    case 'bigint':
      return tag('bigint', String(value));
    case 'object':
      return value === null ? null : plainObject(value, bytes);
    default:
      // Functions and symbols end up here, and the throw stops the whole message, not just this
      // value.
      throw new TypeError(`A ${typeof value} can't be sent between page and main process.`);
  }
}

function plainObject(value: object, bytes: Uint8Array[]): unknown {
  if (Array.isArray(value)) return plainList(value, bytes);
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return plainBytes(value, bytes);
  if (value instanceof Date) return tag('date', Number.isNaN(value.getTime()) ? null : value.getTime());
  // flat opens only the pairs, so a key that is a list stays whole: the entries `['k', 1]` and
  // `[[1], 2]` become `['k', 1, [1], 2]`.
  if (value instanceof Map) return tag('map', plainList([...value].flat(), bytes));
  if (value instanceof Set) return tag('set', plainList([...value], bytes));
  // Only name and message travel; the stack and further fields stay behind.
  if (value instanceof Error) return tag('error', value.name, value.message);
  return plainRecord(value as Record<string, unknown>, bytes);
}

/**
 * Gives back the same list when no item changed, which tells the caller by identity that it needs
 * no copy either. The sender's list is never written to.
 */
function plainList(list: unknown[], bytes: Uint8Array[]): unknown[] {
  let copy: unknown[] | undefined;
  for (let index = 0; index < list.length; index++) {
    const item = plain(list[index], bytes);
    if (item !== list[index]) {
      copy ??= list.slice();
      copy[index] = item;
    }
  }
  return copy ?? list;
}

function plainRecord(record: Record<string, unknown>, bytes: Uint8Array[]): unknown {
  let changed: Map<string, unknown> | undefined;
  const keys = Object.keys(record);
  for (const key of keys) {
    const item = plain(record[key], bytes);
    if (item !== record[key]) {
      changed ??= new Map();
      changed.set(key, item);
    }
  }
  // Entries, not assignments: a key named __proto__ stays a key.
  const copy =
    changed && Object.fromEntries(keys.map((key) => [key, changed.has(key) ? changed.get(key) : record[key]]));
  // `{ $: 1 }` becomes `{ $: ['record', { $: 1 }] }`. On arrival restoreTag hands the inner record
  // to restoreRecord, which doesn't read its `$` as a tag.
  return Object.hasOwn(record, '$') ? tag('record', copy ?? record) : (copy ?? record);
}

function plainBytes(value: ArrayBuffer | ArrayBufferView, bytes: Uint8Array[]): Tag {
  const whole = value instanceof ArrayBuffer;
  // A view on the same memory, limited to the value's own part of its buffer.
  const array = whole ? new Uint8Array(value) : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  // push returns the new length, so the first array gets index 0.
  const index = bytes.push(array) - 1;
  const name = whole ? 'ArrayBuffer' : value.constructor.name;
  return whole || Object.hasOwn(viewOf, name) ? tag('bytes', index, name) : tag('bytes', index);
}

function restore(value: unknown, bytes: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    // Writes into the parsed value itself, which unpack has just made and nobody else holds.
    for (let index = 0; index < value.length; index++) value[index] = restore(value[index], bytes);
    return value;
  }
  const record = value as Record<string, unknown>;
  return Object.hasOwn(record, '$') ? restoreTag(record as Tag, bytes) : restoreRecord(record, bytes);
}

function restoreRecord(record: Record<string, unknown>, bytes: Uint8Array[]): unknown {
  for (const key of Object.keys(record)) {
    const item = restore(record[key], bytes);
    if (item === record[key]) continue;
    if (key === '__proto__') Object.defineProperty(record, key, { value: item, enumerable: true, writable: true });
    else record[key] = item;
  }
  return record;
}

function restoreTag({ $: [kind, first, second] }: Tag, bytes: Uint8Array[]): unknown {
  switch (kind) {
    case 'none':
      return undefined;
    case 'number':
      return Number(first);
    case 'bigint':
      return BigInt(first as string);
    case 'date':
      // An invalid date was sent as null, which the Date constructor by itself would read as 0, a
      // valid time.
      return new Date((first as number | null) ?? Number.NaN);
    case 'map': {
      const list = restore(first, bytes) as unknown[];
      // A list of 4 makes 2 entries, with the keys at 0 and 2 and the values at 1 and 3.
      return new Map(Array.from({ length: list.length / 2 }, (_, index) => [list[index * 2], list[index * 2 + 1]]));
    }
    case 'set':
      return new Set(restore(first, bytes) as unknown[]);
    case 'error':
      return Object.assign(new Error(second as string), { name: first });
    case 'record':
      return restoreRecord(first as Record<string, unknown>, bytes);
    case 'bytes':
      return restoreBytes(bytes[first as number]!, second as string | undefined);
    default:
      throw new TypeError(`Unknown kind of value: ${kind}`);
  }
}

function restoreBytes(array: Uint8Array, name?: string): unknown {
  if (!name) return array;
  // The copy starts at offset 0 of a buffer of just its length. The arriving array may lie
  // anywhere in a larger one, and a Float64Array can't begin at an offset that isn't a multiple of
  // 8.
  const buffer = array.slice().buffer as ArrayBuffer;
  return name === 'ArrayBuffer' ? buffer : new viewOf[name]!(buffer);
}
