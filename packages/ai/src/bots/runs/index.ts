export { isCut, isMute, sinceTold } from './history.ts';
export { createBotRuns } from './runs.ts';
export { failureText } from './texts.ts';
export type * from './types.ts';
