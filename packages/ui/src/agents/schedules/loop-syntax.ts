/*
 * Splits the words after `/loop` into an optional period and the task to repeat.
 */
import { tx } from '@lumivane/core/i18n';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** A forgotten loop must not spend money for ever. */
export const LOOP_LIFE_MS = 3 * DAY;

const UNITS: Record<string, number> = {
  s: 1000,
  秒: 1000,
  m: MINUTE,
  分: MINUTE,
  h: DAY / 24,
  小: DAY / 24,
  d: DAY,
  天: DAY,
};
/**
 * A Latin unit must end at a blank or the end, so `3 steps` is not read as 3 seconds; a Chinese
 * one may touch the task.
 */
const PERIOD = /^(\d+(?:\.\d+)?) ?((?:s|sec(?:ond)?s?|m|min(?:ute)?s?|h|hours?|d|days?)(?=\s|$)|秒钟?|分钟?|小时|天)/i;

/** What follows `/loop`. Throws what is wrong with it. */
export function parseLoop(text: string): 'stop' | { prompt: string; every?: number } {
  const words = text.trim();
  if (/^(stop|停|停止)$/i.test(words)) return 'stop';
  const [period = '', amount, unit] = PERIOD.exec(words) ?? [];
  const prompt = words.slice(period.length).trim();
  if (!prompt) throw new Error(tx('请写上要做的事，例如 /loop 10m 看看测试过了没有'));
  if (!unit) return { prompt };
  // The first letter is enough: `1.5h` gives 5,400,000 ms.
  const every = Math.round(Number(amount) * UNITS[unit.charAt(0).toLowerCase()]);
  if (every < MINUTE || every > DAY) throw new Error(tx('循环的间隔要在 1 分钟到 1 天之间；更久的请用定时任务'));
  return { prompt, every };
}
