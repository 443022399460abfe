import { tx } from '../i18n/index.ts';
import type { PracticeItem } from './records.ts';

type Question = Pick<PracticeItem, 'type' | 'options' | 'answer'>;

/** The share of its score that an answer keeps after so many hints. */
export const hintFactor = (hints: number): number => [1, 0.8, 0.6][hints] ?? 0.4;

/** Whether it is answered by picking an option. */
export const isPicked = ({ type }: Pick<PracticeItem, 'type'>): boolean => type === 'judge' || type === 'choice';

export const optionsOf = ({ type, options = [] }: Question): string[] =>
  type === 'judge' && options.length < 2 ? [tx('正确'), tx('错误')] : options;

/** The index of the right option, which the item may name by index, text, letter or truth value. */
export function rightOption(item: Question): number | undefined {
  const options = optionsOf(item);
  const inRange = (index: number) => (Number.isInteger(index) && options[index] !== undefined ? index : undefined);
  if (typeof item.answer === 'number') return inRange(item.answer);
  const answer = String(item.answer ?? '').trim();
  if (options.includes(answer)) return options.indexOf(answer);
  if (item.type === 'judge' && /^(?:true|对|正确)$/i.test(answer)) return 0;
  if (item.type === 'judge' && /^(?:false|错|错误)$/i.test(answer)) return 1;
  if (/^[A-H]$/i.test(answer)) return inRange(answer.toUpperCase().charCodeAt(0) - 65);
  return /^\d$/.test(answer) ? inRange(Number(answer)) : undefined;
}

/** The right answer in words; empty when the item has none. */
export function standardAnswer(item: Question): string {
  if (isPicked(item)) return optionsOf(item)[rightOption(item) ?? -1] ?? '';
  return [item.answer ?? []].flat().join(' / ');
}
