/*
 * Checks that `.git` counts at any depth, but `.lumivane` only as the first segment.
 */
import { expect, it } from 'vitest';
import { isNeverPath } from './index.ts';

it('leaves out the folders of git and our own', () => {
  const never = ['a/.git/HEAD', '.lumivane/worktrees/x', 'a.txt.lumivane-tmp-42'];
  expect([...never, 'src/.lumivane/a', '.gitignore'].filter(isNeverPath)).toEqual(never);
});
