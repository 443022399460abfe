import type { Ipc } from '@lumivane/core/capabilities';
import type { ListEntry } from '@lumivane/core/library';

/** As many texts as a page reads by one request. */
const TOGETHER = 64;

const keyOf = (...request: unknown[]) => JSON.stringify(request);

const foldersIn = (entries: ListEntry[]) =>
  entries.filter(({ name, dir }) => dir && !name.startsWith('.')).map(({ name }) => name);

/**
 * Asks for the library's outline while the page's scripts still load, by the requests that these will make: so the first
 * frame has the shelf. Each answer serves once, and none after a change of the library, nor once `over` resolves.
 */
export function askForOutline(ipc: Ipc, over: Promise<unknown>): Ipc {
  const answers = new Map<string, Promise<unknown>[]>();
  let isOver = false;

  function end(): void {
    isOver = true;
    answers.clear();
    ipc.off('vault:changed', end);
  }
  ipc.on('vault:changed', end);
  void over.then(end);

  function keep(key: string, answer: Promise<unknown>): void {
    // Whoever takes it hears of its failure.
    answer.catch(() => {});
    if (!isOver) answers.set(key, [...(answers.get(key) ?? []), answer]);
  }

  function ask(channel: string, ...args: unknown[]): Promise<unknown> {
    const answer = ipc.invoke(channel, ...args);
    keep(keyOf(channel, ...args), answer);
    return answer;
  }

  /** Kept one by one, since the page may ask for these folders in another company. */
  function list(folders: string[]): Promise<ListEntry[][]> {
    const answer = ipc.invoke('fs:listMany', folders) as Promise<ListEntry[][]>;
    for (const [at, folder] of folders.entries())
      keep(
        keyOf('fs:listMany', folder),
        answer.then((lists) => lists[at]),
      );
    return answer;
  }

  async function listAllBelow(folders: string[]): Promise<void> {
    if (folders.length === 0 || isOver) return;
    const lists = await list(folders);
    // The page believes no empty list at once.
    const empty = folders.filter((_, at) => lists[at]!.length === 0);
    if (empty.length > 0) void list(empty);
    await listAllBelow(folders.flatMap((folder, at) => foldersIn(lists[at]!).map((name) => `${folder}/${name}`)));
  }

  async function read(): Promise<void> {
    await ask('vault:current');
    void ask('fs:readText', '.library.json');
    const [entries = []] = await list(['']);
    const sets = foldersIn(entries);
    for (let at = 0; at < sets.length; at += TOGETHER)
      void ask(
        'fs:readPacked',
        sets.slice(at, at + TOGETHER).map((set) => `${set}/.set.json`),
      );
    await listAllBelow(sets.map((set) => `${set}/sources`));
  }
  read().catch(() => {});

  return {
    ...ipc,
    invoke(channel, ...args) {
      const isList = channel === 'fs:listMany';
      const keys = isList ? (args[0] as string[]).map((folder) => keyOf(channel, folder)) : [keyOf(channel, ...args)];
      const found = keys.map((key) => answers.get(key)?.shift());
      if (found.every((answer) => answer !== undefined)) return isList ? Promise.all(found) : found[0]!;
      // Whatever else it does with files may change them.
      if (/^(fs|vault):/.test(channel)) end();
      return ipc.invoke(channel, ...args);
    },
  };
}
