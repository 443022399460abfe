import type { Vault } from '@lumivane/core/library';
import { preference } from '../../kit/preferences/index.ts';
import { ALL_SETS, lastFeedSet } from '../../library/practice/index.ts';

/** `1` opens the practice feed at start. */
export const startFlag = preference('phone-start', '0');
/** The set of that feed: none for that of the last feed, `ALL_SETS`, or a set's id. */
export const startSet = preference('phone-start-set', '');

/** The practice feed that a phone opens at start, given the set of the last visit. */
export function resumePracticeFeed(vault: Vault, lastSet: string | null): { set: string; all: boolean } | null {
  if (startFlag.get() !== '1') return null;
  const exists = (set: string | null): set is string => set !== null && vault.sets.has(set);
  const fallback = exists(lastSet) ? lastSet : vault.sets.keys().next().value;
  if (fallback === undefined) return null;
  const wanted = [startSet.get(), lastFeedSet.get()].find((set) => set === ALL_SETS || exists(set));
  return wanted === ALL_SETS ? { set: fallback, all: true } : { set: wanted ?? fallback, all: false };
}
