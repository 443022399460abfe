// What a shell asks the user. An answer goes to that shell alone: never into an event, the journal or a log.
import { createAsks } from './broker.ts';

export { type Asks, cleanAnswers, createAsks } from './broker.ts';
export { APPROVE_KEY, type ElicitCard, elicitationCard, toolDecision } from './elicitations.ts';
export { claudeAnswered, claudeQuestions, codexAsyncQuestions, codexQuestions } from './shapes.ts';

export const asks = createAsks();
