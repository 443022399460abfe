/*
 * Turns the stored screens into text and back. Reading takes nothing in the file for granted: each
 * value is checked for type, length and form, and what does not pass is dropped or replaced while
 * the rest is kept. writeScreens checks nothing itself, so the limits apply when the text is
 * parsed again.
 */
import { readFileSync } from 'node:fs';
import type { BotId, ScreenHolder, ScreenState } from '@lumivane/core/bots';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { clean, isWebAddress } from './page-text.ts';

const MOST_SCREENS = 200;
const MOST_TABS = 4;
const LONGEST_ADDRESS = 8000;
const LONGEST_NAME = 200;

/** What outlives the application. */
export interface StoredScreen {
  tabs: ScreenState['tabs'];
  /** The number of the last tab that was opened. */
  next: number;
  active?: string;
  holder?: ScreenHolder;
}

const isName = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= LONGEST_NAME;

function tabFrom(given: unknown): ScreenState['tabs'] {
  // Object() turns null or a plain value into an object, so that taking it apart cannot throw.
  const { id, url, title } = Object(given);
  const isWhole =
    /^t\d{1,6}$/.test(id) && typeof url === 'string' && isWebAddress(url) && url.length <= LONGEST_ADDRESS;
  return isWhole ? [{ id, url, title: clean(title) }] : [];
}

function holderFrom(given: unknown): ScreenHolder | undefined {
  const { device, client, name } = Object(given);
  return isName(device) && isName(client) ? { device, client, ...(isName(name) && { name }) } : undefined;
}

function screenFrom({ tabs, next, active, holder }: Record<string, unknown>): StoredScreen {
  // Cut before the check, so a dropped tab among the first four is not made up for by a fifth.
  const kept = Array.isArray(tabs) ? tabs.slice(0, MOST_TABS).flatMap(tabFrom) : [];
  // The count may not fall behind a kept tab, or a new tab could get a name in use: a stored 3
  // beside t7 gives 7.
  const numbers = kept.map(({ id }) => Number(id.slice(1)));
  return {
    tabs: kept,
    next: Math.max(Number.isSafeInteger(next) ? (next as number) : 0, ...numbers, 0),
    active: kept.find(({ id }) => id === active)?.id ?? kept[0]?.id,
    holder: holderFrom(holder),
  };
}

export function parseScreens(text: string): Map<BotId, StoredScreen> {
  const { screens } = Object(parseJson(text));
  const entries = Object.entries(Object(screens)).slice(0, MOST_SCREENS);
  return new Map(
    entries.flatMap(([bot, value]) => (bot.length <= 100 && isRecord(value) ? [[bot, screenFrom(value)]] : [])),
  );
}

export const writeScreens = (screens: Iterable<[BotId, StoredScreen]>): string =>
  JSON.stringify({ v: 1, screens: Object.fromEntries(screens) });

/** As if it held none when there is no file. */
export function readScreens(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    // Other failures are passed on, so that a file that exists but cannot be read is not taken for
    // an empty one.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return writeScreens([]);
    throw error;
  }
}
