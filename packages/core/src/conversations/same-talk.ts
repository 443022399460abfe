import { isRecord } from '../formats/index.ts';
import type { Placed } from './exchanges.ts';

const callsOf = (message: object): unknown[] =>
  'tools' in message && Array.isArray(message.tools) ? message.tools : [];

const textOf = (message: object): string => ('text' in message ? String(message.text) : '');

const stateOf = (call: unknown): unknown => (isRecord(call) && isRecord(call.widget) ? call.widget.state : undefined);

/** What the user has set in a widget counts as well. */
const holdsCall = (own: unknown, call: unknown): boolean =>
  own !== undefined && (stateOf(call) === undefined || JSON.stringify(stateOf(own)) === JSON.stringify(stateOf(call)));

/** Whether all that others have said stands among the own messages too. */
export const holdsAll = (own: readonly Placed[], others: readonly Placed[]): boolean =>
  others.every((theirs, index) => {
    const message = own[index];
    if (message?.role !== theirs.role || message?.cp !== theirs.cp) return false;
    const calls = callsOf(message);
    const hasCalls = callsOf(theirs).every((call, at) => holdsCall(calls[at], call));
    return hasCalls && textOf(message).startsWith(textOf(theirs));
  });

/** The same for others that say no less either, as they would after a rewind. */
export const isSameTalk = (own: readonly Placed[], others: readonly Placed[]): boolean =>
  own.length === others.length && holdsAll(own, others);
