// On whose account the changes of a turn go, by what its tools have told of their work.
import { join } from 'node:path';
import { gitOk } from '../../../git/index.ts';
import { blobIdOf } from './blob-id.ts';
import type { Taken } from './moves.ts';
import type { Repo } from './repo.ts';
import { inBatches } from './serial.ts';
import { type Accounts, covering } from './unknown.ts';

/** Of the ids in `Edit`, whatever the repository's own are. */
export const EDIT_ID_LENGTH = 40;
const READ_BATCH = 16;

/** When a tool ran that may have changed any file, in milliseconds since 1970, and which it named. */
export interface Span {
  start: number;
  end: number;
  /** Relative to the project, with slashes. */
  names: string[];
}

/** What edit tools did to a file, by the ids of its contents; null stands for no file. */
export interface Edit {
  /** What the first of them found, as far as anybody has seen it. */
  former?: string | null;
  left: string | null;
  /** Something else wrote to it between two of them. */
  isMixed?: boolean;
}

export interface Work {
  spans: Span[];
  /** By path, like the names. */
  edits: ReadonlyMap<string, Edit>;
}

export interface TurnWork extends Work {
  /** When the turn began, in milliseconds since 1970. */
  began: number;
  /** The snapshot from before it. */
  before: string;
}

/** Of the files that the snapshot holds, by path. */
async function idsIn({ ctx, prefix }: Repo, snapshot: string, paths: string[]): Promise<Map<string, string>> {
  const asked = paths.filter((path) => !path.includes('\n'));
  if (asked.length === 0) return new Map();
  const input = asked.map((path) => `${snapshot}:${prefix}${path}\n`).join('');
  const answers = (await gitOk(ctx, ['cat-file', '--batch-check=%(objectname)'], { input })).split('\n');
  return new Map(asked.flatMap((path, at) => (/^\w+$/.test(answers[at]!) ? [[path, answers[at]!]] : [])));
}

/** Those of the edited files that hold what the snapshot from before the turn held and the tools' own edits, no more. */
async function onlyEdited(repo: Repo, { before, edits }: TurnWork, paths: string[]): Promise<Set<string>> {
  const formers = await idsIn(repo, before, paths);
  const found = await inBatches(paths, READ_BATCH, async (path) => {
    const { former, left, isMixed } = edits.get(path)!;
    const known = formers.get(path) ?? null;
    const isKnown = former === undefined || former === known || (known && known.length !== EDIT_ID_LENGTH);
    return isKnown && !isMixed && (await blobIdOf(join(repo.real, path), EDIT_ID_LENGTH)) === left ? path : [];
  });
  return new Set(found.flat());
}

/** What is in none of the lists was named by a tool while that ran. */
export async function accountsOf(repo: Repo, work: TurnWork, taken: Taken[], gone: string[]): Promise<Accounts> {
  const { began, spans, edits } = work;
  // The time of a change can't be set, unlike that of the content. A file older than the turn was moved with its folder.
  const times = new Map(taken.map(({ path, info: { ctimeMs } }) => [path, ctimeMs > began ? ctimeMs : undefined]));
  const changed = [...times.keys(), ...gone];
  const edited = await onlyEdited(
    repo,
    work,
    changed.filter((path) => edits.has(path)),
  );
  const named = covering(spans.flatMap(({ names }) => names));

  function accountOf(path: string): keyof Accounts | 'named' {
    if (edited.has(path)) return 'edited';
    const time = edits.get(path)?.isMixed ? undefined : times.get(path);
    if (time === undefined && named.has(path)) return 'named';
    const running = spans.filter(({ start, end }) => time === undefined || (time >= start && time <= end));
    if (running.length === 0) return 'alone';
    return running.some(({ names }) => names.includes(path)) ? 'named' : 'meanwhile';
  }
  const { edited: own = [], meanwhile = [], alone = [] } = Object.groupBy(changed, accountOf);
  return { edited: own, meanwhile, alone };
}
