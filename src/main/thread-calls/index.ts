export { callsOver } from './calls.ts';
export { idleThread } from './idle-thread.ts';
