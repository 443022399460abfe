// A stretch of history as text.
import { mt } from '@lumivane/core/i18n';
import { blocksOf, type Fold, type Message, type ToolCall, textOf } from '../messages/index.ts';
import { childrenOf, type FoldState, type History, isRealUser, messagesOf, type Range, refs } from './folds.ts';

/**
 * The limit counts UTF-16 units, so slice can split a surrogate pair; toWellFormed turns the stray
 * half into a replacement character. The ellipsis comes on top, so a cut text has limit + 1 units.
 */
export const cut = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit).toWellFormed()}…` : text;

/**
 * Whitespace is collapsed before the cut, so line breaks and padding don't use up the limit.
 */
export const oneLine = (text: string, limit: number): string => cut(text.replace(/\s+/g, ' ').trim(), limit);

export const topicPart = ({ topic }: Fold): string => (topic ? ` · ${topic}` : '');

interface Wording {
  user(text: string, message: Message): string;
  reply(text: string): string;
  call(name: string, json: string): string;
  result(text: string, name: string, failed: boolean): string;
}

const argumentsOf = (call: ToolCall) => JSON.stringify(call.arguments ?? {});

/**
 * One message can give several items or none: a reply gives one for each call and each non-blank
 * text, in block order. A blank user message gives nothing, but an empty tool result still gets
 * its item.
 */
function itemsOf(message: Message, wording: Wording): string[] {
  if (message.role === 'toolResult') return [wording.result(textOf(message), message.toolName, message.isError)];
  if (message.role === 'user') return textOf(message).trim() ? [wording.user(textOf(message), message)] : [];
  if (message.role !== 'assistant') return [];
  return blocksOf(message).flatMap((block) => {
    if (block.type === 'toolCall') return wording.call(block.name, argumentsOf(block));
    return block.type === 'text' && block.text.trim() ? wording.reply(block.text) : [];
  });
}

/**
 * Every item carries the position of its message, so a reply with text and two calls gives three
 * items with the same number.
 */
const linesOf = (history: History, range: Range, wording: Wording) =>
  messagesOf(history, range)
    .flatMap((message, i) => itemsOf(message, wording).map((item) => `#${range.from + i} ${item}`))
    .join('\n');

/** `limit` is in characters for each item. */
export const serialize = (history: History, range: Range, limit = 4000): string =>
  linesOf(history, range, {
    user: (text, { lumivane }) => `[${lumivane?.nudge ? 'System reminder' : 'User'}]: ${cut(text, limit)}`,
    reply: (text) => `[Assistant]: ${cut(text, limit)}`,
    // Call arguments stop at 1500 characters even when a caller such as the search allows 20,000.
    call: (name, json) => `[Tool call] ${name}(${cut(json, Math.min(limit, 1500))})`,
    result: (text, name, failed) =>
      `[Tool result${name ? ` ${name}` : ''}${failed ? ' error' : ''}]: ${cut(text, limit)}`,
  });

/** Stands in when no model can write a summary. */
export function mechanicalSummary(history: History, range: Range): string {
  const lines = linesOf(history, range, {
    user: (text, message) => `${isRealUser(message) ? 'User' : 'Note'}: ${oneLine(text, 200)}`,
    reply: (text) => `Assistant: ${oneLine(text, 160)}`,
    call: (name, json) => `${name}(${oneLine(json, 120)})`,
    result: (text) => `→ ${oneLine(text, 100)}`,
  });
  return `${mt('（自动折叠，机械摘要）', '(Folded automatically; mechanical summary)')}\n${lines}`;
}

/** The summaries of a block's children, and the messages between them. */
export function oneTierDown(history: History, state: FoldState, block: Fold): string {
  const pieces: string[] = [];
  // Walks from child to child, which childrenOf has sorted. With block #0–#4 and child #0–#2, the
  // first gap is 0 to -1 and serializes to an empty string that the filter drops; then come the
  // child's summary and #3–#4.
  let from = block.from;
  for (const child of childrenOf(state, block)) {
    pieces.push(
      serialize(history, { from, to: child.from - 1 }),
      `${refs(child)} [${child.id} · tier ${child.tier}${topicPart(child)}]:\n${child.summary}`,
    );
    from = child.to + 1;
  }
  return [...pieces, serialize(history, { from, to: block.to })].filter(Boolean).join('\n');
}
