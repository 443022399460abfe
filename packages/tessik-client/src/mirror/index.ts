export type { MirrorChange, TrackMark } from './change.ts';
export { createMirrorHooks } from './hooks.ts';
export { ProjectMirror } from './mirror.ts';
export type { ChangeListener } from './subscribers.ts';
