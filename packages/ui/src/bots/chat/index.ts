export { BotComposer, useDropForBot } from './BotComposer.tsx';
export { BotThread } from './BotThread.tsx';
export { isRunning } from './lines.ts';
export { resumeOutgoing } from './send.ts';
