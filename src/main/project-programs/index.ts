// Which programs of a project its configuration starts, and whether they are still those that the user has accepted.
import { isRecord, type JsonRecord, recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { arrivalsSince } from './brought.ts';
import { createReach, isInert } from './reach.ts';

export { commandsIn } from './commands.ts';

/** A branch that is left and taken up again brings no question. */
const KEPT_COMMITS = 50;

export interface ProgramCheck {
  /** What the user must accept anew, by its path in the project. */
  changed: string[];
  /** What to store once they have, or when nothing has changed. */
  record: JsonRecord;
}

const changedIn = (now: Map<string, string>, before: unknown): string[] =>
  [...now].filter(([path, digest]) => recordOf(before)[path] !== digest).map(([path]) => path);

/**
 * Compares the programs that a project's commands run with the record of those that were accepted. Any change counts in
 * what a command names. In all that lies behind it only what git has brought does, so that somebody who works on it all day
 * isn't asked after each saved file; where there is no git, every change does.
 */
export async function checkPrograms(root: string, commands: string[], stored: unknown): Promise<ProgramCheck> {
  if (commands.length === 0) return { changed: [], record: {} };
  const before = recordOf(stored);
  const reach = createReach(root, commands);
  const named = await reach.named();
  const changed = changedIn(named, before.named);
  const record: JsonRecord = { named: Object.fromEntries(named) };

  const accepted = Array.isArray(before.commits) ? before.commits.filter((commit) => typeof commit === 'string') : [];
  const arrivals = await arrivalsSince(root, accepted);
  if (!arrivals) {
    const { files } = await reach.all();
    record.further = Object.fromEntries(files);
    if (isRecord(before.further)) changed.push(...changedIn(files, before.further));
  } else {
    record.commits = [...new Set([arrivals.commit, ...accepted])].slice(0, KEPT_COMMITS);
    if (accepted.length > 0 && arrivals.files?.length !== 0) {
      const { files, isWhole } = await reach.all();
      const isRun = (path: string) => (isWhole ? files.has(path) : !isInert(path));
      changed.push(...(arrivals.files?.filter(isRun) ?? files.keys()));
    }
  }
  return { changed: [...new Set(changed)], record };
}

const MOST_SHOWN = 12;

/** Tells the user what `checkPrograms` has found. */
export const changeNote = (changed: string[]): string =>
  [
    tx('它会运行的这些文件有改动：'),
    ...changed.slice(0, MOST_SHOWN),
    ...(changed.length > MOST_SHOWN ? ['…'] : []),
  ].join('\n');
