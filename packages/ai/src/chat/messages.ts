import { tx } from '@lumivane/core/i18n';
import { withFailedWidget } from './tool-calls.ts';
import type { AskEntry, ChatMessage, ChatSession, ToolCall } from './types.ts';

/** On an outside shell. */
export const isHubChat = ({ engine }: { engine?: string }): boolean => engine === 'harness';

/** Whether an outside shell may have gone on after the conversation was saved. */
export const isLeftOpen = (
  { engine, turnOpen }: { engine?: string; turnOpen?: unknown },
  last: ChatMessage | undefined,
): boolean => isHubChat({ engine }) && (turnOpen !== undefined || last?.unfinished === true);

/** For a question that its agent has never had. */
export const withUnsent = (messages: ChatMessage[], question: string | undefined): ChatMessage[] =>
  messages.map((each) => (each.cp === question ? { ...each, unsent: true } : each));

/** Whether what waits there goes on only when the user lets it. Without a turn nothing else would take it. */
export const isQueuePaused = (session: Pick<ChatSession, 'engine' | 'queued' | 'running' | 'queuePaused'>): boolean =>
  isHubChat(session) && session.queued.length > 0 && (!session.running || session.queuePaused === true);

/** The answer to a message that was just sent. */
export const openAnswer = (): ChatMessage => ({
  role: 'assistant',
  text: '',
  tools: [],
  started: Date.now(),
  unfinished: true,
});

export const isEmptyAnswer = (message: ChatMessage): boolean =>
  message.role === 'assistant' &&
  !message.text.trim() &&
  !message.tools.length &&
  !message.error &&
  !message.transfer &&
  !message.plans?.length &&
  !message.asks?.length;

export const lastQuestionId = (messages: readonly ChatMessage[]): string | undefined =>
  messages.findLast(({ role }) => role === 'user')?.cp;

/** Changes the answer of the current turn: the last message, or a new one when the last is no answer. */
export function withAssistantMessage(
  messages: readonly ChatMessage[],
  update: (message: ChatMessage) => Partial<ChatMessage>,
): ChatMessage[] {
  const last = messages.at(-1);
  if (last?.role === 'assistant' && !last.transfer) return messages.with(-1, { ...last, ...update(last) });
  const added: ChatMessage = { role: 'assistant', text: '', tools: [] };
  return [...messages, { ...added, ...update(added) }];
}

/** Changes the latest call of that id, in whichever message it stands. */
export function withToolCall(messages: ChatMessage[], id: string, update: (call: ToolCall) => ToolCall): ChatMessage[] {
  const index = messages.findLastIndex(({ tools }) => tools.some((call) => call.id === id));
  const message = messages[index];
  if (!message) return messages;
  const at = message.tools.findLastIndex((call) => call.id === id);
  return messages.with(index, { ...message, tools: message.tools.with(at, update(message.tools[at]!)) });
}

/** The answer as it stays when nothing more will come for it. Subagents in the background go on. */
export function closeAnswer({ unfinished: _, ...message }: ChatMessage): ChatMessage {
  const tools = message.tools.map((call) =>
    call.status === 'run' ? withFailedWidget({ ...call, status: 'err' }, tx('组件没有写完')) : call,
  );
  return { ...message, tools };
}

/** The closed answer with the time that it took. */
export const finishAnswer = (message: ChatMessage): ChatMessage => ({
  ...closeAnswer(message),
  ...(message.started && { ms: Date.now() - message.started }),
});

export const hasBackgroundSubs = (messages: readonly ChatMessage[]): boolean =>
  messages.some(({ tools }) => tools.some(({ sub }) => sub?.running && sub.bg));

/** Changes every question that fits. Messages without one stay the same objects. */
export const withAsks = (messages: ChatMessage[], fits: (ask: AskEntry) => boolean, change: Partial<AskEntry>) =>
  messages.map((message) =>
    message.asks?.some(fits)
      ? { ...message, asks: message.asks.map((ask) => (fits(ask) ? { ...ask, ...change } : ask)) }
      : message,
  );

export const findAsk = (messages: ChatMessage[], id: string) =>
  messages.flatMap(({ asks = [] }) => asks).find((ask) => ask.id === id);

/** `refresh` marks a question that has waited through a reload. */
export function addAsk(messages: ChatMessage[], card: Omit<AskEntry, 'status'>, refresh = false): ChatMessage[] {
  if (!findAsk(messages, card.id))
    return withAssistantMessage(messages, ({ asks = [] }) => ({ asks: [...asks, { ...card, status: 'wait' }] }));
  return refresh ? withAsks(messages, ({ id }) => id === card.id, { status: 'wait' }) : messages;
}

export const joinParagraphs = (...parts: (string | undefined)[]): string => parts.filter(Boolean).join('\n\n');
