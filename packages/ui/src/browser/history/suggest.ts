/*
 * Ranks known addresses that contain the typed text, adding up a score per address from bookmarks
 * and visits.
 */
import { bareAddress } from '../addresses/index.ts';
import { bookmarks } from '../bookmarks/index.ts';
import { allVisits } from './history.ts';

export interface Suggestion {
  url: string;
  title: string;
  bookmark: boolean;
  /** The score. */
  w: number;
}

const WEEK = 7 * 86_400_000;

/** Bookmarks first, then what was visited often and lately. */
export function suggestUrls(typed: string, limit = 6): Suggestion[] {
  const query = typed.trim().toLowerCase();
  if (!query) return [];
  const bare = (url: string) => bareAddress(url).toLowerCase();
  const matches = ({ url, title }: { url: string; title: string }) =>
    bare(url).includes(query) || title.toLowerCase().includes(query);
  const found = new Map<string, Suggestion>();
  for (const { url, title } of bookmarks().filter(matches)) found.set(url, { url, title, bookmark: true, w: 1000 });
  const now = Date.now();
  for (const { url, title, t } of allVisits().filter(matches)) {
    // A bookmarked address keeps its entry, so its visits add to the 1000.
    const entry = found.get(url) ?? { url, title, bookmark: false, w: 0 };
    entry.title ||= title;
    // Each visit's weight halves every week: 10 now, 5 after one week, 2.5 after two. An address
    // that starts with the query gains 5 more per visit.
    entry.w += 10 * 0.5 ** ((now - t) / WEEK) + (bare(url).startsWith(query) ? 5 : 0);
    found.set(url, entry);
  }
  return [...found.values()].sort((a, b) => b.w - a.w).slice(0, limit);
}
