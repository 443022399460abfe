import type { BotId, MemoryEntry } from '@lumivane/core/bots';
import { MOST_FORMER } from './memory.ts';
import { numbered, readMemoryFile, writeMemoryFile } from './memory-file.ts';

const isSame = (one?: MemoryEntry, other?: MemoryEntry) =>
  one?.text === other?.text && one?.tier === other?.tier && one?.tainted === other?.tainted;

/**
 * Joins what two computers have made of one memory since `base`, note by note. A note is gone only where one of them has
 * deleted it and the other has left it alone; one that both have rewritten is there twice.
 */
export function mergeMemoryFiles(botId: BotId, base: string, mine: string, theirs: string): string {
  const read = (text: string) => readMemoryFile(text, botId);
  const [one, other] = [read(mine), read(theirs)];
  const before = new Map(read(base).entries.map((entry) => [entry.id, entry]));
  const now = new Map(other.entries.map((entry) => [entry.id, entry]));
  const hasChanged = (entry: MemoryEntry) => !isSame(before.get(entry.id), entry);
  const kept = one.entries.flatMap((entry) => (hasChanged(entry) ? entry : (now.get(entry.id) ?? [])));
  const known = new Set(kept.map(({ text }) => text));
  const added = other.entries.filter((entry) => hasChanged(entry) && !known.has(entry.text));
  const entries = numbered(botId, [...kept, ...added]);
  const byTier = (['core', 'archive'] as const).flatMap((tier) => entries.filter((entry) => entry.tier === tier));
  const former = [...(one.former ?? []), ...(other.former ?? [])];
  const each = new Map(former.map((old) => [JSON.stringify([old.id, old.text, old.became]), old]));
  return writeMemoryFile({
    botId,
    rev: Math.max(one.rev, other.rev) + 1,
    entries: byTier,
    former: [...each.values()].slice(0, MOST_FORMER),
  });
}
