// Snapshots of a hub chat's project as git commits, without touching the user's index, HEAD, branches or stash.

import { hubPath } from '../folder/index.ts';
import { byLibrary } from './libraries.ts';
import { type Checkpoints, type CpDeps, createCheckpoints } from './service.ts';

export type { Checkpoints, CpSummary } from './service.ts';
export { blobIdOf } from './snapshots/blob-id.ts';
export { EDIT_ID_LENGTH, type Edit, type Span, type Work } from './snapshots/work.ts';
export { copyAround, createWorktree, finishWorktree, isRemovedCopy, type Worktree } from './worktree.ts';

/** The hub's one service. */
export function hubCheckpoints(deps: Pick<CpDeps, 'others' | 'running' | 'log'>): Checkpoints {
  return byLibrary(deps, (own) => createCheckpoints({ ...own, shadowDir: hubPath('shadow') }));
}
