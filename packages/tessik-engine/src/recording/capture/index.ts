export { Capture } from './capture.ts';
export type { CapturedFile, InputPlan } from './messages.ts';
