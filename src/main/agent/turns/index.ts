export type { ConversationEngine, Interjection, Prompt } from './engine.ts';
export { beginTurn, refuseWhileBusy, type Turn, turnOf } from './turn.ts';
