export { cardQuoteItem, excerptUsable, weakestCards } from './cards.ts';
export { pickFragments } from './pick-fragments.ts';
export { pickQuestion, subjectOf } from './pick-question.ts';
export { type PrereqGraph, prereqOrder } from './prerequisites.ts';
export { PLACING_ANSWERS, rateAnswer, START_RATING, TIER_RATING, tierOf } from './rating.ts';
export type * from './records.ts';
export { type SessionReport, type SubjectReport, sessionReport } from './report.ts';
export { type CardSchedule, scheduleCard } from './schedule.ts';
export { foldPracticeLog, type ItemRecord, type PracticeState } from './state.ts';
