import type { BotLimits } from '@lumivane/core/bots';
import type { ScheduleSpec } from '@lumivane/core/channels';
import { nextRunAt } from '../../schedules/index.ts';

/** `never` for a schedule without a next time, or the shortest interval in minutes for one that comes too often. */
export function scheduleProblem(
  spec: ScheduleSpec,
  now: number,
  { routine: { minEveryMin } }: BotLimits,
): 'never' | { minutes: number } | null {
  if (spec.kind === 'every' && spec.minutes < minEveryMin) return { minutes: minEveryMin };
  return nextRunAt(spec, now) === 0 ? 'never' : null;
}
