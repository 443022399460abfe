import { checkpoints } from '../checkpoints/index.ts';
import { permGuard } from '../config/index.ts';

/** By conversation and id, what the user has said to a running turn. It may still be withdrawn. */
const waiting = new Map<string, Map<string, string>>();

export function expectWords(sid: string, id: string, words: string): void {
  waiting.set(sid, (waiting.get(sid) ?? new Map<string, string>()).set(id, words));
}

export const forgetWords = (sid: string): void => void waiting.delete(sid);

/** The message has entered the turn: from now on calls are reviewed by it, like by any other wish of the user. */
export function heard(sid: string, id: string): void {
  const words = waiting.get(sid)?.get(id);
  if (words !== undefined) permGuard.user(sid, words);
}

/** The same for an engine with checkpoints here, where the message is also a point to rewind to. */
export function interjected(sid: string, id: string): void {
  checkpoints.begin(sid, id);
  heard(sid, id);
}
