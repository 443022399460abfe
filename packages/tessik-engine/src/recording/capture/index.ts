export { Capture } from './capture.ts';
export { FrameClock } from './frame-clock.ts';
export type { CapturedFile, Gap, InputPlan, Levels } from './messages.ts';
