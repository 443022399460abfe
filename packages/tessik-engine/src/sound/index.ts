export { BLOCK } from './effects/index.ts';
export { Performer } from './performer.ts';
export { Planner, type SongPlan } from './plan/index.ts';
export { type Output, render } from './render/index.ts';
export { Banks } from './tracks/index.ts';
