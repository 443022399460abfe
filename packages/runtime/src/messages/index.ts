export { answersSettled, handle, listen, wrapHandlers } from './handlers.ts';
export { acceptSocket, hasLine, openLine } from './lines.ts';
export { createReplayBuffer } from './replay-buffer.ts';
