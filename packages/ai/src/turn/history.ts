import type { Agent } from '@earendil-works/pi-agent-core';
import type { Api, Model } from '@earendil-works/pi-ai';
import { mt } from '@lumivane/core/i18n';
import {
  type AssistantMessage,
  type Block,
  blocksOf,
  type Message,
  type ToolResultMessage,
  textOf,
} from '../messages/index.ts';
import { explainError } from '../model-errors/index.ts';

export const noUsage = (): AssistantMessage['usage'] => ({
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
});

const saysSomething = (message: AssistantMessage): boolean =>
  blocksOf(message).some((block) => block.type === 'toolCall' || (block.type === 'text' && block.text.trim() !== ''));

const isBlank = (block: Block) => block.type === 'text' && block.text.trim() === '';

/** A tool that gives only a picture may put no words beside it. */
function withoutBlanks(result: ToolResultMessage): ToolResultMessage {
  const blocks = blocksOf(result) as ToolResultMessage['content'];
  return blocks.some(isBlank) ? { ...result, content: blocks.filter((block) => !isBlank(block)) } : result;
}

type AskedModel = Pick<Model<Api>, 'provider' | 'id'>;

/** Where a provider has filtered its own answer, the question was let through. */
const OF_ANSWER = /output|finish.?reason|stopped with|model refused/i;

/** Whether a filter has refused what was said last. It would refuse each later request that holds it, too. */
const refusesInput = (reply: AssistantMessage, model: AskedModel | undefined): boolean =>
  reply.stopReason === 'error' &&
  reply.model === model?.id &&
  reply.provider === model.provider &&
  !OF_ANSWER.test(reply.errorMessage ?? '') &&
  explainError(reply.errorMessage, '')?.kind === 'refused';

/** Without what was refused for this model. Another one may take it. */
function withoutRefused(messages: Message[], model: AskedModel | undefined): Message[] {
  if (!messages.some((message) => message.role === 'assistant' && refusesInput(message, model))) return messages;
  let isRefused = false;
  const text = mt(
    '（服务商的内容审核拒绝了这里的内容，所以你看不到它）',
    "(The provider's content filter refused what stood here, so you can't see it)",
  );
  return messages
    .toReversed()
    .map((message) => {
      if (message.role === 'assistant') isRefused = refusesInput(message, model);
      // A summary stands for much that was let through before.
      const isInput = message.role === 'toolResult' || (message.role === 'user' && !message.lumivane?.summary);
      return isRefused && isInput ? ({ ...message, content: [{ type: 'text', text }] } as Message) : message;
    })
    .toReversed();
}

/**
 * What the model gets to see. Providers refuse a reply that is empty or only a thought, and a result with an empty text,
 * in this and every later request. Of a reply that was stopped or broke off the words stay, since the user has read them
 * and may refer to them.
 */
export const llmMessages = (messages: Message[], model?: AskedModel): Message[] =>
  withoutRefused(messages, model).flatMap((message): Message | [] => {
    if (message.role === 'toolResult') return withoutBlanks(message);
    if (message.role !== 'assistant') return message;
    if (message.stopReason !== 'aborted' && message.stopReason !== 'error')
      return saysSomething(message) ? message : [];
    const text = textOf(message);
    const words: AssistantMessage['content'] = [{ type: 'text', text }];
    return text.trim() ? { ...message, content: words, stopReason: 'stop', responseId: undefined } : [];
  });

/** The conversation in a saved history: without its system messages, and without what would fail every request. */
export function restoredMessages(saved: readonly unknown[]): Message[] {
  return (saved as readonly (Message | null)[]).flatMap((message): Message | [] => {
    if (!message || !['user', 'assistant', 'toolResult'].includes(message.role)) return [];
    if (typeof message.content !== 'string' && !Array.isArray(message.content)) return [];
    const content = blocksOf(message).filter((block) => typeof block?.type === 'string');
    const usage = message.role === 'assistant' ? { usage: message.usage ?? noUsage() } : {};
    return { ...message, content, ...usage } as Message;
  });
}

/** The history as it is saved with a chat, where screenshots would weigh too much. */
export function withoutImages(messages: readonly Message[]): Message[] {
  const text = mt('[页面图片已省略，需要时请重新查看原文]', '[Page image omitted; view the source again if needed]');
  return messages.map((message) => {
    if (!blocksOf(message).some((block) => block.type === 'image')) return message;
    const content = blocksOf(message).map((block) => (block.type === 'image' ? { type: 'text', text } : block));
    return { ...message, content } as Message;
  });
}

/** Replaces the prompt in place. A further system message would only add to it. */
export function setSystemPrompt({ state }: Agent, text: string): void {
  const [first, ...rest] = state.messages;
  if (first?.role !== 'system') {
    if (text) state.messages = [{ role: 'system', content: text, timestamp: 0 }, ...state.messages];
  } else if (first.content !== text) {
    state.messages = [{ ...first, content: text }, ...rest];
  }
}
