// Says what an event changes and what is to follow, and does nothing itself.
export { endedSub, interruptedText, withSummary } from './delegation.ts';
export { newPillKey } from './hub.ts';
export { type ChatEvent, SAVE_PROGRESS, type Step } from './kinds.ts';
export { belongsToTurn, isPiece, type Piece, planOf } from './plan.ts';
export { closeHubTurn, endedMeanwhile, takeBack, withFinalAnswer } from './turn-end.ts';
