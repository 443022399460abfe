// The browser's database of installed applications, as far as its log holds it: one record in one of the log's batches.
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const BLOCK = 32_768;
/** Of a batch in the log: its checksum, its length, and whether it is whole. */
const HEAD = 7;
const WHOLE = 1;
/** Before the entries of a batch stand the number of its first one, of eight bytes, and how many there are. */
const BATCH_HEAD = 12;
const [SOURCES, IS_SYSTEM] = [7, 1];
const isFromSystem = Buffer.from([(SOURCES << 3) | 2, 2, IS_SYSTEM << 3, 1]);

function checksum(bytes: Uint8Array): number {
  let sum = ~0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? (sum >>> 1) ^ 0x82f63b78 : sum >>> 1;
  }
  sum = ~sum;
  return (((sum >>> 15) | (sum << 17)) + 0xa282ead8) >>> 0;
}

/** Throws at everything that it doesn't expect, as all functions here. */
function expect(fact: boolean): asserts fact {
  if (!fact) throw new Error('The browser keeps its applications in another form.');
}

function reader(bytes: Buffer) {
  let at = 0;
  const take = (length: number) => {
    expect(at + length <= bytes.length);
    at += length;
    return bytes.subarray(at - length, at);
  };
  const number = () => {
    let value = 0;
    for (let factor = 1; ; factor *= 128) {
      const [byte = 0] = take(1);
      value += (byte % 128) * factor;
      if (byte < 128) return value;
    }
  };
  return { take, number, text: () => take(number()), isAtEnd: () => at === bytes.length };
}

/** A log that is young enough is one block of whole batches. */
function batchesIn(log: Buffer): Buffer[] {
  const batches: Buffer[] = [];
  for (let at = 0; at < log.length; ) {
    expect(at + HEAD <= log.length);
    const end = at + HEAD + log.readUInt16LE(at + 4);
    expect(end <= log.length && log[at + 6] === WHOLE);
    expect(checksum(log.subarray(at + 6, end)) === log.readUInt32LE(at));
    batches.push(log.subarray(at + HEAD, end));
    at = end;
  }
  return batches;
}

function entryOf(batch: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from([WHOLE]), batch]);
  const head = Buffer.alloc(HEAD - 1);
  head.writeUInt32LE(checksum(body));
  head.writeUInt16LE(batch.length, 4);
  return Buffer.concat([head, body]);
}

/** Whether the record says that the application belongs to the system. */
function belongsToSystem(record: Buffer): boolean {
  const fields = reader(record);
  let found: boolean | undefined;
  while (!fields.isAtEnd()) {
    const tag = fields.number();
    const [field, kind] = [tag >>> 3, tag % 8];
    if (kind === 2) {
      const text = fields.text();
      if (field !== SOURCES) continue;
      expect(text[0] === IS_SYSTEM << 3 && text[1]! < 2);
      found = text[1] === 1;
    } else if (kind === 0) fields.number();
    else {
      expect(kind === 1 || kind === 5);
      fields.take(kind === 1 ? 8 : 4);
    }
  }
  expect(found !== undefined);
  return found;
}

const lengthOf = (text: Buffer) => {
  const bytes: number[] = [];
  for (let rest = text.length; ; rest >>>= 7) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
};

/**
 * Makes the only installed application of a profile one of the system's, which no menu of the browser uninstalls. The
 * browser must have ended. Throws, and changes nothing, where anything stands there in another form than is known.
 */
export function giveToSystem(profile: string): void {
  const folder = join(profile, 'Default', 'Sync Data', 'LevelDB');
  const logs = readdirSync(folder).filter((name) => /^\d+\.log$/.test(name));
  expect(logs.length === 1);
  const file = join(folder, logs[0]!);
  const log = readFileSync(file);
  let next = 0n;
  const records = new Map<string, Buffer | null>();
  for (const batch of batchesIn(log)) {
    expect(batch.length >= BATCH_HEAD);
    const count = batch.readUInt32LE(8);
    next = batch.readBigUInt64LE() + BigInt(count);
    const entries = reader(batch.subarray(BATCH_HEAD));
    for (let entry = 0; entry < count; entry++) {
      const [kind] = entries.take(1);
      expect(kind === 0 || kind === 1);
      const key = String(entries.text());
      const value = kind === 1 ? entries.text() : null;
      if (/^web_apps-dt-[a-p]{32}$/.test(key)) records.set(key, value);
    }
    expect(entries.isAtEnd());
  }
  const [found, ...others] = records;
  expect(found !== undefined && others.length === 0 && found[1] !== null);
  const [key, record] = [Buffer.from(found[0]), found[1]];
  if (belongsToSystem(record)) return;
  const head = Buffer.alloc(BATCH_HEAD);
  head.writeBigUInt64LE(next);
  head.writeUInt32LE(1, 8);
  const value = Buffer.concat([record, isFromSystem]);
  const batch = Buffer.concat([head, Buffer.from([1]), lengthOf(key), key, lengthOf(value), value]);
  const entry = entryOf(batch);
  expect(log.length + entry.length <= BLOCK);
  appendFileSync(file, entry);
}
