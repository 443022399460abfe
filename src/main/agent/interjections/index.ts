import type { ImageBlock } from '@lumivane/ai/messages';
import { ChatMap } from '@lumivane/core/chat-memory';
import { permGuard } from '../../guard/index.ts';
import { safeImage } from '../../images/index.ts';
import { checkpoints } from '../checkpoints/index.ts';
import { withSkill } from '../skills/index.ts';
import type { Interjection } from '../turns/index.ts';

type Words = Pick<Interjection, 'text' | 'typed'>;

/**
 * By conversation and id, the messages that were put into the running turn, with the words of those that the user has
 * typed. They may still be withdrawn.
 */
const waiting = new ChatMap<Map<string, Words | undefined>>();

export function expectWords(sid: string, id: string, words?: Words): void {
  waiting.set(sid, (waiting.get(sid) ?? new Map<string, Words | undefined>()).set(id, words));
}

/** No engine has taken the message. */
export const notTaken = (sid: string, id: string): void => void waiting.get(sid)?.delete(id);

/** Whether an engine has the message, or had it in this turn. */
export const isTaken = (sid: string, id: string): boolean => waiting.get(sid)?.has(id) ?? false;

/** Those whose pictures are still being checked. */
const preparing = new Set<Interjection>();

/** An interjection as the model gets it. Undefined when it was withdrawn before any engine had it. */
export async function prepareInterjection(
  sid: string,
  interjection: Interjection,
): Promise<{ text: string; images: ImageBlock[] } | undefined> {
  preparing.add(interjection);
  try {
    const checked = await Promise.all(interjection.images.map(safeImage));
    const text = await withSkill(sid, interjection.text);
    if (preparing.has(interjection)) return { text, images: checked.filter((block) => block.type === 'image') };
  } finally {
    preparing.delete(interjection);
  }
}

/** False when an engine has it already. */
export function withdrawEarly(id: string): boolean {
  const early = [...preparing].filter((interjection) => interjection.id === id);
  for (const interjection of early) preparing.delete(interjection);
  return early.length > 0;
}

export const forgetWords = (sid: string): void => void waiting.delete(sid);

/** The message has entered the turn: from now on calls are reviewed by it, like by any other wish of the user. */
export function heard(sid: string, id: string): void {
  const words = waiting.get(sid)?.get(id);
  if (words) permGuard.user(sid, words.text, words.typed);
}

/** The same for an engine with checkpoints here, where the message is also a point to rewind to. */
export function interjected(sid: string, id: string): void {
  checkpoints.begin(sid, id);
  heard(sid, id);
}
