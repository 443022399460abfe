import { dayAndTime } from '@lumivane/ai/schedules';
import { clockStyle, langTag } from '@lumivane/core/i18n';

/** With its day unless that is today. */
export function shortTime(at: number): string {
  const date = new Date(at);
  if (date.toDateString() !== new Date().toDateString()) return dayAndTime(at);
  return date.toLocaleTimeString(langTag(), clockStyle());
}
