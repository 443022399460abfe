export { type AllowRefusal, checkAllowHost, checkAllowLists } from './allow-lists.ts';
export { scheduleProblem } from './frequency.ts';
export {
  type DueDecision,
  routineDue,
  routineOutcome,
  routinePrompt,
  routineReportOf,
  routineResultsBlock,
  routineStatus,
  skipText,
} from './routines.ts';
