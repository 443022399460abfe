import { beginTurn, openAnswer, patchSession, sessionOf, type Turn } from '../state/index.ts';
import { tellTurn } from './follow.ts';

/** Takes over a turn that this page did not send: the page was reloaded, or the sending window was closed. */
export function joinTurn(key: string): Turn {
  const { messages, running, engine } = sessionOf(key);
  const turn = beginTurn(key);
  // A shell that goes on by itself may have nothing to show.
  const answer = { ...openAnswer(), ...(engine === 'harness' && { follow: true }) };
  if (!running) patchSession(key, { running: true, messages: [...messages, answer] });
  tellTurn(key);
  return turn;
}
