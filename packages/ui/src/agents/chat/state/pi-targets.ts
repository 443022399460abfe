import type { PiTarget } from '@lumivane/core/channels';
import type { ChatMessage } from './types.ts';

/** Names for Pi the user's message at `index`, and in case it never got that one, those after it. */
export function piTargets(messages: readonly ChatMessage[], index: number): PiTarget[] {
  const texts = messages
    .slice(index)
    .filter(({ role, unsent, text }) => role === 'user' && !unsent && !/^\/compact(?:\s|$)/.test(text))
    .map(({ sent, text }) => sent ?? text);
  return texts.map((text, at) => ({ text, after: texts.slice(at + 1).filter((later) => later.includes(text)).length }));
}
