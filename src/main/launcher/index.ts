// Starts programs in place of the application's large process.
export { launch } from './launch.ts';
export { type Limits, type Outcome, run } from './run.ts';
