// Starts programs in place of the application's large process.
export { type LaunchedProgram, launch } from './launch.ts';
export type { Ending, ProgramOptions } from './messages.ts';
export { type Limits, type Outcome, run } from './run.ts';
