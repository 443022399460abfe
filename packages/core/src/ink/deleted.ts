import { isRecord, type JsonRecord } from '../formats/index.ts';
import type { DeletedIds } from './documents.ts';

const timeOf = (value: unknown): number => (typeof value === 'number' && value ? value : 1);

/** A stored record of deleted ids; also one that only lists them. */
export function readDeleted(value: unknown): DeletedIds | undefined {
  const entries = Array.isArray(value)
    ? value.filter((id) => typeof id === 'string').map((id): [string, number] => [id, 1])
    : Object.entries(isRecord(value) ? value : {}).map(([id, time]): [string, number] => [id, timeOf(time)]);
  return entries.length ? Object.fromEntries(entries) : undefined;
}

/** What is known of both sides' deletions: of each id the later word holds. */
export function uniteDeleted(mine: JsonRecord, theirs: JsonRecord): DeletedIds | undefined {
  const all = new Map(Object.entries(readDeleted(mine.deleted) ?? {}));
  for (const [id, time] of Object.entries(readDeleted(theirs.deleted) ?? {})) {
    const known = all.get(id) ?? 0;
    const ahead = Math.abs(time) - Math.abs(known);
    // At the same moment, what came back stays.
    if (ahead > 0 || (ahead === 0 && time < known)) all.set(id, time);
  }
  return all.size ? Object.fromEntries(all) : undefined;
}

export const deletedSet = (deleted: DeletedIds | undefined): ReadonlySet<string> =>
  new Set(Object.entries(deleted ?? {}).flatMap(([id, time]) => (time > 0 ? [id] : [])));
