export { type BotFrame, parseScreenFrame, screenFrameBytes } from './frames.ts';
export { type InputEvent, MAX_INPUT_EVENTS, type MouseKind, parseInputEvent } from './input.ts';
