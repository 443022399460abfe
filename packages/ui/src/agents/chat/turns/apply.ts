import {
  belongsToTurn,
  type ChatEvent,
  isPiece,
  type Piece,
  planOf,
  SAVE_PROGRESS,
  type Step,
} from '@lumivane/ai/chat';
import { inOwnLanguage } from '@lumivane/core/i18n';
import { isHubChat, liveTurn, patchSession, sessionOf, toast } from '../state/index.ts';
import { joinTurn } from './join.ts';
import { saveBeforeClosing, saveChat, saveChatSoon } from './save.ts';

/** A timer, not an animation frame: hidden windows run turns too. */
const BATCH_TIME = 30;

/** By session key, while pieces stream: the text that waits for the next store change. */
const batches = new Map<string, { piece?: Piece; timer: ReturnType<typeof setTimeout> }>();

/** By session key, the highest number among the hub's events that this page has taken. */
export const lastSeqs = new Map<string, number>();

type Act = Exclude<Step, { do: 'save' | 'notify' }>;
type Acts = { [Name in Act['do']]: (key: string, step: Extract<Act, { do: Name }>) => unknown };

const acts: Partial<Acts> = {};

/** For those who do what an event asks for beside the change that it makes. */
export function onStep<Name extends Act['do']>(name: Name, act: Acts[Name]): void {
  acts[name] = act as Partial<Acts>[Name];
}

function carryOut(key: string, step: Step): unknown {
  if (step.do === 'notify') return toast(inOwnLanguage(step.text));
  if (step.do !== 'save') return acts[step.do]?.(key, step as never);
  if (step.when === 'now') return saveChat(key);
  if (step.when === 'progress') saveBeforeClosing(key);
  return saveChatSoon(key);
}

function take(key: string, event: ChatEvent): void {
  if (!sessionOf(key).loaded) return;
  const isOfTurn = belongsToTurn(event);
  // The main process itself puts what its own engines answer into the conversation.
  if (isOfTurn && !isHubChat(sessionOf(key))) return;
  const turn = isOfTurn ? (liveTurn(key) ?? joinTurn(key)) : undefined;
  const { turn: ofTurn, next, ...fields } = planOf(sessionOf(key), event, turn);
  if (turn) Object.assign(turn, ofTurn);
  if (Object.keys(fields).length > 0) patchSession(key, fields);
  if (turn) carryOut(key, SAVE_PROGRESS);
  if (next) void carryOut(key, next);
}

/** Stores the pieces that wait, so that whatever comes next finds the text complete. */
export function flushPieces(key: string): void {
  const batch = batches.get(key);
  if (!batch) return;
  clearTimeout(batch.timer);
  batches.delete(key);
  if (batch.piece) take(key, batch.piece);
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
  take(key, piece);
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
    take(key, event);
  }
}
