export { appToolArgs, type LibraryScope } from './library-arguments.ts';
export type { MemoryPort } from './memory.ts';
export { endBotPhone } from './phone.ts';
export { type BotTool, botTool, type ResultDetails } from './tool.ts';
export { createToolset, type ToolsetOptions } from './toolset.ts';
