export type { ClockSync } from './clock.ts';
export { EngineClient } from './engine-client.ts';
export type { PreviewSession } from './preview.ts';
export { ProjectClient } from './project-client.ts';
