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
  turnOf,
} from './turn.ts';
