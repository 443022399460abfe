export type { ConversationEngine, Interjection, Prompt } from './engine.ts';
export { beginTurn, busyError, hasTurn, refuseWhileBusy, runningTurns, type Turn, turnOf } from './turn.ts';
