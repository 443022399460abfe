export type { MirrorChange } from './change.ts';
export { createMirrorHooks } from './hooks.ts';
export { ProjectMirror } from './mirror.ts';
