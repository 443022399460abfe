// Turns the notifications of the app server into the hub's events. Nothing here touches a process or a timer.
export { codexError } from './ending.ts';
export { parseGoal } from './goal.ts';
export { type CodexMapper, createCodexMapper } from './mapper.ts';
