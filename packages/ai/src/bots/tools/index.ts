export { appToolArgs } from './library-arguments.ts';
export { endBotPhone } from './phone.ts';
export { type BotTool, botTool } from './tool.ts';
export { createToolset } from './toolset.ts';
