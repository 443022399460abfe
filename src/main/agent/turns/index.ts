export type { ConversationEngine, Interjection, Prompt } from './engine.ts';
export {
  beginTurn,
  busyError,
  forgetHeard,
  hasTurn,
  isHeard,
  isWithdrawn,
  noteHeard,
  noteWithdrawn,
  refuseKnown,
  refuseWhileBusy,
  runningTurns,
  stopTurns,
  type Turn,
  tellConversation,
  turnOf,
} from './turn.ts';
