import { open, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { isRecord } from '@lumivane/core/formats';
import { readForChange, writeRecord } from '../records/index.ts';
import { identityOfFolder } from '../regular-files/index.ts';

const HEAD = 4096;
const PATIENCE = 10_000;

interface Known {
  path: string;
  /** By which it is known again where it was moved. */
  folder: string;
  /** Empty unless it is a copy of an earlier one, or the other way round. */
  mark: string;
}

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/** When a conversation was begun: our own files say so near their beginning. Some of earlier versions only have its words. */
async function beginningOf(path: string): Promise<string | undefined> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD), 0, HEAD, 0);
  const [, time] = /"created":"([^"]+)"/.exec(buffer.toString('latin1', 0, bytesRead)) ?? [];
  if (time) return time;
  const { created, messages } = JSON.parse(await readFile(path, 'utf8'));
  return created ?? JSON.stringify(messages[0]);
}

/** Two that only have a name in common are others. */
async function isSameChat(...paths: [string, string]): Promise<boolean> {
  const [one, other] = await Promise.all(paths.map((path) => beginningOf(path).catch(() => undefined)));
  return one !== undefined && one === other;
}

async function haveChatsInCommon(one: string, other: string): Promise<boolean> {
  const [here, there] = await Promise.all([one, other].map(namesIn));
  for (const set of here!.filter((name) => there!.includes(name))) {
    const folders = [one, other].map((root) => join(root, set, '.ai/chats')) as [string, string];
    const [chats, others] = await Promise.all(folders.map(namesIn));
    for (const name of chats!.filter((name) => others!.includes(name)))
      if (await isSameChat(join(folders[0], name), join(folders[1], name))) return true;
  }
  return false;
}

/** An earlier library may lie on a drive that answers no more. */
const soon = (answer: Promise<boolean>): Promise<boolean> =>
  Promise.race([answer, setTimeout(PATIENCE, false, { ref: false })]);

export interface NewMark {
  root: string;
  /** The mark that the library has had. */
  former: string;
  mark: string;
}

/** Tells the libraries of this device apart where one is a copy of another, also after a restart. */
export function createCopies(file: () => string, tell: (marked: NewMark) => void = () => {}) {
  let known: Known[] | undefined;
  function all(): Known[] {
    known ??= readForChange(file(), (stored) => (isRecord(stored) ? (stored.libraries as Known[]) : undefined)) ?? [];
    return known;
  }
  function find(path: string): Known | undefined {
    const found = all().find((each) => each.path === path);
    if (found || all().length === 0) return found;
    const folder = identityOfFolder(path);
    return all().find((each) => folder !== '' && each.folder === folder);
  }
  function know(path: string): Known {
    const found = find(path) ?? { path, folder: '', mark: '' };
    if (!all().includes(found)) all().push(found);
    // Another folder may have taken the place of the one that was known there.
    return Object.assign(found, { path, folder: identityOfFolder(path) || found.folder });
  }

  return {
    /** Follows the key of a conversation in whatever this device keeps of it. */
    markOf: (root: string): string => find(root)?.mark ?? '',

    /** Call it before another library is opened. Of those given and all earlier ones, the first keeps what the device has. */
    async compare(...paths: string[]): Promise<void> {
      for (const library of paths.map(know)) {
        const others = all().filter((other) => other !== library && other.mark === library.mark);
        const areCopies = await Promise.all(others.map(({ path }) => soon(haveChatsInCommon(path, library.path))));
        for (const other of others.filter((_, at) => areCopies[at])) {
          if (other.mark !== library.mark) continue;
          const later = Math.max(all().indexOf(other), all().indexOf(library));
          const [found, former, mark] = [all()[later]!, library.mark, `~${later}`];
          found.mark = mark;
          tell({ root: found.path, former, mark });
        }
      }
      writeRecord(file(), { libraries: all() });
    },
  };
}
