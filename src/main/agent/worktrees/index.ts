export { gitFingerprints } from './changes.ts';
export { clearLostCopies } from './unfinished.ts';
export { makeWorktree } from './worktree.ts';
