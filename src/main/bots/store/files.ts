import { readFileSync, statSync } from 'node:fs';
import { copyFile, type FileHandle, open, readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isBotId } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { oldestKept } from '@lumivane/core/retention';
import { patiently } from '../../regular-files/index.ts';
import { gathered, inOrder, makeFolder } from '../../save/index.ts';

/** Only these say that there is no such file. Whatever else fails must not look like an empty one. */
const MISSING = new Set(['ENOENT', 'ENOTDIR', 'EISDIR']);
const isMissing = (error: unknown) => MISSING.has((error as { code?: string }).code ?? '');

/** A small file is read sooner than another thread is asked for it. */
const FEW_BYTES = 64 * 1024;

export async function readText(file: string): Promise<string | null> {
  try {
    const found = statSync(file, { throwIfNoEntry: false });
    if (!found) return null;
    return found.size < FEW_BYTES ? readFileSync(file, 'utf8') : await readFile(file, 'utf8');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Null for a missing file. One that is no JSON is kept aside, so that the next save doesn't destroy it. */
export async function readJson(file: string, onDamage?: () => void): Promise<unknown> {
  const text = await patiently(() => readText(file));
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch {
    await keepAside(file);
    onDamage?.();
    return null;
  }
}

export const keepAside = (file: string): Promise<void> => copyFile(file, `${file}.broken`).catch(() => {});

/** As above, for one of many: `undefined` where it can't be read just now, which keeps the others from nobody. */
export const readRecord = (file: string): Promise<unknown> =>
  readJson(file).catch((error) => {
    console.warn('[bot]', 'unreadable', file, String(error).slice(0, 200));
  });

const textOf = (value: unknown, pretty: boolean) => `${JSON.stringify(value, null, pretty ? 2 : undefined)}\n`;

/** Small files that people may open are pretty. */
export const writeJson = (file: string, value: unknown, pretty = true): Promise<void> =>
  inOrder([file], ({ save }) => inFolder(file, () => save(file, textOf(value, pretty))));

/** Reads, changes and writes a file in one turn. What stays as it was needs no room on the disk. */
export const updateJson = <Value>(file: string, change: (old: unknown) => Value): Promise<Value> =>
  inOrder([file], async ({ save }) => {
    const old = await readJson(file);
    const before = textOf(old, true);
    const value = change(old);
    const text = textOf(value, true);
    if (text !== before) await inFolder(file, () => save(file, text));
    return value;
  });

export const removeFile = (path: string): Promise<void> =>
  inOrder([path], () => rm(path, { recursive: true, force: true }));

interface Addition {
  lines: string[];
  isPassing: boolean;
}

const add = gathered<Addition>((writing, file, additions) => {
  const lines = additions.flatMap((addition) => addition.lines);
  const isPassing = additions.every((addition) => addition.isPassing);
  return inFolder(file, () => writing.append(file, lines, { isPassing }));
});

/**
 * Adds lines to a file. Nobody waits for those that `canWait`: they give way to what is written in the same moment. Of passing
 * ones a power cut may take the last.
 */
export async function appendRows(
  file: string,
  rows: readonly object[],
  { canWait = false, isPassing = false } = {},
): Promise<void> {
  if (rows.length === 0) return;
  const lines = rows.map((row) => JSON.stringify(row));
  await add(file, { lines, isPassing }, canWait);
}

/** Makes the file's folder only where it is missing. */
export async function inFolder(file: string, write: () => Promise<void>): Promise<void> {
  try {
    await write();
  } catch (error) {
    if ((error as { code?: string }).code !== 'ENOENT') throw error;
    await makeFolder(dirname(file));
    await write();
  }
}

/** A crash may have torn a line. */
export function rowIn<Row extends object>(line: string): Row | undefined {
  try {
    const row: unknown = JSON.parse(line);
    return typeof row === 'object' && row !== null && !Array.isArray(row) ? (row as Row) : undefined;
  } catch {
    return undefined;
  }
}

/** The good lines of a file. Rejects when the file is there and can't be read. */
export const readRows = async <Row extends object>(file: string): Promise<Row[]> =>
  ((await readText(file)) ?? '').split('\n').flatMap((line) => rowIn<Row>(line) ?? []);

const CHUNK = 64 * 1024;
const LINE_FEED = 10;

/** The good lines from the end up to the first that is enough, which is left out. What stands before is not read. */
export async function readRowsBack<Row extends object>(
  file: string,
  isEnough: (row: Row, found: number) => boolean,
): Promise<Row[]> {
  let handle: FileHandle;
  try {
    handle = await open(file, 'r');
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
  try {
    const rows: Row[] = [];
    /** The end of a line that begins further up. */
    let rest = Buffer.alloc(0);
    for (let from = (await handle.stat()).size; from > 0; ) {
      const length = Math.min(CHUNK, from);
      from -= length;
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, from);
      const part = Buffer.concat([buffer.subarray(0, bytesRead), rest]);
      const firstWhole = from === 0 ? 0 : part.indexOf(LINE_FEED) + 1 || part.length;
      rest = part.subarray(0, firstWhole);
      for (const line of part.toString('utf8', firstWhole).split('\n').reverse()) {
        const row = rowIn<Row>(line);
        if (!row) continue;
        if (isEnough(row, rows.length)) return rows.reverse();
        rows.push(row);
      }
    }
    return rows.reverse();
  } finally {
    await handle.close();
  }
}

export async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

/** By local time, like the owner's calendar. */
export function monthOf(time: number): string {
  const date = new Date(time);
  return `${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, '0')}`;
}

const MONTH = /^(\d{4}-\d{2})\.jsonl$/;

/** The months that a folder has files of, the oldest first. */
export async function monthsIn(folder: string, since?: number): Promise<string[]> {
  const from = since === undefined ? '' : monthOf(since);
  const months = (await namesIn(folder)).flatMap((name) => MONTH.exec(name)?.[1] ?? []);
  return months.filter((month) => month >= from).sort();
}

export const monthFile = (folder: string, month: string): string => join(folder, `${month}.jsonl`);

/** Removes months that lie wholly before so many days ago. */
export async function prune(
  folder: string,
  days: number,
  now: number,
  keeps = (_month: string) => false,
): Promise<void> {
  const months = await monthsIn(folder);
  const times = months.map((month) => new Date(`${month}-01T00:00`).getTime());
  const oldest = monthOf(oldestKept(times, days, now));
  for (const month of months) if (month < oldest && !keeps(month)) await removeFile(monthFile(folder, month));
}

const SAFE = /^[A-Za-z0-9_-][A-Za-z0-9_.-]{0,99}$/;
export const isSafe = (value: unknown): value is string => typeof value === 'string' && SAFE.test(value);

/** An id that may become part of a path. */
export function safe(id: string): string {
  if (isSafe(id)) return id;
  throw new Error(`bad id: ${id}`);
}

export function botSafe(id: string): string {
  if (isBotId(id)) return id;
  throw new Error(`bad bot id: ${id}`);
}

/** What people may have written by hand, laid over the defaults where it fits them. */
export function merge<Value>(base: Value, over: unknown): Value {
  if (isRecord(base)) {
    const given = isRecord(over) ? over : {};
    return Object.fromEntries(Object.entries(base).map(([key, value]) => [key, merge(value, given[key])])) as Value;
  }
  if (typeof base === 'number')
    return (typeof over === 'number' && Number.isFinite(over) && over >= 0 ? over : base) as Value;
  return typeof over === typeof base ? (over as Value) : base;
}
