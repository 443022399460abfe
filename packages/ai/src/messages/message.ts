import type * as library from '@earendil-works/pi-ai';
import type { NetPath, PhoneReplay } from '@lumivane/core/channels';

export type TextBlock = library.TextContent;
export type ImageBlock = library.ImageContent;
export type ToolCall = library.ToolCall;
export type Block = TextBlock | ImageBlock | library.ThinkingContent | ToolCall;

/** How a request compares with the one before it, which decides what the provider's prompt cache can still serve. */
export interface PrefixDelta {
  /** `first`, `same`, `append`, `removed`, or the path of the first part that differs. */
  f: string;
  /** Index, role and tool of that part. */
  i?: number;
  r?: string;
  tn?: string;
  /** Number of parts. */
  n: number;
  /** Tokens beyond the previous request's length. */
  add: number;
  /** Tokens from the first difference to the end. */
  tail: number;
}

/** Where the time of one phone tool call went, in milliseconds; `steps`, `img` and `eff` count. */
export interface PhoneTiming {
  native?: number;
  calls?: Record<string, [count: number, ms: number]>;
  timed?: number;
  self?: number;
  read?: number;
  ocr?: number;
  shot?: number;
  busy?: number;
  start?: number;
  settle?: number;
  steps?: number;
  act?: number;
  wait?: number;
  sleep?: number;
  eff?: [big: number, small: number, none: number];
  /** Waiting for the calls before it, and for a free background screen. */
  queue?: number;
  ms?: number;
  user?: number;
  look?: number;
  img?: number;
}

/** The measurements of a model request on its reply, or of a phone tool on its result. */
export interface RequestStamp {
  at?: number;
  ms?: number;
  /** Time to the first token. */
  ttft?: number;
  pre?: PrefixDelta;
  net?: NetPath;
  /** Time lost to network failures. */
  nf?: number;
  retries?: number;
  ph?: PhoneTiming;
}

export interface SummaryMark {
  /** As the model sees it: the first text block of the message that carries it. */
  text: string;
  /** As the summary model wrote it. */
  body: string;
  /** How many of the user's turns it stands for. */
  turns: number;
  at: number;
  read: string[];
  modified: string[];
}

/** A stretch of the history that tiered compaction has folded into a summary. The model knows it as a block. */
export interface Fold {
  /** `b1`, `b2`, … */
  id: string;
  /** Positions of its first and last message, and their timestamps, which tell when they have moved. */
  from: number;
  to: number;
  fromAt?: number;
  toAt?: number;
  /** 1 over messages alone, else one more than the highest of its children. */
  tier: number;
  topic?: string;
  summary: string;
  children: string[];
  /** Of all its messages. */
  tokens: number;
  by: 'model' | 'auto';
}

/** The application's own notes on a message. They are saved with it and never reach a model. */
export interface MessageMarks {
  /** On a user message: the id by which the page knows it. */
  turn?: string;
  summary?: SummaryMark;
  /** When pruning rewrote the message. */
  pruned?: number;
  /** The kind of reminder, on a user message that the application wrote. */
  nudge?: string;
  /** On a user message that was passed on from another agent's conversation. */
  relay?: boolean;
  /** On a reply that an interjection cut off. */
  interrupted?: boolean;
  t?: RequestStamp;
  /** How often the request was sent again, and how long that waited. */
  retry?: { n: number; waitMs: number };
  replay?: PhoneReplay;
  /** The automatic folds that were made when this was the last message. */
  tiered?: Fold[];
}

interface Marked {
  lumivane?: MessageMarks;
}

export type SystemMessage = library.SystemMessage & Marked;
export type UserMessage = library.UserMessage & Marked;
export type AssistantMessage = library.AssistantMessage & Marked;
export type ToolResultMessage = library.ToolResultMessage & Marked;
export type Message = SystemMessage | UserMessage | AssistantMessage | ToolResultMessage;

/** A copy of the message with these marks laid over its own. */
export const withMarks = <M extends Message>(message: M, marks: MessageMarks): M => ({
  ...message,
  lumivane: { ...message.lumivane, ...marks },
});

export function blocksOf({ content }: { content?: string | readonly Block[] }): readonly Block[] {
  if (typeof content === 'string') return content ? [{ type: 'text', text: content }] : [];
  return Array.isArray(content) ? content : [];
}

export const textOf = (message: { content?: string | readonly Block[] }, separator = '\n'): string =>
  blocksOf(message)
    .flatMap((block) => (block.type === 'text' ? [block.text] : []))
    .join(separator);

export const toolCallsOf = (message: Message): ToolCall[] =>
  blocksOf(message).filter((block) => block.type === 'toolCall');

export function userMessage(text: string, images: readonly ImageBlock[] = [], marks?: MessageMarks): UserMessage {
  // Providers refuse an empty text block.
  const words: TextBlock[] = text || images.length === 0 ? [{ type: 'text', text }] : [];
  return { role: 'user', content: [...words, ...images], timestamp: Date.now(), ...(marks && { lumivane: marks }) };
}

/** Adds a question that has not entered the history yet. */
export function withQuestion(history: Message[] | null, question: Message | undefined): Message[] | null {
  if (!question || history?.some(({ lumivane }) => lumivane?.turn === question.lumivane?.turn)) return history;
  return [...(history ?? []), question];
}

export const isInterrupted = (message: Message): boolean => message.lumivane?.interrupted === true;

/** What the user said, as against a summary alone, a reminder or a relayed message. */
export function isUserTurn(message: Message): boolean {
  if (message.role !== 'user') return false;
  const { nudge, relay, summary } = message.lumivane ?? {};
  return !nudge && !relay && (!summary || blocksOf(message).length > 1);
}

/** How many of the user's turns are present only as a summary. */
export const summarizedTurns = (messages: readonly Message[]): number =>
  messages.reduce((sum, message) => sum + (message.lumivane?.summary?.turns ?? 0), 0);
