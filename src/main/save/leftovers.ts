import type { Stats } from 'node:fs';
import { appendFile, mkdir, opendir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const TEMPORARY = /^\.(.+)\.(\d+)\.[0-9a-z]+\.partial$/s;
/** From so many bytes on, the target's name may have been too long for a hidden one. */
const MAYBE_CUT = 252;

const MINUTE = 60_000;
/** By then all is old enough that was left before this process began. */
const PATIENCE = MINUTE + 5000;

const noted = new Set<string>();
let unwritten = '';
let isWriting = false;
let notes: string | undefined;

async function writeNotes(): Promise<void> {
  if (!notes || isWriting) return;
  isWriting = true;
  try {
    while (unwritten) {
      const lines = unwritten;
      await mkdir(dirname(notes)).catch(() => {});
      await appendFile(notes, lines);
      unwritten = unwritten.slice(lines.length);
    }
  } catch {
    // The next save tries again: a full disk may have space by then.
  }
  isWriting = false;
}

/** For whoever is about to make a hidden file there: should this process be killed, a later one clears the folder. */
export function noteFolder(folder: string): void {
  if (!noted.has(folder)) {
    noted.add(folder);
    // A full disk may have cut the line before.
    unwritten += `\n${JSON.stringify(resolve(folder))}`;
  }
  if (unwritten) void writeNotes();
}

/** Also once somebody has gone on writing in what is left of the target. */
const lacksSome = (target: Stats, whole: Stats): boolean => target.size < whole.size && target.mtimeMs >= whole.mtimeMs;

function isRunning(pid: number): boolean {
  try {
    return pid !== process.pid && process.kill(pid, 0);
  } catch (error) {
    return (error as { code?: string }).code === 'EPERM';
  }
}

/** Answers false where somebody may be writing the file at this moment, perhaps on another computer. */
async function removeLeftover(folder: string, name: string): Promise<boolean> {
  const [, target = '', pid] = TEMPORARY.exec(name)!;
  const path = join(folder, name);
  const own = await stat(path);
  // In a sandbox every run may have the same id.
  const isOurs = Number(pid) === process.pid && own.ctimeMs >= performance.timeOrigin;
  // To flush a film to a slow disk takes minutes, in which the file doesn't change.
  if (isOurs || isRunning(Number(pid)) || Date.now() - own.mtimeMs < MINUTE) return false;
  const isCut = Buffer.byteLength(name) >= MAYBE_CUT;
  const targets = isCut ? (await readdir(folder)).filter((other) => other.startsWith(target)) : [target];
  for (const one of targets) {
    const other = await stat(join(folder, one)).catch(() => null);
    if (other && lacksSome(other, own)) return true;
  }
  await rm(path);
  return true;
}

async function clearFolder(folder: string): Promise<void> {
  const left: string[] = [];
  try {
    // To list 100,000 cards at once would hold up everything else.
    for await (const { name } of await opendir(folder, { bufferSize: 1000 })) if (TEMPORARY.test(name)) left.push(name);
  } catch {}
  for (const name of left) if (!(await removeLeftover(folder, name).catch(() => false))) noteFolder(folder);
}

async function foldersIn(file: string): Promise<string[]> {
  const text = await readFile(file, 'utf8').catch(() => '');
  return text.split('\n').flatMap((line) => {
    try {
      return [JSON.parse(line)];
    } catch {
      return [];
    }
  });
}

/** Each thread of this process goes on with a list of its own. */
function isOfThisProcess(list: string): boolean {
  const [pid, start = ''] = list.split('-');
  return Number(pid) === process.pid && Number.parseInt(start, 36) >= performance.timeOrigin;
}

const listsIn = (dataFolder: string): string => join(dataFolder, 'saved-in');

/** Lists in the data folder where this process saves, in a file of its own, whose name it gives. */
export function listFolders(dataFolder: string): string {
  const own = `${process.pid}-${Date.now().toString(36)}`;
  notes = join(listsIn(dataFolder), own);
  void writeNotes();
  return own;
}

/** Does so too. A while later it removes what killed processes have left in the folders of their lists. Never fails. */
export async function clearLeftovers(dataFolder: string, patience = PATIENCE): Promise<void> {
  const place = listsIn(dataFolder);
  const own = listFolders(dataFolder);
  await sleep(patience, undefined, { ref: false });
  const names = await readdir(place).catch(() => []);
  const ended = names.filter((name) => name !== own && !isRunning(Number.parseInt(name, 10)));
  const lists = await Promise.all([own, ...ended].map((name) => foldersIn(join(place, name))));
  for (const folder of new Set(lists.flat())) await clearFolder(folder);
  for (const name of ended) if (!isOfThisProcess(name)) await rm(join(place, name), { force: true }).catch(() => {});
}
