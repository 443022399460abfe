export { type AllowLists, type AllowRefusal, checkAllowHost, checkAllowLists } from './allow-lists.ts';
export { scheduleProblem } from './frequency.ts';
export {
  type DueDecision,
  type DueOptions,
  type PauseReason,
  type RoutineOutcome,
  type RoutineReport,
  type RoutineResult,
  routineDue,
  routineOutcome,
  routinePrompt,
  routineReportOf,
  routineResultsBlock,
  routineStatus,
  skipText,
} from './routines.ts';
