// Some Linux systems put their browser into a box (a snap), above all Ubuntu. It can't reach hidden folders of the home
// folder, nor the common one for temporary files.
import { closeSync, existsSync, mkdirSync, openSync, readdirSync, readlinkSync, readSync, renameSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';

const BOXED = /(?:\/[^\s"']+)?\/snap\/bin\/([\w-]+)[\w.-]*/;
const MOST_LINKS = 10;

/** What a small script begins with; empty for other programs. */
function scriptIn(file: string): string {
  const start = Buffer.alloc(8192);
  const opened = openSync(file, 'r');
  try {
    const text = start.toString('latin1', 0, readSync(opened, start));
    return text.startsWith('#!') ? text : '';
  } finally {
    closeSync(opened);
  }
}

/** The boxed program that this one leads to, by links or by a script, with the name of its box. */
export function boxOf(program: string): { program: string; name: string } | undefined {
  if (process.platform !== 'linux') return undefined;
  const read = (text: string) => {
    const [found, name] = BOXED.exec(text) ?? [];
    return found && name ? { program: found, name } : undefined;
  };
  let file = program;
  for (let links = 0; links < MOST_LINKS; links++) {
    const found = read(file);
    if (found) return found;
    try {
      file = resolve(dirname(file), readlinkSync(file));
    } catch {
      break;
    }
  }
  try {
    return read(scriptIn(file));
  } catch {
    return undefined;
  }
}

const placeIn = (name: string, folder: string) => join(homedir(), 'snap', name, 'common', 'lumivane', folder);

/** Where this folder would lie for each box that there is. */
function boxedPlaces(folder: string): string[] {
  const boxes = join(homedir(), 'snap');
  return existsSync(boxes) ? readdirSync(boxes).map((name) => placeIn(name, folder)) : [];
}

/** Whether a boxed browser can open this file or folder of the user's. */
function isInReach(path: string): boolean {
  const [first = ''] = relative(homedir(), path).split('/');
  return first !== 'snap' && !first.startsWith('.');
}

/** The path itself, or one that takes its place where this browser can't reach it. */
export function reachableFor(program: string, path: string): string {
  const box = boxOf(program);
  return box && !isInReach(path) ? placeIn(box.name, path) : path;
}

/** Where this browser has its profile with this place in the data folder. What another one has left elsewhere comes along. */
export function profileFor(program: string, folder: string): string {
  const box = boxOf(program);
  const place = box ? placeIn(box.name, folder) : folder;
  if (process.platform !== 'linux' || existsSync(place)) return place;
  const former = [folder, ...boxedPlaces(folder)].find((other) => other !== place && existsSync(other));
  // It holds sign-ins.
  mkdirSync(dirname(place), { recursive: true, mode: 0o700 });
  try {
    if (former) renameSync(former, place);
  } catch {
    // On another disk it stays where it is, and this browser begins anew.
  }
  return place;
}

/**
 * Starts the program with real pipes. Node gives its children sockets, which don't get into the box. The first `cat` has to
 * go on by itself: it ends with this process, which the browser may do before.
 */
const WITH_PIPES = `status=$(
  exec 6>&1
  {
    { cat <&3 2>/dev/null 6>&- & } | { "$@" 3<&0 4>&1 6>&- </dev/null >/dev/null; echo $? >&6; } | cat >&4 6>&-
  } 2>&1 | cat >&2 6>&-
)
exit "$status"`;

export const commandFor = (program: string, flags: string[]): [string, string[]] =>
  boxOf(program) ? ['/bin/sh', ['-c', WITH_PIPES, 'sh', program, ...flags]] : [program, flags];
