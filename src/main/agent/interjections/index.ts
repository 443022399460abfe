import { checkpoints } from '../checkpoints/index.ts';
import { permGuard } from '../config/index.ts';

/** By conversation and id, what the user has said to a running turn. It may still be withdrawn. */
const waiting = new Map<string, Map<string, string>>();

export function expectWords(sid: string, id: string, words: string): void {
  waiting.set(sid, (waiting.get(sid) ?? new Map<string, string>()).set(id, words));
}

export const forgetWords = (sid: string): void => void waiting.delete(sid);

/** A message that has entered the turn is a point to rewind to, and a wish by which calls are reviewed, like any other. */
export function interjected(sid: string, id: string): void {
  checkpoints.begin(sid, id);
  const words = waiting.get(sid)?.get(id);
  if (words !== undefined) permGuard.user(sid, words);
}
