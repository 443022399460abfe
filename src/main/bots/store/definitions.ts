/*
 * Reads, writes and watches the bots' files inside a library's `.bots` folder. Paths from callers
 * go through `placeOf`, which confines them to that folder, and changes to a file take their turn
 * by its full path. When something is missing, the library folder itself is checked first, so that
 * an absent disk need not look like an empty library. Watching gathers names into batches and, if
 * the folder vanishes, waits for it to return and then reports its whole contents.
 */
import { existsSync, type FSWatcher, watch } from 'node:fs';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import type { DefinitionStore } from '@lumivane/ai/bots/ports';
import { isBotId } from '@lumivane/core/bots';
import { requireFolder } from '../../library/index.ts';
import { patiently } from '../../regular-files/index.ts';
import { inOrder, makeFolder } from '../../save/index.ts';
import { botSafe, namesIn, readText } from './files.ts';

const BATCH_PAUSE = 300;
const RETURN_PAUSE = 2000;
/** The start of the names that sync gives to copies it could not merge, and their ending. */
function conflictName(name: string): (copy: string) => boolean {
  // The search starts at 1 to skip a leading dot. For 'rules.json' a copy must start with 'rules
  // (' and end with ').json', and for '.set.json' with 'set (' and the same ending.
  const dot = name.indexOf('.', 1);
  const stem = (dot < 0 ? name : name.slice(0, dot)).replace(/^\.+/, '');
  const ending = `)${dot < 0 ? '' : name.slice(dot)}`;
  return (copy) => copy.startsWith(`${stem} (`) && copy.endsWith(ending);
}

/** The bots' files in the library's `.bots`, which sync with it. `written` hears of every write. */
export function createDefinitions(root: string, written?: (path: string) => void): DefinitionStore {
  const library = resolve(root);
  const base = join(library, '.bots');

  // Turns a relative path into a full one below `.bots` or throws. Parts with a leading dot are
  // refused, which covers '..' too. An absolute path makes `resolve` ignore the base and fails the
  // prefix test, and the added separator keeps out a neighbour such as '.bots2' and the base
  // itself.
  function placeOf(path: string): string {
    const place = resolve(base, path);
    const hidden = path.split(/[\\/]/).some((name) => name.startsWith('.'));
    if (hidden || !place.startsWith(base + sep)) throw new Error(`bad path: ${path}`);
    return place;
  }

  return {
    async list() {
      try {
        const entries = await readdir(base, { withFileTypes: true });
        return entries.flatMap((entry) => (entry.isDirectory() && isBotId(entry.name) ? entry.name : []));
      } catch (error) {
        if ((error as { code?: string }).code !== 'ENOENT') throw error;
        // An empty list is given only after this check, so an error from it reaches the caller
        // instead of "no bots".
        requireFolder(library);
        return [];
      }
    },
    read: async (path) => {
      const place = placeOf(path);
      const text = await patiently(() => readText(place));
      if (text === null) requireFolder(library);
      return text;
    },
    async write(path, text) {
      const place = placeOf(path);
      await inOrder([place], async ({ save }) => {
        await makeFolder(dirname(place));
        await save(place, text);
      });
      // Called after the save, so a failed write is not announced.
      written?.(path);
    },
    async has(path) {
      const place = placeOf(path);
      return stat(place).then(
        (found) => found.isFile(),
        (error) => {
          // Only a missing file may mean false. Other errors say nothing about whether it exists.
          if (error.code !== 'ENOENT') throw error;
          requireFolder(library);
          return false;
        },
      );
    },
    async remove(path) {
      const place = placeOf(path);
      // With `force` a file that is already gone is no error, and the removal is announced all the
      // same.
      await inOrder([place], () => patiently(() => rm(place, { force: true })));
      written?.(path);
    },
    async conflicts(path) {
      const place = placeOf(path);
      // The conflicts folder mirrors the library: for 'a/rules.json' the part after the base is
      // '/a', which leads to '.conflicts/.bots/a'.
      const folder = join(library, '.conflicts', '.bots', dirname(place).slice(base.length));
      if (!existsSync(folder)) return [];
      const isCopy = conflictName(place.slice(place.lastIndexOf(sep) + 1));
      const copies = (await namesIn(folder)).filter(isCopy);
      const texts = await Promise.all(copies.map((name) => readText(join(folder, name)).catch(() => null)));
      return texts.filter((text) => text !== null);
    },
    async trash(bot) {
      const from = join(base, botSafe(bot));
      // Colons and periods become hyphens, as Windows allows no colon in names: '03:04:05.678Z'
      // turns into '03-04-05-678Z'.
      const stamp = new Date().toISOString().replace(/[:.]/g, '-');
      await makeFolder(join(library, '.trash'));
      await inOrder([from], () => patiently(() => rename(from, join(library, '.trash', `${bot} ${stamp}`)))).catch(
        (error) => {
          // A bot without a folder has nothing to move, which counts as done.
          if (error.code !== 'ENOENT') throw error;
        },
      );
    },
    watch(changed) {
      const pending = new Set<string>();
      const watchers = new Set<FSWatcher>();
      let timer: NodeJS.Timeout | undefined;

      function collect(name: string): void {
        if (/\.partial$|\.DS_Store$/.test(name)) return;
        pending.add(name.replaceAll('\\', '/'));
        // The first name starts the timer and later ones do not extend it: names at 0, 100 and 290
        // ms go out together at 300, each once, even in a steady stream of changes.
        timer ??= setTimeout(() => {
          // Timer and set are reset before the callbacks run, so a change that arrives from then
          // on opens a new batch.
          timer = undefined;
          const batch = [...pending];
          pending.clear();
          if (!existsSync(base)) void awaitReturn();
          for (const path of batch) changed(path);
        }, BATCH_PAUSE);
      }

      // Registers the watcher for closing later. Undefined means that the folder could not be
      // watched.
      function observe(folder: string, recursive: boolean, heard: (name: string) => void): FSWatcher | undefined {
        try {
          const watcher = watch(folder, { recursive }, (_, name) => name !== null && heard(name));
          watcher.on('error', () => {
            watcher.close();
            watchers.delete(watcher);
            if (!existsSync(base)) void awaitReturn();
          });
          watchers.add(watcher);
          return watcher;
        } catch {
          return undefined;
        }
      }

      const begin = () => observe(base, true, collect);
      const tellAll = () =>
        void readdir(base, { recursive: true }).then(
          (names) => names.forEach(collect),
          () => {},
        );

      let isAway = false;
      /** A watch ends with its folder. While a disk was away, another computer may have taken bots over. */
      async function awaitReturn(): Promise<void> {
        // Both the timer and a watcher's error may notice the loss, but one wait is enough.
        if (isAway) return;
        isAway = true;
        // The timer is unreferenced so that waiting for a disk does not keep the process alive.
        // The stop function clears `isAway`, which ends the loop.
        while (isAway && !(await stat(base).catch(() => null)))
          await new Promise((done) => setTimeout(done, RETURN_PAUSE).unref());
        if (!isAway) return;
        isAway = false;
        // The old watchers belong to the folder that went away, so they are closed before a new
        // one begins. Changes made meanwhile raised no event, hence the report of everything.
        for (const watcher of watchers) watcher.close();
        watchers.clear();
        begin();
        tellAll();
      }

      if (existsSync(base)) begin();
      else {
        const above = observe(library, false, (name) => {
          // Waits for `.bots` to appear. If it cannot be watched yet, the outer watcher stays and
          // the next event tries again.
          if (name !== '.bots' || !existsSync(base) || !begin()) return;
          above?.close();
          // Files may have arrived before the new watcher began.
          tellAll();
        });
      }
      // Ends the watch: names still waiting in a batch are dropped, and a wait for the folder's
      // return stops without starting new watchers.
      return () => {
        clearTimeout(timer);
        isAway = false;
        for (const watcher of watchers) watcher.close();
      };
    },
  };
}
