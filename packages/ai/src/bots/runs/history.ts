import {
  type AssistantMessage,
  type Message,
  type ToolCall,
  type ToolResultMessage,
  textOf,
  toolCallsOf,
  type UserMessage,
  userMessage,
} from '../../messages/index.ts';
import { withoutImages } from '../../turn/index.ts';
import type { EffectRecord, RunCheckpoint, RunFile } from '../ports/index.ts';
import { cutText } from '../texts/index.ts';
import { callTexts, goOn, lateResult } from './texts.ts';

/** What the ledger knows of a call. `unknown` when it can't be read. */
export type CallFate = 'none' | 'open' | 'ok' | 'failed' | 'drafting' | 'drafted' | 'unknown';

export interface Ledger {
  fate(callId: string): CallFate;
  /** Calls that may or may not have taken effect, in the order of their start. */
  open: Extract<EffectRecord, { k: 'intent' }>[];
  /** Of all calls that it tells of. */
  callIds: string[];
  isReadable: boolean;
}

export function readLedger(records: readonly EffectRecord[] | null): Ledger {
  const outcomes = new Map<string, boolean>();
  const intents = new Map<string, Extract<EffectRecord, { k: 'intent' }>>();
  for (const record of records ?? []) {
    if (record.k === 'intent') intents.set(record.callId, record);
    else outcomes.set(record.callId, record.ok);
  }
  return {
    isReadable: records !== null,
    callIds: [...intents.keys()],
    open: [...intents.values()].filter(({ callId, draft }) => !draft && !outcomes.has(callId)),
    fate(callId) {
      if (!records) return 'unknown';
      const ok = outcomes.get(callId);
      if (intents.get(callId)?.draft) return ok ? 'drafted' : 'drafting';
      if (ok !== undefined) return ok ? 'ok' : 'failed';
      return intents.has(callId) ? 'open' : 'none';
    },
  };
}

const TEXT_OF_FATE: Record<CallFate, () => string> = {
  none: callTexts.neverRan,
  open: callTexts.uncertain,
  ok: () => callTexts.ended(true),
  failed: () => callTexts.ended(false),
  drafting: callTexts.maybeDrafted,
  drafted: callTexts.drafted,
  unknown: callTexts.unrecorded,
};

export const fateText = (fate: CallFate): string => TEXT_OF_FATE[fate]();

export const toolResult = (
  call: Pick<ToolCall, 'id' | 'name'>,
  content: string | ToolResultMessage['content'],
  isError = true,
): ToolResultMessage => ({
  role: 'toolResult',
  toolCallId: call.id,
  toolName: call.name,
  content: typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  isError,
  timestamp: Date.now(),
});

/** A run at work stores all its results before each of its acts, and they never change. */
const storedResults = new WeakMap<Message, Message>();

function storedResult(message: Message): Message {
  let stored = storedResults.get(message);
  if (!stored) {
    stored = withoutImages([message])[0]!;
    storedResults.set(message, stored);
  }
  return stored;
}

/** What is stored of a conversation. The owner's own pictures stay, since the next run may be asked about them. */
export const storedMessages = (messages: readonly Message[]): Message[] =>
  messages
    .filter(({ role }) => role !== 'system')
    .map((message) => (message.role === 'toolResult' ? storedResult(message) : message));

/** Whether it tells of cards as they were: as the bot has read or written them, or as a summary may have kept them. */
export const holdsCards = (messages: readonly Message[]): boolean =>
  messages.some(
    (message) =>
      message.lumivane?.summary !== undefined ||
      (message.role === 'toolResult' && /^app_(read|add|update)_card/.test(message.toolName)),
  );

const lastBatch = (
  messages: readonly Message[],
): { at: number; message: AssistantMessage; calls: ToolCall[] } | null => {
  const at = messages.findLastIndex(({ role }) => role === 'assistant');
  const message = messages[at] as AssistantMessage | undefined;
  if (!message || message.stopReason === 'aborted' || message.stopReason === 'error') return null;
  return { at, message, calls: toolCallsOf(message) };
};

/** The states of the last reply's calls. The loop stores a result for the waiting call too, which is none. */
export function batchOf(
  messages: readonly Message[],
  pending: string | undefined,
  skipped: ReadonlySet<string>,
): RunCheckpoint['batch'] {
  const batch = lastBatch(messages);
  const later = messages.slice(batch?.at ?? 0);
  const answered = new Set(later.flatMap((message) => (message.role === 'toolResult' ? [message.toolCallId] : [])));
  return (batch?.calls ?? []).map(({ id }) => {
    if (id === pending) return { callId: id, state: 'pending' };
    return { callId: id, state: answered.has(id) && !skipped.has(id) ? 'done' : 'skipped' };
  });
}

export const withoutResult = (messages: readonly Message[], callId: string | undefined): Message[] =>
  messages.filter((message) => message.role !== 'toolResult' || message.toolCallId !== callId);

/** The call that waits, with the reply it stands in. */
export function pendingCall(
  messages: readonly Message[],
  callId: string | undefined,
): { message: AssistantMessage; call: ToolCall } | undefined {
  const batch = lastBatch(messages);
  const call = batch?.calls.find(({ id }) => id === callId);
  return batch && call ? { message: batch.message, call } : undefined;
}

/** Whether a call of the last reply has no result, other than the one that waits. */
export function lacksResults(messages: readonly Message[], waiting?: string): boolean {
  const batch = lastBatch(messages);
  const results = new Set(
    messages.slice(batch?.at ?? 0).flatMap((message) => (message.role === 'toolResult' ? [message.toolCallId] : [])),
  );
  return Boolean(batch?.calls.some(({ id }) => id !== waiting && !results.has(id)));
}

/** Gives every call of the last reply a result: the one given for the waiting call, else its own, else what the ledger knows. */
export function repairBatch(messages: readonly Message[], ledger: Ledger, pending?: ToolResultMessage): Message[] {
  const batch = lastBatch(messages);
  if (!batch || batch.calls.length === 0) return [...messages];
  const later = messages.slice(batch.at + 1);
  const results = new Map(
    later.flatMap((message) => (message.role === 'toolResult' ? [[message.toolCallId, message] as const] : [])),
  );
  const isOwn = (id: string) => batch.calls.some((call) => call.id === id);
  const subActed = ledger.open.some(({ callId }) => !isOwn(callId));

  function resultOf(call: ToolCall): ToolResultMessage {
    if (pending?.toolCallId === call.id) return pending;
    const known = results.get(call.id);
    // A call that nobody waited for any more may have ended well after all.
    if (known && !(known.isError && ledger.fate(call.id) === 'ok')) return known;
    const fate = ledger.fate(call.id);
    return toolResult(
      call,
      call.name === 'task' && fate === 'none' && subActed ? callTexts.subMayHaveActed() : fateText(fate),
    );
  }
  return [
    ...messages.slice(0, batch.at + 1),
    ...batch.calls.map(resultOf),
    ...later.filter(({ role }) => role !== 'toolResult'),
  ];
}

const isSame = (a: Message, b: Message): boolean =>
  a.role === b.role &&
  a.timestamp === b.timestamp &&
  textOf(a) === textOf(b) &&
  toolCallsOf(a)[0]?.id === toolCallsOf(b)[0]?.id;

const lastSaid = (messages: readonly Message[]): Message | undefined =>
  messages.findLast(({ role }) => role !== 'toolResult');

/** Whether others have worked in the chat since the run last did. */
export function hasMovedOn(transcript: readonly Message[], run: readonly Message[]): boolean {
  const last = lastSaid(run);
  const newest = lastSaid(transcript);
  if (!last || !newest || isSame(last, newest)) return false;
  return transcript.some((message) => isSame(message, last)) || !run.some((message) => isSame(message, newest));
}

/** Tells of a call's result after the conversation has gone on without it: the history around the call stays as it is. */
export const asNews = (call: ToolCall, result: ToolResultMessage): UserMessage =>
  userMessage(lateResult(call.name, cutText(JSON.stringify(call.arguments), 500), textOf(result)), [], {
    nudge: 'resumed',
  });

/** The conversation of a run that waits, as others may work with it: each call has the result that it has for now. */
export function meanwhile({ run, checkpoint }: RunFile, ledger: Ledger): Message[] {
  const messages = checkpoint?.messages ?? [];
  const waiting = pendingCall(messages, checkpoint?.pendingCallId);
  const text = run.pause?.kind === 'uncertain' ? callTexts.uncertain() : callTexts.waiting();
  return repairBatch(messages, ledger, waiting && toolResult(waiting.call, text));
}

/** What has come since the bot was last told something, reminders aside. */
export const sinceTold = (messages: readonly Message[]): Message[] =>
  messages.slice(messages.findLastIndex((message) => message.role === 'user' && !message.lumivane?.nudge) + 1);

/** Whether the model has neither said nor done anything since then. */
export function isMute(messages: readonly Message[]): boolean {
  const replies = sinceTold(messages).filter((message) => message.role === 'assistant');
  const isEmpty = (reply: AssistantMessage) =>
    reply.stopReason !== 'error' && !textOf(reply).trim() && toolCallsOf(reply).length === 0;
  return replies.length > 0 && replies.every(isEmpty);
}

/** Whether the last reply has reached its length limit, also after the model was told to go on. */
export const isCut = (messages: readonly Message[]): boolean => {
  const last = messages.at(-1);
  return last?.role === 'assistant' && last.stopReason === 'length' && toolCallsOf(last).length === 0;
};

/** Ends a conversation with something that a model can answer. Nothing when its last reply was complete. */
export function answerable(messages: Message[]): Message[] | null {
  const last = messages.at(-1);
  if (last?.role !== 'assistant') return last ? messages : null;
  if (last.stopReason !== 'aborted' && last.stopReason !== 'error') return null;
  return [...messages, userMessage(goOn(), [], { nudge: 'resumed' })];
}
