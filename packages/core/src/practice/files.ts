/*
 * Reads and writes a set's practice folder: batches of items as JSON files, and one log of events
 * per device with one JSON object a line. Reading checks each entry and line by itself, so a
 * damaged one doesn't take its neighbours along. Batches get a new file at each write, while
 * appendToLog rereads the shared log and tries again when its write is refused.
 */
import { isRecord, newId, parseJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { baseName, joinPath, parentOf, type VaultFS } from '../library/index.ts';
import type { PracticeEvent, PracticeItem } from './records.ts';

export interface PracticeFiles {
  stored: PracticeItem[];
  /** The events of every device. */
  all: PracticeEvent[];
  /** Those of this device. */
  own: PracticeEvent[];
}

const LOG_NAME = /^log-.+\.jsonl$/;
const ATTEMPTS = 20;

export const practiceFolder = (set: string): string => joinPath(set, 'practice');
export const itemsFolder = (set: string) => joinPath(practiceFolder(set), 'items');
const logPath = (set: string, device: string) => joinPath(practiceFolder(set), `log-${device}.jsonl`);

const isText = (value: unknown): value is string => typeof value === 'string';
/**
 * Turns away NaN and the infinities as well as numbers written as text.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isChange = (value: unknown) => value === undefined || (Array.isArray(value) && value.every(isNumber));
const textOr = <T>(value: unknown, fallback: T) => (isText(value) ? value : fallback);

function itemsIn(text: string | null): PracticeItem[] {
  const entries = parseJson(text ?? '[]');
  if (!Array.isArray(entries)) return [];
  return entries.filter(isRecord).flatMap((entry) => {
    if (!isText(entry.id) || !isText(entry.prompt)) return [];
    // These four are taken out so that they return below only after their own checks; spreading
    // the entry whole would let malformed ones through.
    const { source, options, hints, rating, ...item } = entry;
    for (const key of ['hook', 'quote', 'explain']) if (!isText(item[key])) delete item[key];
    return {
      ...item,
      topic: textOr(entry.topic, ''),
      cards: Array.isArray(entry.cards) ? entry.cards.filter(isText) : [],
      ...(isNumber(rating) && { rating }),
      ...(Array.isArray(options) && { options: options.map(String) }),
      ...(Array.isArray(hints) && { hints: hints.filter(isText) }),
      ...(isRecord(source) && {
        source: {
          path: textOr(source.path, ''),
          unit: isNumber(source.unit) ? source.unit : 0,
          label: textOr(source.label, ''),
        },
      }),
    } as PracticeItem;
  });
}

function isEvent(event: unknown): event is PracticeEvent {
  if (!isRecord(event) || !isNumber(event.t) || !isText(event.e)) return false;
  if (event.e === 'match') return isNumber(event.n) && isNumber(event.score) && isNumber(event.elo);
  // Events of other kinds need only a time and a name, so they are kept even though nothing else
  // about them is checked.
  if (event.e !== 'answer') return true;
  return isNumber(event.r) && isChange(event.elo) && isChange(event.ir) && Array.isArray(event.cards ?? []);
}

export const linesOf = (text: string | null): string[] => text?.split(/\r?\n/) ?? [];
// A copy of a log, as file synchronisers leave them, must not count every answer twice.
const eventsIn = (lines: string[]): PracticeEvent[] => [...new Set(lines)].map(parseJson).filter(isEvent);

/**
 * Each event ends its own line, and this exact JSON is what appendToLog compares, key order
 * included.
 */
export const logText = (events: readonly PracticeEvent[]): string =>
  events.map((event) => `${JSON.stringify(event)}\n`).join('');

async function readAll(fs: VaultFS, folder: string, wanted: RegExp): Promise<Map<string, string | null>> {
  const names = (await fs.list(folder)).filter(({ name, dir }) => !dir && wanted.test(name)).map(({ name }) => name);
  // Sorting by name makes the result independent of the order in which the folder is listed;
  // Promise.all keeps that order.
  const paths = names.sort().map((name) => joinPath(folder, name));
  return new Map(await Promise.all(paths.map(async (path) => [path, await fs.readText(path)] as const)));
}

export const readBatches = (fs: VaultFS, set: string) => readAll(fs, itemsFolder(set), /\.json$/);
export const readLogs = (fs: VaultFS, set: string) => readAll(fs, practiceFolder(set), LOG_NAME);

/** What can't be read, be it a file, an entry or a line, is left out. */
export async function loadPracticeFiles(fs: VaultFS, set: string, device: string): Promise<PracticeFiles> {
  const [batches, logs] = await Promise.all([readBatches(fs, set), readLogs(fs, set)]);
  return {
    stored: [...batches.values()].flatMap(itemsIn),
    all: eventsIn([...logs.values()].flatMap(linesOf)),
    own: eventsIn(linesOf(logs.get(logPath(set, device)) ?? null)),
  };
}

export async function writeBatch(fs: VaultFS, set: string, items: readonly PracticeItem[]): Promise<void> {
  // The folder has to be there before the first batch is written.
  await fs.mkdir(itemsFolder(set));
  await fs.writeText(joinPath(itemsFolder(set), `${newId()}.json`), `${JSON.stringify(items, null, 2)}\n`);
}

/**
 * Adds events to the device's log and keeps every line that stands there, since all windows of a device share it.
 * Events that are in it already are not added again.
 */
export async function appendToLog(
  fs: VaultFS,
  set: string,
  device: string,
  events: readonly PracticeEvent[],
): Promise<void> {
  const path = logPath(set, device);
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const exists = (await fs.list(parentOf(path))).some(({ name }) => name === baseName(path));
    const former = await fs.readText(path);
    // A log that is listed but gives no text must stop here: taken for a new one, it would be
    // replaced by the added events alone.
    if (exists && former === null) throw new Error(tx('练习记录读不出来：{path}', { path }));
    const known = new Set(linesOf(former));
    const added = logText(events.filter((event) => !known.has(JSON.stringify(event))));
    if (!added) return;
    // Closes a last line that was cut off without a line break, or the first new event would be
    // glued to it and both would be unreadable.
    const kept = !former || former.endsWith('\n') ? (former ?? '') : `${former}\n`;
    // Hands over the text that the new one is based on; on false the loop starts again from a
    // fresh read, which also drops events that have been added by then.
    if ((await fs.writeText(path, kept + added, former)) !== false) return;
  }
  throw new Error(tx('练习记录正被别处改写：{path}', { path }));
}
