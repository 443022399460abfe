import { isRecord, type JsonRecord, parseJson } from '../formats/index.ts';

export const isChat = (path: string): boolean => /\/\.ai\/chats\/[^/]+\.json$/.test(path);

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Each computer writes the instructions at the head of a history in its own words. */
const spoken = (list: unknown[]) => list.map((entry) => (isRecord(entry) && entry.role === 'system' ? 0 : entry));

/** What was added to a list; null when anything else in it has changed. */
function added(before: unknown[], now: unknown): unknown[] | null {
  if (!Array.isArray(now)) return null;
  return isSame(spoken(now.slice(0, before.length)), spoken(before)) ? now.slice(before.length) : null;
}

/** A model accepts a further question only after a whole answer, not between a tool's call and its result. */
function isAnswered({ messages, transcript }: JsonRecord): boolean {
  const [shown, sent] = [messages, transcript].map((list) => (Array.isArray(list) ? list.at(-1) : undefined));
  if (!isRecord(shown) || !isRecord(sent) || shown.unfinished) return false;
  const parts = Array.isArray(sent.content) ? sent.content : [];
  return sent.role === 'assistant' && !parts.some((part) => isRecord(part) && part.type === 'toolCall');
}

/** An outside program keeps a history of its own, which would hold one side only; a waiting message has no place. */
const isPlain = ({ harness, queued }: JsonRecord) =>
  !harness && !(Array.isArray(queued) && queued.some((item) => !isRecord(item) || !item.auto));

/** Reports from the background that wait on either device, and have been taken on neither. */
function waitingOn(base: JsonRecord, sides: JsonRecord[]): JsonRecord[] {
  const [before, ...lists] = [base, ...sides].map(({ queued }) => {
    const items = Array.isArray(queued) ? queued.filter(isRecord) : [];
    return new Map(items.map((item) => [item.id, item]));
  });
  const all = new Map(lists.flatMap((list) => [...list]));
  return [...all.values()].filter(({ id }) => !before!.has(id) || lists.every((list) => list.has(id)));
}

/**
 * A conversation that went on on two devices: first what was said on the one that rested earlier, then the rest. Null
 * where either did more than go on.
 */
export function mergeChat(texts: readonly string[]): string | null {
  const [base, ...sides] = texts.map((text) => parseJson(text));
  if (!isRecord(base) || !sides.every(isRecord)) return null;
  if (!sides.every((side) => isPlain(side) && isAnswered(side))) return null;
  const [first, second] = sides.sort((one, other) => (String(one.updated) < String(other.updated) ? -1 : 1));
  const merged: JsonRecord = {};
  for (const name of Object.keys({ ...first, ...second }))
    merged[name] = isSame(second![name], base[name]) ? first![name] : second![name];
  for (const name of ['messages', 'transcript']) {
    const before = Array.isArray(base[name]) ? base[name] : [];
    const [one, other] = [added(before, first![name]), added(before, second![name])];
    if (!one || !other) return null;
    merged[name] = [...before, ...one, ...other];
  }
  const queued = waitingOn(base, sides);
  merged.queued = queued.length > 0 ? queued : undefined;
  // By this time a window knows whether the file holds anything new to it.
  const latest = Date.parse(String(second!.updated));
  if (latest) merged.updated = new Date(latest + 1).toISOString();
  return `${JSON.stringify(merged)}\n`;
}
