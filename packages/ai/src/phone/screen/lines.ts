// The texts of several screens, read one after another while scrolling, and joined into one.
import { sharedEnds } from '@lumivane/core/text';
import type { PhoneDirection, PhoneEl } from '../native.ts';
import { centreOf, hasFlag, holdsElement, holdsPoint, labelOf, onOneLine } from './elements.ts';

export interface Band {
  top: number;
  bot: number;
}

/** For comparing: without signs and blanks, and with the letters that text recognition takes for digits as digits. */
export function foldForCompare(text: string): string {
  const bare = text
    .normalize('NFKC')
    .replace(/[\s\p{P}\p{S}]+/gu, '')
    .toLowerCase();
  return bare.replaceAll('o', '0').replace(/[il]/g, '1') || text.trim();
}

/** Whether the Levenshtein distance is at most `limit`, computed only in a band around the diagonal. */
export function withinEdits(a: string, b: string, limit: number): boolean {
  if (Math.abs(a.length - b.length) > limit) return false;
  let row = Array.from({ length: b.length + 1 }, (_, column) => column);
  for (let i = 1; i <= a.length; i++) {
    const next = Array<number>(b.length + 1).fill(limit + 1);
    if (i <= limit) next[0] = i;
    for (let j = Math.max(1, i - limit); j <= Math.min(b.length, i + limit); j++)
      next[j] = Math.min(row[j - 1]! + Number(a[i - 1] !== b[j - 1]), row[j]! + 1, next[j - 1]! + 1);
    if (Math.min(...next) > limit) return false;
    row = next;
  }
  return row[b.length]! <= limit;
}

/** Whether some part of `b` is within so many edits of `a`. */
export function fuzzyContains(a: string, b: string, limit: number): boolean {
  if (b.includes(a)) return true;
  if (limit === 0 || a.length > b.length + limit) return false;
  let row = Array<number>(b.length + 1).fill(0);
  for (let i = 1; i <= a.length; i++) {
    const next = [i];
    for (let j = 1; j <= b.length; j++)
      next.push(Math.min(row[j - 1]! + Number(a[i - 1] !== b[j - 1]), row[j]! + 1, next[j - 1]! + 1));
    row = next;
  }
  return Math.min(...row) <= limit;
}

const digitsOf = (text: string) => text.replace(/\D/g, '');

/** One line that was perhaps recognised in two ways. */
export function sameLine(a: string, b: string): boolean {
  if (a === b) return true;
  const shorter = Math.min(a.length, b.length);
  if (shorter < 10 || digitsOf(a) !== digitsOf(b)) return false;
  return withinEdits(a, b, Math.min(3, Math.floor(shorter / 10)));
}

const isText = (element: PhoneEl) => !hasFlag(element, 'p', 'e') && labelOf(element).trim() !== '';

/** The texts of a part of the screen as they are read. Those from text recognition also go into `recognised`. */
export function phoneTextLines(elements: readonly PhoneEl[], band: Band, recognised?: Set<string>): string[] {
  const inBand = elements.filter((element) => {
    const [, y] = centreOf(element);
    return isText(element) && y >= band.top && y <= band.bot;
  });
  const isRepeated = (element: PhoneEl) =>
    inBand.some(
      (other) =>
        other !== element &&
        holdsElement(other, element) &&
        labelOf(other).length > labelOf(element).length &&
        labelOf(other).includes(labelOf(element)),
    );
  const distinct = inBand.filter((element) => !isRepeated(element));
  const controls = distinct.filter((element) => !hasFlag(element, 'o'));
  const isControl = (element: PhoneEl) => {
    const text = foldForCompare(labelOf(element));
    const edits = text.length < 6 ? 0 : Math.min(3, Math.floor(text.length / 8));
    return controls.some(
      (control) =>
        holdsPoint(control, centreOf(element)) && fuzzyContains(text, foldForCompare(labelOf(control)), edits),
    );
  };
  const lines: string[] = [];
  for (const element of inReadingOrder(distinct.filter((one) => !hasFlag(one, 'o') || !isControl(one)))) {
    const line = onOneLine(labelOf(element));
    if (line === lines.at(-1)) continue;
    lines.push(line);
    if (hasFlag(element, 'o')) recognised?.add(line);
  }
  return lines;
}

/** From top to bottom, and from the left within a row, whose elements begin less than 8 pixels below its first. */
function inReadingOrder(elements: readonly PhoneEl[]): PhoneEl[] {
  const rows: PhoneEl[][] = [];
  for (const element of elements.toSorted((one, other) => one.b[1] - other.b[1])) {
    const row = rows.at(-1);
    if (row && element.b[1] - row[0]!.b[1] < 8) row.push(element);
    else rows.push([element]);
  }
  return rows.flatMap((row) => row.sort((one, other) => one.b[0] - other.b[0]));
}

/** More than half of it, in one piece, has no text that controls could tell. */
export function mostlyEmptyBand(elements: readonly PhoneEl[], { top, bot }: Band): boolean {
  const spans = elements
    .filter((element) => isText(element) && !hasFlag(element, 'o') && element.b[3] > top && element.b[1] < bot)
    .map(({ b }) => [Math.max(top, b[1]), Math.min(bot, b[3])] as const)
    .sort(([one], [other]) => one - other);
  let reached = top;
  let widest = 0;
  for (const [start, end] of [...spans, [bot, bot] as const]) {
    widest = Math.max(widest, start - reached);
    reached = Math.max(reached, end);
  }
  return widest > (bot - top) / 2;
}

/** Scrolling has not moved the screen, though a line may have changed by itself. */
export function sameScreenLines(a: readonly string[], b: readonly string[]): boolean {
  if (a.length === b.length && a.every((line, at) => line === b[at])) return true;
  const shorter = Math.min(a.length, b.length);
  if (shorter < 5 || Math.abs(a.length - b.length) > 1) return false;
  const [one, other] = [a.map(foldForCompare), b.map(foldForCompare)];
  const [start, end] = sharedEnds(one, other);
  const same = a.length === b.length ? one.filter((line, at) => line === other[at]).length : start + end;
  return same >= shorter * 0.8;
}

/** Without the head and foot that stay while the rest scrolls. */
export function changedMiddle(old: readonly string[], now: readonly string[]): string[] {
  const [start, end] = sharedEnds(old, now);
  return now.slice(start, now.length - end);
}

export function overlapJoin(a: readonly string[], b: readonly string[]): string[] | null {
  const [one, other] = [a.map(foldForCompare), b.map(foldForCompare)];
  for (let length = Math.min(a.length, b.length); length > 0; length--)
    if (other.slice(0, length).every((line, at) => line === one[a.length - length + at]))
      return [...a, ...b.slice(length)];
  return null;
}

/** The overlap in which most lines agree, where some were recognised differently. */
function alignedJoin(a: readonly string[], b: readonly string[]): string[] | null {
  let best = { length: 0, score: 0 };
  for (let length = 2; length <= Math.min(a.length, b.length); length++) {
    const same = b.slice(0, length).filter((line, at) => sameLine(line, a[a.length - length + at]!)).length;
    const score = same - 2 * (length - same);
    if (score >= 2 && score > best.score) best = { length, score };
  }
  return best.length > 0 ? [...a, ...b.slice(best.length)] : null;
}

/** `joined`: the two parts were seen to overlap. */
export function joinScrolledLines(
  soFar: readonly string[],
  next: readonly string[],
  direction: PhoneDirection,
): { lines: string[]; joined: boolean } {
  if (next.length === 0) return { lines: [...soFar], joined: true };
  if (soFar.length === 0) return { lines: [...next], joined: true };
  const [earlier, later] = direction === 'down' ? [soFar, next] : [next, soFar];
  const joined = alignedJoin(earlier, later) ?? overlapJoin(earlier, later);
  return { lines: joined ?? [...earlier, ...later], joined: joined !== null };
}
