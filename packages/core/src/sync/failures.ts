import type { Entry } from './plan.ts';
import { statusOf } from './remote.ts';
import { LARGE } from './versions.ts';

/** So many refusals in a row may be the server's doing, not that of single files. */
const MOST_REFUSALS = 20;
const TOO_LARGE = 413;
const FULL = 507;

export const isNoRoom = (error: unknown): boolean => statusOf(error) === FULL;

export const sizeOf = ({ local, remote }: Entry): number => Math.max(local?.stat.size ?? 0, remote?.stat.size ?? 0);

/** A name that is refused or a file that is too large keeps no other file from being synced. */
function concernsOneFile(error: unknown): boolean {
  const status = statusOf(error);
  if (status !== undefined) return status <= 500 && status !== 401 && status !== 429;
  return /^E(?:ACCES|PERM|BUSY|NAMETOOLONG|NOTDIR|ISDIR|EXIST|INVAL|ILSEQ|LOOP)$/.test(
    (error as { code?: string }).code ?? '',
  );
}

/** Signs that no address, or no disk of some systems, can hold. */
const UNFIT_NAME = /[\0-\x1f\x7f"*:<>?\\|]|[. ](?:\/|$)/;
const BAD_REQUEST = 400;

/** Whether the server has refused a new file by its name, which is no failure of the run. */
const isByName = ([{ key, record }, error]: [Entry, unknown]) =>
  !record && statusOf(error) === BAD_REQUEST && UNFIT_NAME.test(key);

export type Failures = ReturnType<typeof createFailures>;

/** What goes wrong with single files while the run goes on with the others. */
export function createFailures(known: readonly string[] | undefined) {
  const failures = new Map<Entry, unknown>();
  const refused = new Set(known);
  let refusals = 0;
  /** The smallest upload for which the server had no room. */
  let full: { error: unknown; size: number } | undefined;

  /** By its name, not by chance: the user is told of each new reason. */
  function first(): unknown {
    const others = [...failures].filter((failure) => !isByName(failure));
    const due = others.length > 0 ? others : [...failures];
    return full?.error ?? due.reduce((one, other) => (other[0].key < one[0].key ? other : one))[1];
  }

  return {
    /** What was refused, or broke the connection, when it was last tried. */
    refused,
    has: (entry: Entry): boolean => failures.has(entry),
    entries: (): Entry[] => [...failures.keys()],
    isFull: (): boolean => full !== undefined,

    /** Throws what concerns more than this file. */
    note(entry: Entry, error: unknown): void {
      // A proxy may give up on a large file each time, after minutes.
      if (sizeOf(entry) > LARGE) refused.add(entry.key);
      if (!concernsOneFile(error)) throw error;
      failures.set(entry, error);
      if ((statusOf(error) ?? TOO_LARGE) === TOO_LARGE) return;
      refused.add(entry.key);
      if (++refusals >= MOST_REFUSALS) throw first();
    },

    noteSuccess(): void {
      refusals = 0;
    },

    /** Whether an upload is as large as one for which the server had no room. */
    isTooLargeNow: (entry: Entry): boolean => full !== undefined && sizeOf(entry) >= full.size,

    /** The run goes on: what was deleted here makes room there. */
    noteFull(unsent: readonly Entry[], error: unknown = full?.error): void {
      full = { error, size: Math.min(sizeOf(unsent[0]!), full?.size ?? Number.POSITIVE_INFINITY) };
      for (const entry of unsent) failures.set(entry, error);
    },

    /** Files whose names the server does not take. */
    unusable: (): string[] => [...failures].filter(isByName).map(([{ key }]) => key),

    throwFirst(): void {
      if (![...failures].every(isByName)) throw first();
    },
  };
}
