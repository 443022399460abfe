export { gitFingerprints } from './changes.ts';
export { makeWorktree } from './worktree.ts';
