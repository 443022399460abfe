// A history as plain text for a model: the block that goes ahead of the next message, and the pages to read the rest.
export { buildHandoff, type Handoff, type HandoffOpts, stripOne } from './block.ts';
export { estimateTokens, HANDOFF_CAP, handoffBudget, windowOf } from './budget.ts';
export { readThread, type ThreadSeg } from './pages.ts';
export { type HandoffTurn, itemText, timelineTurns } from './turns.ts';
