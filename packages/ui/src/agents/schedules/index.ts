export { describeSchedule } from '@lumivane/ai/schedules';
export { LoginItemSwitch } from './LoginItemSwitch.tsx';
export { ScheduleList } from './ScheduleList.tsx';
