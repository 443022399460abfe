import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { toDiskPath } from '../../disk-names/index.ts';
import { type Entry, keepLeft, leftBy, type OpenLedger, placeIn } from './entries.ts';
import { mergedRecord } from './records.ts';
import { capture, contentOf, fingerprint, keepContent, statusOf } from './states.ts';

/** The library paths of one write; of a rename both, the old one first. */
export interface Write {
  rels: string[];
  renames: boolean;
}

/** Those that this run's next writes belong to. */
const openAt = ({ entries }: OpenLedger, rel: string) =>
  entries.find((entry) => !entry.done && !entry.skipped && entry.rel === rel);

/** Puts what somebody else changed since the run's last write into what the undo is to bring back. */
async function rebase(ledger: OpenLedger, entry: Entry, present: string): Promise<boolean> {
  const { root, copies, entries } = ledger;
  const left = await leftBy(ledger, entry);
  const before = left && present ? await contentOf(entry.before, copies) : null;
  if (!left || !before) return false;
  const merged = mergedRecord(entry.rel, await readFile(placeIn(root, entry.rel)), before, left);
  if (!merged) return false;
  const copy = join(`${entries.indexOf(entry)}`, toDiskPath(entry.rel));
  entry.before = await keepContent(merged.data, copies, copy);
  entry.after = present;
  await keepLeft(ledger, entry);
  return true;
}

/** Keeps what stands at each path that a write is about to change. Answers whether an entry has changed. */
export async function recordBefore(ledger: OpenLedger, { rels, renames }: Write): Promise<boolean> {
  const { root, copies, entries } = ledger;
  let changed = false;
  const keep = (place: string, rel: string, n: number) => capture(place, copies, join(String(n), toDiskPath(rel)));
  const [source, target] = rels;

  for (const rel of rels) {
    const place = placeIn(root, rel);
    const present = await fingerprint(place);
    const open = openAt(ledger, rel);
    if (!open) {
      // Content that the run moves aside needs no copy, as long as the run leaves it alone there.
      const movesOn = renames && rel === source && present !== '' && !openAt(ledger, target!);
      const before = movesOn ? { k: 'moved' as const, to: target! } : await keep(place, rel, entries.length);
      entries.push({
        rel,
        before,
        after: movesOn ? '' : present,
        ...(renames && rel === target && { from: source }),
      });
      changed = true;
      continue;
    }
    if (open.before.k === 'moved' && present && !open.after && !(await statusOf(placeIn(root, open.before.to)))) {
      // The rename has failed.
      open.before = await keep(place, rel, entries.indexOf(open));
      open.after = present;
      changed = true;
    }
    if (!open.contested && present !== open.after) {
      if (!(await rebase(ledger, open, present))) open.contested = true;
      changed = true;
    }
    const origin = open.from === undefined ? undefined : openAt(ledger, open.from);
    if (origin?.before.k === 'moved' && origin.before.to === rel) {
      origin.before = await keep(place, rel, entries.indexOf(origin));
      changed = true;
    }
  }
  return changed;
}

/** Notes how a write has left its paths. Answers whether an entry has changed. */
export async function recordAfter(ledger: OpenLedger, { rels }: Write): Promise<boolean> {
  const entries = rels.flatMap((rel) => openAt(ledger, rel) ?? []);
  for (const entry of entries) {
    entry.after = await fingerprint(placeIn(ledger.root, entry.rel));
    entry.noted = true;
    await keepLeft(ledger, entry);
  }
  return entries.length > 0;
}
