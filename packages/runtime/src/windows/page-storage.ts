import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getFolder, saveOver, savePrivately } from '../application/index.ts';
import { isFull } from '../browser/index.ts';
import type { Page } from './page.ts';

/**
 * What the pages' local storage holds, beside a mark that the storage itself has too while nothing is lost of it, with the
 * number of the copy.
 */
interface Copy {
  mark: string;
  number: number;
  entries?: Record<string, string>;
}

const MARK = 'kq:storage';
const FULL_EVERY = 10_000;
const COPY_EVERY = 120_000;
/** The browser itself may take a minute to write down what pages store. */
const CHANGE_PAUSE = 1000;
/** Milliseconds for a page that may hang. */
const PATIENCE = 1000;

/** So many bytes more the next copies can take while the disk is full. */
const SPARE = 256 * 1024;

const place = () => join(getFolder('userData'), 'page-storage.json');
/** Blank room for a copy that the disk has no other room for. */
const sparePlace = () => `${place()}.spare`;

async function readCopyIn(path: string): Promise<Copy[]> {
  try {
    const { mark, number = 0, entries } = JSON.parse(await readFile(path, 'utf8'));
    if (typeof mark === 'string' && typeof entries === 'object') return [{ mark, number, entries }];
  } catch {
    // Without a copy the storage counts as whole.
  }
  return [];
}

async function readCopy(): Promise<Copy> {
  const copies = [...(await readCopyIn(place())), ...(await readCopyIn(sparePlace()))];
  return copies.sort((a, b) => b.number - a.number)[0] ?? { mark: randomUUID(), number: 0 };
}

/** The length of the longest copy for which there is blank room. */
let spared = 0;

async function save(copy: string): Promise<void> {
  const length = Buffer.byteLength(copy);
  try {
    await savePrivately(place(), copy);
  } catch (error) {
    spared = 0;
    if (!(await saveOver(sparePlace(), copy))) throw error;
    return;
  }
  if (length <= spared) return;
  await savePrivately(sparePlace(), ' '.repeat(length + SPARE)).then(
    () => (spared = length + SPARE),
    () => {},
  );
}

let first: Promise<Copy> | undefined;
/** Another one than the storage has means that the browser may lose what it holds. */
let mark: string | undefined;
let latest: Copy | undefined;
/** The storage as it was copied last, and under which mark. */
let seen: string | undefined;
let written: string | undefined;
let turn: Promise<void> = Promise.resolve();

function restore(key: string, { mark, number, entries }: Copy): void {
  try {
    const [own, latest = 0] = (localStorage.getItem(key) ?? '').split(' ');
    if (own === mark && Number(latest) >= number) return;
    if (entries) localStorage.clear();
    for (const [name, value] of Object.entries(entries ?? {})) localStorage.setItem(name, value);
    localStorage.setItem(key, `${mark} ${number}`);
  } catch {
    // The page tells by itself when there is no storage.
  }
}

/** Gives a page's storage back what the browser has lost of it, before the page's own scripts run. */
export async function restoringScript(): Promise<string> {
  first ??= readCopy();
  const begun = await first;
  mark ??= begun.mark;
  const copy = JSON.stringify({ ...(latest ?? begun), mark: begun.mark });
  return `(${restore})(${JSON.stringify(MARK)}, JSON.parse(${JSON.stringify(copy)}));`;
}

const readAll = 'JSON.stringify(localStorage)';

/**
 * The storage shall know how much of it was copied: what the browser has lost after a kill is then seen by that. The page
 * takes the time for a number, so no two copies share one, not even after an answer that came too late.
 */
function readNumbered(key: string): string {
  const [mark, own = 0] = (localStorage.getItem(key) ?? '').split(' ');
  if (mark) localStorage.setItem(key, `${mark} ${Math.max(Date.now(), Number(own) + 1)}`);
  return JSON.stringify(localStorage);
}

async function copyNow(page: Page, hasChanged: boolean): Promise<void> {
  const inTime = (answer: Promise<unknown>) => Promise.race([answer, sleep(PATIENCE)]);
  if (mark === undefined) return;
  if (!hasChanged && mark === written && (await inTime(page.evaluate(readAll))) === seen) return;
  const answer = page.evaluate(`(${readNumbered})(${JSON.stringify(MARK)})`);
  const found = await inTime(answer);
  if (typeof found !== 'string') {
    answer.then(() => storageChanged(page)).catch(() => {});
    return;
  }
  const entries: Record<string, string> = JSON.parse(found);
  // Without its mark the browser has lost what is there no longer, and the former copy is worth more.
  if (!(MARK in entries)) return;
  latest = { mark, number: Number(entries[MARK]!.split(' ')[1]), entries };
  await save(JSON.stringify(latest));
  [seen, written] = [found, latest.mark];
}

/** Resolves in any case; where the disk has no room at all the former copy stays. */
export function copyStorage(page: Page, hasChanged = false): Promise<void> {
  turn = turn.then(() => copyNow(page, hasChanged)).catch(() => {});
  return turn;
}

let isCopySoon = false;

/** Hears of each change that a page makes in its storage, also of the copies' own mark. */
export function storageChanged(page: Page, changed?: string): void {
  if (changed === MARK || isCopySoon) return;
  isCopySoon = true;
  const copy = () => {
    isCopySoon = false;
    void copyStorage(page, true);
  };
  // Reading a large storage holds up who types, by some 30 ms for each million characters.
  setTimeout(copy, CHANGE_PAUSE + (seen?.length ?? 0) / 1000).unref();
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
