import { dirname, join, relative, sep } from 'node:path';
import { type GitCtx, gitLine, gitOk, splitZ } from '../git/index.ts';
import { statOf } from '../regular-files/index.ts';
import { realOf } from '../workspace/index.ts';

const OWN = /^commit(?: \((?:initial|amend)\))?:/;

export interface Arrivals {
  /** The commit on which the project stands. */
  commit: string;
  /** What git has brought from elsewhere, by a pull, a merge or a change of branch. Null where it can't tell. */
  files: string[] | null;
}

const isInRepository = (folder: string): boolean =>
  !!statOf(join(folder, '.git')) || (dirname(folder) !== folder && isInRepository(dirname(folder)));

/** What has come since the project stood on one of the accepted commits. Nothing for a folder without history. */
export async function arrivalsSince(root: string, accepted: string[]): Promise<Arrivals | undefined> {
  if (!isInRepository(root)) return undefined;
  const ctx: GitCtx = { cwd: root };
  const commit = await gitLine(ctx, ['rev-parse', '--verify', 'HEAD']).catch(() => undefined);
  if (!commit || accepted.includes(commit)) return commit ? { commit, files: [] } : undefined;
  try {
    const log = await gitLine(ctx, ['log', '--walk-reflogs', '--format=%H %gs', 'HEAD', '--']);
    const moves = log
      .split('\n')
      .map((line) => ({ to: line.split(' ', 1)[0]!, action: line.slice(line.indexOf(' ') + 1) }));
    const start = moves.findIndex(({ to }) => accepted.includes(to));
    if (start < 0 || moves[0]!.to !== commit) return { commit, files: null };
    const top = await gitLine(ctx, ['rev-parse', '--show-toplevel']);
    const files = new Set<string>();
    for (const [at, { to, action }] of moves.slice(0, start).entries()) {
      const from = moves[at + 1]!.to;
      if (from === to || OWN.test(action)) continue;
      for (const name of splitZ(await gitOk(ctx, ['diff-tree', '-r', '-z', '--name-only', from, to, '--'])))
        files.add(relative(realOf(root), join(top, name)).split(sep).join('/'));
    }
    return { commit, files: [...files] };
  } catch {
    return { commit, files: null };
  }
}
