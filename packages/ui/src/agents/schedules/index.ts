export { describeSchedule } from '@lumivane/ai/schedules';
export { LoginItemSwitch } from './LoginItemSwitch.tsx';
export { ScheduleList } from './ScheduleList.tsx';
export { specOf, type When, WhenFields, whenOf } from './WhenFields.tsx';
