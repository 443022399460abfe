import type { Wire } from '@lumivane/core/channels';
import { type Field, MIRRORED_FIELDS, pickFields } from '../state/fields.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { turns } from '../state/turns.ts';
import type { ChatMessage, QueueItem } from '../state/types.ts';
import { awaitsState, mirrorOf, publishChat, requestState, withoutPublishing } from './mirror.ts';
import { saveChatSoon } from './save.ts';

/** Only the window that runs a turn knows these. */
const TURN_FIELDS: readonly Field[] = ['messages', 'running', 'reconnecting', 'turnOpen', 'turnMarker'];

const touchedBy = (wire: Wire): Field[] => MIRRORED_FIELDS.filter((name) => wire.touched?.includes(name));

/** Takes what another window changed in a conversation whose turn runs here, but never its copy of the messages. */
function applyToOwnTurn(key: string, wire: Wire): void {
  const names = touchedBy(wire).filter((name) => !TURN_FIELDS.includes(name));
  if (names.length === 0) return;
  const fields = pickFields(wire, names);
  const { messages } = sessionOf(key);
  const isTaken = ({ id }: QueueItem) => messages.some(({ cp }) => cp === id);
  if (fields.queued) fields.queued = fields.queued.filter((item) => !isTaken(item));
  withoutPublishing(() => patchSession(key, fields));
  saveChatSoon(key);
}

export function applyMirror(key: string, wire: Wire): void {
  const session = sessionOf(key);
  if (!session.loaded) return;
  const mirror = mirrorOf(key);
  const turn = turns.get(key);
  if (turn) {
    mirror.applied = undefined;
    applyToOwnTurn(key, wire);
    // The other window has begun the next turn while this one still saves the last.
    if (turn.ending && wire.touched?.includes('messages')) void turn.ended.promise.then(() => requestState(key));
    return;
  }

  const follows = mirror.applied?.sender === wire.sender && mirror.applied.ver === wire.base;
  const hasMessages = !wire.touched || wire.touched.includes('messages');
  const fits = wire.mode === 'full' || (follows && wire.from <= session.messages.length);
  if (hasMessages && !fits) {
    requestState(key);
    return;
  }

  // The sender's other fields may be older than this window's, and what was changed here a moment ago is newer.
  const names = (wire.touched ? touchedBy(wire) : MIRRORED_FIELDS).filter(
    (name) => name !== 'messages' && !mirror.touched.has(name),
  );
  const fields = pickFields(wire, names);
  if (hasMessages) {
    fields.messages = [...session.messages.slice(0, wire.from), ...(wire.msgs as ChatMessage[])];
    mirror.touched.delete('messages');
    mirror.published = undefined;
    mirror.requestedAt = undefined;
  }
  if (fits) mirror.applied = { sender: wire.sender, ver: wire.ver };
  if (wire.touched?.includes('updated')) mirror.savedElsewhereAt = Date.now();
  withoutPublishing(() => patchSession(key, fields));
}

/** Answers for a conversation whose turn runs here, or that is at rest and known to be current. */
export function answerStateRequest(key: string): void {
  const { loaded, running } = sessionOf(key);
  if (!loaded) return;
  if (turns.has(key) || (!running && !awaitsState(key))) publishChat(key, true);
}
