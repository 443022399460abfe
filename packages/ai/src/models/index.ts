export type { ModelCache } from './refresh.ts';
export { type AiCore, type AiPorts, createAiCore } from './service.ts';
export type { ChatModel, Fetch } from './vendors.ts';
