import { mt } from '@lumivane/core/i18n';

/** An argument as trimmed text. A model may write a name that is a number without its quotes. */
export const textArg = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

/** A list argument; a single value counts as a list of one. */
export const listArg = (value: unknown): unknown[] => (value === undefined || value === null ? [] : [value].flat());

/** A whole number from 1, or nothing. */
export function countArg(value: unknown): number | undefined {
  const number = Math.floor(Number(textArg(value)));
  return number >= 1 && Number.isFinite(number) ? number : undefined;
}

export function requiredArg(value: unknown, name: string): string {
  const text = textArg(value);
  if (!text) throw new Error(mt(`需要 ${name}，不能为空`, `${name} is required and must not be empty`));
  return text;
}

export function requiredList(value: unknown, name: string): unknown[] {
  const list = listArg(value);
  if (list.length === 0) throw new Error(mt(`需要 ${name}，不能为空`, `${name} is required and must not be empty`));
  return list;
}

/** On one line, and at most so many characters before the mark. */
export function cut(text: string, most: number): string {
  const characters = [
    ...text
      .slice(0, 8 * most)
      .replace(/\s+/g, ' ')
      .trim(),
  ];
  const isWhole = characters.length <= most && text.length <= 8 * most;
  return characters.slice(0, most).join('') + (isWhole ? '' : '…');
}

export const listed = (items: readonly string[]): string => items.join(mt('、', ', ')) || mt('（无）', '(none)');

export const quoted = (text: string): string => mt(`「${text}」`, `"${text}"`);

/** The parts that are there, a line each. */
export const lines = (...parts: (string | false | undefined | null)[]): string => parts.filter(Boolean).join('\n');

/** The first items, and a line about the others. */
export function firstOf(items: readonly string[], most: number, total = items.length): string[] {
  const rest = total - Math.min(most, items.length);
  return [
    ...items.slice(0, most),
    ...(rest > 0 ? [mt(`……还有 ${rest} 条没有列出`, `… and ${rest} more, not listed`)] : []),
  ];
}
