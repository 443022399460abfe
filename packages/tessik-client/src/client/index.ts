export type { ClockSync } from './clock.ts';
export { type ConnectionState, EngineClient, type EngineClientOptions } from './engine-client.ts';
export type { CallOptions } from './methods.ts';
export type { PreviewSession } from './preview.ts';
export {
  type AudioOptions,
  ProjectClient,
  type ProjectStatus,
  type ReopenParams,
  type TransactOptions,
} from './project-client.ts';
export type { ToolOptions } from './project-requests.ts';
