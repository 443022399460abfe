// Turns the lines that Claude Code writes into the hub's events. Nothing here touches a process or a timer.
export { claudeSessionLost, lostSession } from './ending.ts';
export { createClaudeMapper } from './mapper.ts';
export { createTaskReducer, type TaskReducer } from './todos.ts';
