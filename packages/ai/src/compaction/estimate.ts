import { type Message, messageTokens } from '../messages/index.ts';

export const totalTokens = (messages: readonly Message[]): number =>
  messages.reduce((sum, message) => sum + messageTokens(message), 0);

const lastRewrite = (messages: readonly Message[]) =>
  messages.reduce((last, { lumivane }) => Math.max(last, lumivane?.pruned ?? 0, lumivane?.summary?.at ?? 0), 0);

/** The tokens of the next request: the provider's last count that still describes this history, and a guess for the rest. */
export function estimateContext(messages: readonly Message[]): number {
  const rewrittenAt = lastRewrite(messages);
  for (let i = messages.length - 1; i >= 0; i--) {
    const message = messages[i];
    if (message.role !== 'assistant' || !message.usage || ['error', 'aborted'].includes(message.stopReason)) continue;
    if (message.timestamp <= rewrittenAt) break;
    const { input, output, cacheRead, cacheWrite } = message.usage;
    const counted = input + output + cacheRead + cacheWrite;
    if (counted > 0) return counted + totalTokens(messages.slice(i + 1));
  }
  return totalTokens(messages);
}

/** Where the newest messages begin that together stay within the budget. */
export function tailStart(messages: readonly Message[], budget: number): number {
  let tokens = 0;
  const lastBeyond = messages.findLastIndex((message) => {
    tokens += messageTokens(message);
    return tokens > budget;
  });
  return lastBeyond + 1;
}
