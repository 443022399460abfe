import type { PrepareRequest } from '@earendil-works/pi-agent-core';
import { collapseSystemMessages } from '@earendil-works/pi-ai/utils/transcript';
import { tx } from '@lumivane/core/i18n';
import { type CompactionPorts, compactRequests, effectiveWindow, foldScreenResults } from '../compaction/index.ts';
import { isUserTurn, type Message, textOf } from '../messages/index.ts';
import { isWorthFolding, tieredPrepare } from '../tiered/index.ts';

const isCommand = (message: Message) => isUserTurn(message) && /^\/compact(?:\s|$)/.test(textOf(message));

/** Folds name messages by position, and a saved history comes back with one system message at its head. */
function withOneSystemMessage(messages: Message[]): Message[] {
  const hasLater = messages.some(({ role }, at) => role === 'system' && at > 0);
  return hasLater ? collapseSystemMessages({ messages } as never).messages : messages;
}

/** Tiered compaction in the built-in loop: the agent keeps the whole history, and the model gets a view of it. */
export function createTieredFolding(ports: CompactionPorts) {
  let next: { view: Message[]; answer?: string } | undefined;
  let cards = 0;

  const prepare: PrepareRequest = async ({ context, model }, signal) => {
    const history = withOneSystemMessage(foldScreenResults(context.messages) ?? context.messages);
    const window = effectiveWindow(model.contextWindow, ports.cap?.());
    const commanded = isCommand(history.at(-1)!);
    const id = `fold-${Date.now()}-${++cards}`;
    const { view, raw, committed, before, size } = await tieredPrepare(history, {
      ...{ window, signal, maxOutput: model.maxTokens, complete: ports.summarize },
      force: compactRequests.delete(ports.sid) || (commanded && isWorthFolding(history, window)),
      onAuto: (phase, before, after) => ports.card({ id, phase, before, after }),
    });
    if (committed) ports.log('folded', `before=${before}`, `after=${size}`);
    next = { view, ...(commanded && { answer: committed ? tx('上下文已压缩') : tx('对话还很短，不用压缩') }) };
    ports.commit(raw);
    return { context: { ...context, messages: raw } };
  };

  return {
    /** The hook before each request; `otherwise` serves while tiered compaction is off. */
    before:
      (otherwise: PrepareRequest): PrepareRequest =>
      (request, signal) => {
        next = undefined;
        const isOn = !signal?.aborted && ports.enabled() && ports.tiered?.();
        return (isOn ? prepare : otherwise)(request, signal);
      },
    /** What the request that was just prepared is to carry. */
    view: () => next?.view,
    /** Set when it was `/compact`, which no model needs to answer. */
    answer: () => next?.answer,
  };
}
