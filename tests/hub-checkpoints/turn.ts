/*
 * Puts checkpoints to the test on real projects, each described by a `Case`. Shell lines build the
 * project, the service begins a checkpoint, further lines play the turn, and then the plan, the
 * restore and the undo are compared with snapshots of the files taken before and after the turn.
 * The repository's own state is compared as well. Cases run side by side, so each has its own
 * project and service.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { describe, it } from 'vitest';
import { createCheckpoints } from '../../src/main/corvash/checkpoint/service.ts';
import { folderWith } from '../harness/folder.ts';
import { filesOf, projectBeside, shBeside, succeeded } from './project.ts';

export interface Case {
  setUp: string;
  /** Runs in the project. */
  turn: string;
  /** What the plan announces. */
  plan: string[];
  /** The project, when it is not the top folder. */
  folder?: string;
  /** These stay as the turn left them. */
  left?: RegExp;
  /**
   * Compared as it stands with what `begin` returns, so a case without it expects `undefined`, not
   * `false`.
   */
  shadow?: true;
  nested?: true;
  /** The turn itself runs git. */
  movesGit?: true;
}

export const checkpointService = () =>
  createCheckpoints({
    shadowDir: folderWith(),
    running: () => false,
    others: () => [],
    limits: { maxFiles: 30, maxFileBytes: 5000 },
    budgetMs: 100_000,
  });

/** All of the repository that is the user's own. */
const gitStateOf = (root: string) =>
  shBeside(
    root,
    `cd "$(git rev-parse --absolute-git-dir 2>/dev/null)" && test -e HEAD || exit 0
    cat HEAD; cksum index config 2>&1 || :; git for-each-ref | grep -v refs/lumivane/ || :`,
  );

const pick = (files: Record<string, string>, keeps: (path: string) => boolean) =>
  Object.fromEntries(Object.entries(files).filter(([path]) => keeps(path)));

/** Each through a turn, its restore and the undo, several at a time. */
export function restoresExactly(cases: Record<string, Case>): void {
  describe.concurrent('a turn is restored and brought back exactly', { timeout: 240_000 }, () => {
    it.for(Object.entries(cases))('%s', async ([, each], { expect }) => {
      const top = await projectBeside(each.setUp);
      const root = join(top, each.folder ?? '');
      const checkpoints = checkpointService();
      // Taken from the top folder, not from the project in it, so that a change outside the
      // project is noticed too.
      const before = filesOf(top);
      let gitState = await gitStateOf(root);
      const hadGit = existsSync(join(root, '.git'));

      expect(succeeded(await checkpoints.begin('chat', root)).shadow).toBe(each.shadow);
      expect(existsSync(join(root, '.git'))).toBe(hadGit);
      await shBeside(root, each.turn);
      // A turn that commits changes this state itself. Taken anew before `end`, it still holds
      // `end`, the plan, the restore and the undo to leaving it alone.
      if (each.movesGit) gitState = await gitStateOf(root);
      const after = filesOf(top);
      succeeded(await checkpoints.end('chat', root));

      const plan = succeeded(await checkpoints.plan('chat', root, '1'));
      expect(plan.files.map(({ status, path }) => `${status} ${path}`)).toEqual(each.plan);
      expect(plan).toMatchObject({ foreign: [], nested: !!each.nested, truncated: false });
      // Git shows a change of type as a deletion and a creation, with a header for each: a plan of
      // one `M` and one `T` needs 2 + 1 = 3.
      expect(plan.patch.match(/^diff --git/gm)).toHaveLength(
        each.plan.length + each.plan.filter((line) => line[0] === 'T').length,
      );
      // Planning must not touch a file.
      expect(filesOf(top)).toEqual(after);

      const { undo } = succeeded(await checkpoints.restore('chat', root, plan.token));
      const isLeft = (path: string) => !!each.left?.test(path);
      // With `left` as `/^out/`, `out.txt` is expected as the turn left it, and every other path
      // as it was before.
      expect(filesOf(top)).toEqual({ ...pick(before, (path) => !isLeft(path)), ...pick(after, isLeft) });

      succeeded(await checkpoints.undo('chat', root, undo));
      expect(filesOf(top)).toEqual(after);
      expect(await gitStateOf(root)).toBe(gitState);
    });
  });
}
