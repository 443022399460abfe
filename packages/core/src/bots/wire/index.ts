export { BOT_SOCKET_PATH, WS_AUTH_TIMEOUT, WS_BEAT_MS, WS_REVOKED } from './codes.ts';
export { type BotFrame, parseScreenFrame, screenFrameBytes } from './frames.ts';
export { type InputEvent, MAX_INPUT_EVENTS, parseInputEvent } from './input.ts';
