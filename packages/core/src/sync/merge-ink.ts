import { isRecord, type JsonRecord, parseJson } from '../formats/index.ts';
import { inkText, mergeInkDoc } from '../ink/index.ts';
import { mergeTexts } from '../text/index.ts';
import { isCanvas } from './paths.ts';

/** A text box, or a board's item whose `data` holds the text. */
interface Typed {
  element: JsonRecord;
  holder: JsonRecord;
  text: string;
}

function typedIn(value: unknown, found = new Map<unknown, Typed>()): Map<unknown, Typed> {
  if (!isRecord(value)) return found;
  const holder = isRecord(value.data) ? value.data : value;
  if (value.id && typeof holder.text === 'string') found.set(value.id, { element: value, holder, text: holder.text });
  for (const list of [value.pages, value.bands, value.texts, value.items])
    if (Array.isArray(list)) for (const element of list) typedIn(element, found);
  return found;
}

function elementIds(value: unknown, found = new Set<unknown>()): Set<unknown> {
  if (!isRecord(value)) return found;
  if (value.id) found.add(value.id);
  if (isRecord(value.deleted)) for (const id of Object.keys(value.deleted)) found.add(id);
  for (const list of [value.ink, value.texts, value.items])
    if (Array.isArray(list)) for (const element of list) elementIds(element, found);
  return found;
}

/** Two canvases that only share a name. One drawn over the other, neither could be read any more. */
function areSeparateCanvases(path: string, mine: unknown, theirs: unknown): boolean {
  const [own, others] = [elementIds(mine), elementIds(theirs)];
  return isCanvas(path) && own.size > 0 && others.size > 0 && own.isDisjointFrom(others);
}

/** Strokes merge without a base. Typed text needs one, and so does what two devices draw on an empty canvas. */
export function needsInkBase(path: string, ink: Uint8Array): boolean {
  const text = new TextDecoder().decode(ink);
  return text.includes('"text"') || (isCanvas(path) && !text.includes('"id"'));
}

/**
 * Of an element that both sides have, the ink merge takes the later version whole. Here the words typed into the other
 * are put back; `dropped` names the sides with words that have no place left, as in a note that the other deleted.
 */
export function mergeInk(path: string, texts: [base: string, mine: string, theirs: string], preferTheirs: boolean) {
  const [base, mine, theirs] = texts.map((text) => parseJson(text));
  if (!base && areSeparateCanvases(path, mine, theirs)) return null;
  const merged = mergeInkDoc(path, mine, theirs, preferTheirs);
  if (!merged) return null;
  const [was, own, other, kept] = [typedIn(base), typedIn(mine), typedIn(theirs), typedIn(merged)];
  const joined = new Set<unknown>();
  for (const [id, { element, holder, text }] of kept) {
    const [former, one, another] = [was.get(id), own.get(id), other.get(id)];
    if (!former || !one || !another) continue;
    joined.add(id);
    holder.text = mergeTexts(former.text, one.text, another.text);
    // Open windows take the later version.
    if (holder.text !== text) element.updatedAt = (Number(element.updatedAt) || 0) + 1;
  }
  const hasLost = (side: typeof own) =>
    [...side].some(
      ([id, { text }]) => !joined.has(id) && text !== was.get(id)?.text && !(kept.get(id)?.text ?? '').includes(text),
    );
  return { text: inkText(merged), dropped: { mine: hasLost(own), theirs: hasLost(other) } };
}
