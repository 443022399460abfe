export { describeSchedule, type ScheduleSpec } from './describe.ts';
