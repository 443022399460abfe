// What stands around a button says to whom, for how much and on what it acts. Each surface reads it in its own way.
import { mt, tx } from '@lumivane/core/i18n';
import { isSameText } from '../../ui-labels/index.ts';
import { isOnlyCounting } from './counters.ts';

export interface Surroundings {
  /** When it was read. */
  at: number;
  /** Names, amounts and other words of the form or block around the button, line by line. */
  words: string[];
  /** The fields that go with it: recipients, blind copies, files, texts. */
  fields: FieldAround[];
  /** Which of several buttons with its name, from 1. It isn't compared, since others may come and go. */
  which?: { at: number; of: number };
  /** Lines whose numbers change by themselves, with U+E000 in place of each. */
  counters?: string[];
  /** Money moves with the press. */
  pays?: boolean;
  /** The button itself says how much. */
  priced?: boolean;
}

export interface FieldAround {
  name: string;
  /** Of a secret field only a hash, or another mark that changes with its content. */
  value: string;
  secret?: boolean;
}

const LONGEST_CHANGE = 500;
const HIDDEN = '•••';

const clipped = (text: string) =>
  text.length > LONGEST_CHANGE ? `${text.slice(0, LONGEST_CHANGE).toWellFormed()}…` : text;

const fieldLine = ({ name, value, secret }: FieldAround): string => {
  const shown = secret && value ? HIDDEN : value;
  return name ? tx('{name}：{value}', { name, value: shown }) : shown;
};

/** The lines of a card, so that the person sees what will be compared before the press. */
export const surroundingsLines = ({ words, fields, which }: Surroundings): string[] => [
  ...(which && which.of > 1 ? [tx('同名的按钮有 {of} 个，这是第 {at} 个', which)] : []),
  ...words,
  ...fields.filter(({ value }) => value).map(fieldLine),
];

/** What lies between the lines that both begin and end with. */
function changedPart<Line>(before: readonly Line[], now: readonly Line[], isSame: (one: Line, other: Line) => boolean) {
  const shorter = Math.min(before.length, now.length);
  let start = 0;
  while (start < shorter && isSame(before[start]!, now[start]!)) start++;
  let end = 0;
  while (end < shorter - start && isSame(before.at(-1 - end)!, now.at(-1 - end)!)) end++;
  return [before.slice(start, before.length - end), now.slice(start, now.length - end)] as const;
}

/**
 * What differs between two readings, in words; nothing when the press would still do the same. Clocks may have gone on, and
 * counters that have nothing to do with it.
 */
export function changeAround(before: Surroundings, now: Surroundings): string | undefined {
  const seconds = (now.at - before.at) / 1000;
  const isSame = (one: string, other: string) => isSameText(one, other, seconds) || isOnlyCounting(one, other, now);
  const [oldWords, newWords] = changedPart(before.words, now.words, isSame);
  const [oldFields, newFields] = changedPart(
    before.fields,
    now.fields,
    (one, other) => one.name === other.name && one.secret === other.secret && one.value === other.value,
  );
  const changes = [
    [oldWords, newWords],
    [oldFields.map(fieldLine), newFields.map(fieldLine)],
  ] as const;
  const quoted = (lines: readonly string[]) =>
    lines.length > 0
      ? mt(`「${clipped(lines.join('\n'))}」`, `"${clipped(lines.join('\n'))}"`)
      : mt('（没有）', '(nothing)');
  return (
    changes
      .filter((sides) => sides.some((lines) => lines.length > 0))
      .map(([old, found]) => `${quoted(old)} → ${quoted(found)}`)
      .join(mt('；', '; ')) || undefined
  );
}
