import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getFolder, savePrivately } from '../application/index.ts';
import { isFull } from '../browser/index.ts';
import type { Page } from './page.ts';

/** What the pages' local storage holds, beside a mark that the storage itself has too while nothing is lost of it. */
interface Copy {
  mark: string;
  entries?: Record<string, string>;
}

const MARK = 'kq:storage';
const FULL_EVERY = 10_000;
const COPY_EVERY = 120_000;
/** Milliseconds for a page that may hang. */
const PATIENCE = 1000;

const place = () => join(getFolder('userData'), 'page-storage.json');

async function readCopy(): Promise<Copy> {
  try {
    const { mark, entries } = JSON.parse(await readFile(place(), 'utf8'));
    if (typeof mark === 'string' && typeof entries === 'object') return { mark, entries };
  } catch {
    // Without a copy the storage counts as whole.
  }
  return { mark: randomUUID() };
}

let first: Promise<Copy> | undefined;
/** Another one than the storage has means that the browser may lose what it holds. */
let mark: string | undefined;
let latest: Copy['entries'];
let written: string | undefined;
let turn: Promise<void> = Promise.resolve();

function restore(key: string, { mark, entries }: Copy): void {
  try {
    if (localStorage.getItem(key) === mark) return;
    if (entries) localStorage.clear();
    for (const [name, value] of Object.entries(entries ?? {})) localStorage.setItem(name, value);
    localStorage.setItem(key, mark);
  } catch {
    // The page tells by itself when there is no storage.
  }
}

/** Gives a page's storage back what the browser has lost of it, before the page's own scripts run. */
export async function restoringScript(): Promise<string> {
  first ??= readCopy();
  const begun = await first;
  mark ??= begun.mark;
  const copy = JSON.stringify({ mark: begun.mark, entries: latest ?? begun.entries });
  return `(${restore})(${JSON.stringify(MARK)}, JSON.parse(${JSON.stringify(copy)}));`;
}

async function copyNow(page: Page): Promise<void> {
  const found = await Promise.race([page.evaluate('JSON.stringify(localStorage)'), sleep(PATIENCE)]);
  if (typeof found !== 'string' || mark === undefined) return;
  const entries: Record<string, string> = JSON.parse(found);
  // Without its mark the browser has lost what is there no longer, and the former copy is worth more.
  if (!(MARK in entries)) return;
  latest = entries;
  const text = JSON.stringify({ mark, entries } satisfies Copy);
  if (text === written) return;
  await savePrivately(place(), text);
  written = text;
}

/** Resolves in any case; on a full disk the former copy stays. */
export function copyStorage(page: Page): Promise<void> {
  turn = turn.then(() => copyNow(page)).catch(() => {});
  return turn;
}

/**
 * Once its disk was full, the browser loses all that pages store until its next start; and all that they ever did after some
 * failures, or when it starts on a full disk. So a copy is kept beside it.
 */
export function keepStorage(somePage: () => Promise<Page> | undefined): void {
  const look = () => {
    if (isFull(getFolder('userData'))) mark = randomUUID();
  };
  look();
  setInterval(look, FULL_EVERY).unref();
  setInterval(() => void somePage()?.then(copyStorage, () => {}), COPY_EVERY).unref();
}
