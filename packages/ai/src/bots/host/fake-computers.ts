/*
 * Imitates computers that each run the application on a disk of their own and exchange files only
 * when a test calls `sync`. `createComputer` wraps a fake world whose process can die and start
 * again on the same disk. `createComputers` adds the shared copy and, for each computer, the files
 * as they were at its last sync. Against these `sync` merges both sides, and then tells the
 * computer's watcher what has changed on its disk.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import { compareClaims, readClaim } from '@lumivane/core/bots';
import { createMemoryDefinitions } from '../in-memory/index.ts';
import { createWorld, type Process, settle } from './fake-world.ts';

const ROOT = '.bots/';
const textIn = (file: string | undefined) => file && (JSON.parse(file) as { text: string }).text;

/** A computer on the shared library, whose application can be started again and again. */
function createComputer(name: string) {
  const world = createWorld();
  let tell = (_path: string) => {};
  let whileStarting: (() => Promise<void>) | undefined;
  let ids = 0;
  let process: Process | undefined;
  return {
    name,
    ...world,
    // Looks the callback up at each call, because `watch` sets it only when the application
    // starts, and anew after a restart.
    tell: (path: string) => tell(path),
    /** Happens at the next start, once the application has read which computer has each bot. */
    atNextStart(happens: () => Promise<void>): void {
      whileStarting = happens;
    },
    /** The application, which is started when it has died. */
    async app(replies: FauxResponseStep[] = []): Promise<Process> {
      // A process that still runs is handed back as it is, and `replies` are then ignored.
      if (process && !process.isDead()) return process;
      process = await world.start({
        replies,
        safeCrashes: Number.POSITIVE_INFINITY,
        host: { id: name, name },
        // The counter outlives the process and the name comes first, so ids don't repeat after a
        // restart: the 36th of computer "a" is "a10".
        newId: () => `${name}${(++ids).toString(36)}`,
        defs() {
          const defs = createMemoryDefinitions(world.disk.open());
          return {
            ...defs,
            // Reads the answer first, then lets the event happen, and returns the answer that may
            // now be out of date. The event is forgotten before it runs, so it happens only once.
            async has(path) {
              const isThere = await defs.has(path);
              const happens = whileStarting;
              whileStarting = undefined;
              await happens?.();
              return isThere;
            },
            watch(changed) {
              tell = changed;
              return defs.watch(changed);
            },
          };
        },
      });
      await settle();
      return process;
    },
    isRunning: () => process !== undefined && !process.isDead(),
    die: () => process?.die(),
  };
}

export type FakeComputer = ReturnType<typeof createComputer>;

/** Computers that share a library, which is the same on all of them only after a sync. */
export function createComputers(...names: string[]) {
  const computers = names.map(createComputer);
  const remote = new Map<string, string>();
  const agreed = new Map(computers.map((computer) => [computer, new Map<string, string>()]));

  /** Both sides have changed it. */
  function merged(path: string, mine: string | undefined, theirs: string | undefined): string | undefined {
    // Of two changed files, this computer's wins, and a change wins over a deletion. Only when
    // both sides hold a `host.json` are their claims compared.
    if (!path.endsWith('/host.json') || !mine || !theirs) return mine ?? theirs;
    const sides = [mine, theirs].map((file) => ({ file, claim: readClaim(textIn(file)!)! }));
    // The claim that sorts first wins, whichever computer happens to sync.
    return sides.sort((a, b) => compareClaims(a.claim, b.claim))[0]!.file;
  }

  return {
    computers,
    async sync(...some: FakeComputer[]): Promise<void> {
      // Without arguments everyone has two turns: with a and b the order is a, b, a, b, so that
      // what b uploads in its first turn reaches a in its second.
      for (const computer of some.length > 0 ? some : [...computers, ...computers]) {
        const { files } = computer.disk;
        const base = agreed.get(computer)!;
        const own = [...files.keys()].filter((path) => path.startsWith(ROOT));
        // Paths of the last sync are included, or a file that was deleted on one side would not be
        // told from one that never existed.
        for (const path of new Set([...own, ...remote.keys(), ...base.keys()])) {
          const [was, mine, theirs] = [base.get(path), files.get(path), remote.get(path)];
          // If this side hasn't changed the file, the other side's state holds, a deletion
          // included: was "x", mine "x", theirs gone gives undefined, and the file is removed
          // everywhere.
          let next = mine === was ? theirs : mine;
          if (mine !== was && theirs !== was) next = merged(path, mine, theirs);
          // All three get the same result, so the next sync finds no difference unless somebody
          // changes the file again.
          for (const side of [base, remote, files])
            if (next === undefined) side.delete(path);
            else side.set(path, next);
          // Only a change to this computer's own disk is told, with the path relative to the bots'
          // folder.
          if (next !== mine) computer.tell(path.slice(ROOT.length));
        }
        await settle();
      }
    },
  };
}
