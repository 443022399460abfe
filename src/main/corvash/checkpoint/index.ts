// Snapshots of a hub chat's project as git commits, without touching the user's index, HEAD, branches or stash.

import { readFileSync } from 'node:fs';
import { setExtraProtected } from '@lumivane/ai/guard';
import { hubPath } from '../folder/index.ts';
import { type Checkpoints, type CpDeps, createCheckpoints } from './service.ts';

export type { Checkpoints, CpSummary } from './service.ts';
export { copyAround, createWorktree, finishWorktree, isRemovedCopy, type Worktree } from './worktree.ts';

/** The hub's one service. From now on the names in the user's `protect.txt` count as secrets too. */
export function hubCheckpoints(deps: Pick<CpDeps, 'others' | 'running' | 'log'>): Checkpoints {
  try {
    setExtraProtected(readFileSync(hubPath('protect.txt'), 'utf8').split('\n'));
  } catch {}
  return createCheckpoints({ ...deps, shadowDir: hubPath('shadow') });
}
