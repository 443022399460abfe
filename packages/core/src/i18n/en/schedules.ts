/**
 * Puts run times into English, from a single run to hourly, daily and weekday patterns. Weekday
 * names are full words so that they fit after "Every": Monday and 09:00 give "Every Monday at
 * 09:00".
 */
export default {
  '{when} 一次': 'Once, {when}',
  '每 {n} 小时': 'Every {n} hour(s)',
  '每 {n} 分钟': 'Every {n} minute(s)',
  '每{days} {time}': 'Every {days} at {time}',
  '每天 {time}': 'Every day at {time}',
  周日: 'Sunday',
  周一: 'Monday',
  周二: 'Tuesday',
  周三: 'Wednesday',
  周四: 'Thursday',
  周五: 'Friday',
  周六: 'Saturday',
} satisfies Record<string, string>;
