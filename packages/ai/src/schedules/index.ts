export { dayAndTime, describeSchedule } from './describe.ts';
export { createScheduler } from './scheduler.ts';
export { checkScheduleSpec, isSameDay, MIN_EVERY_MINUTES, nextAfterLast, nextInZone, nextRunAt } from './spec.ts';
export { checkTaskCall, type TaskCall } from './task-call.ts';
