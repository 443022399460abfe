import { answerKinds } from '../events/answer.ts';
import { extensionKinds } from '../events/extensions.ts';
import { hubKinds } from '../events/hub.ts';
import type { ChatEvent, EventKind, Outcome } from '../events/kinds.ts';
import { progressKinds } from '../events/progress.ts';
import { hasBackgroundSubs } from '../state/messages.ts';
import { hubEventOnMessages } from '../state/positions.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { liveTurn, type Turn } from '../state/turns.ts';
import type { ChatSession } from '../state/types.ts';
import { delegationKinds } from './delegation.ts';
import { saveBeforeClosing, saveChatSoon } from './save.ts';
import { joinTurn } from './turn-end.ts';

/** A timer, not an animation frame: hidden windows run turns too. */
const BATCH_TIME = 30;

type Piece = Extract<ChatEvent, { type: 'delta' | 'thinking_delta' }>;

/** By session key, while pieces stream: the text that waits for the next store change. */
const batches = new Map<string, { piece?: Piece; timer: ReturnType<typeof setTimeout> }>();

export const isPiece = (event: ChatEvent): event is Piece => event.type === 'delta' || event.type === 'thinking_delta';

const kindOf = ({ type }: ChatEvent) =>
  (answerKinds[type] ?? progressKinds[type] ?? delegationKinds[type] ?? extensionKinds[type] ?? hubKinds[type]) as
    | EventKind
    | undefined;

export const belongsToTurn = (event: ChatEvent): boolean => 'inTurn' in (kindOf(event) ?? {});

/** By session key, the highest number among the hub's events that this page has taken. */
export const lastSeqs = new Map<string, number>();

/** What an event changes. `turn` is needed for those that belong to one. */
export function outcomeOf(session: ChatSession, event: ChatEvent, turn?: Turn): Outcome {
  const kind = kindOf(event);
  if (!kind) return {};
  const outcome = 'inTurn' in kind ? kind.inTurn(session, event, turn!) : kind.anyTime(session, event);
  if ('inTurn' in kind && session.reconnecting) outcome.reconnecting ??= undefined;
  if (session.engine !== 'harness') return outcome;
  const { messages, marker } = hubEventOnMessages(outcome.messages ?? session.messages, session.turnMarker, event);
  const isOpen = session.running || (session.turnOpen !== undefined && hasBackgroundSubs(messages));
  return { ...outcome, messages, turnMarker: marker, ...(event.seq && { turnOpen: isOpen ? event.seq : undefined }) };
}

function reduce(key: string, event: ChatEvent): void {
  const kind = kindOf(event);
  if (!kind || !sessionOf(key).loaded) return;
  const turn = 'inTurn' in kind ? (liveTurn(key) ?? joinTurn(key)) : undefined;
  const { effect, ...patch } = outcomeOf(sessionOf(key), event, turn);
  if (Object.keys(patch).length > 0) patchSession(key, patch);
  if (turn) {
    saveBeforeClosing(key);
    saveChatSoon(key);
  }
  void effect?.(key);
}

/** Stores the pieces that wait, so that whatever comes next finds the text complete. */
export function flushPieces(key: string): void {
  const batch = batches.get(key);
  if (!batch) return;
  clearTimeout(batch.timer);
  batches.delete(key);
  if (batch.piece) reduce(key, batch.piece);
}

/** The first piece of a stream shows at once; those that follow within a moment make one change of the store. */
function takePiece(key: string, piece: Piece): void {
  const batch = batches.get(key);
  if (batch && (!batch.piece || (batch.piece.type === piece.type && batch.piece.itemId === piece.itemId))) {
    batch.piece = { ...piece, text: (batch.piece?.text ?? '') + piece.text };
    return;
  }
  flushPieces(key);
  const timer = setTimeout(() => {
    const collected = batches.get(key)?.piece;
    batches.delete(key);
    if (collected) takePiece(key, collected);
  }, BATCH_TIME);
  batches.set(key, { timer });
  reduce(key, piece);
}

/** The one reducer for the events of every engine. Events of a conversation that is not loaded are ignored. */
export function applyAgentEvent(key: string, event: ChatEvent): void {
  if (event.seq !== undefined) {
    if (event.seq <= (lastSeqs.get(key) ?? 0)) return;
    lastSeqs.set(key, event.seq);
  }
  if (isPiece(event)) takePiece(key, event);
  else {
    flushPieces(key);
    reduce(key, event);
  }
}
