export type { ConversationEngine, Interjection, Prompt } from './engine.ts';
export { beginTurn, busyError, hasTurn, refuseWhileBusy, runningTurns, stopTurns, type Turn, turnOf } from './turn.ts';
