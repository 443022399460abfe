import { randomUUID } from 'node:crypto';
import { COMPACT_TOOL, compactDetail } from '@lumivane/ai/compaction';
import { shownCall } from '@lumivane/ai/mcp-tools';
import type { AssistantMessage } from '@lumivane/ai/messages';
import { outputOf } from '@lumivane/ai/turn';
import { createWidgetStream } from '@lumivane/ai/widget-tools';
import type { AgentEvent, Usage } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { aiErrorEvent } from '../models/index.ts';
import { claudeBillingError } from './credentials.ts';
import type { PiRecord } from './process.ts';
import { proxyFailure } from './proxy.ts';
import { createSubagentProgress } from './subagents.ts';

export interface ProgressHooks {
  send(event: AgentEvent): void;
  usage(message: AssistantMessage): Usage | undefined;
  /** The engine's name in error texts. */
  kernel: string;
}

export const NOTHING_TO_COMPACT = /nothing to compact|already compacted/i;
/** Pi begins a compaction before it looks whether there is anything to compact. That gets no card. */
const BRIEF_MS = 300;

/** Pieces of text that were read from Pi in one go reach the page as one. Nothing waits, and nothing changes its order. */
export function joiningPieces(send: ProgressHooks['send']): ProgressHooks['send'] {
  let held: Extract<AgentEvent, { type: 'delta' | 'thinking_delta' }> | undefined;
  function flush(): void {
    if (held) send(held);
    held = undefined;
  }
  return (event) => {
    if (event.type !== held?.type) flush();
    if (event.type !== 'delta' && event.type !== 'thinking_delta') return send(event);
    if (!held) queueMicrotask(flush);
    held = { ...event, text: (held?.text ?? '') + event.text };
  };
}

/** Turns one turn's events of Pi into those that every engine sends. */
export function createProgress({ send, usage, kernel }: ProgressHooks) {
  /** Pi may still ask again and succeed. */
  let heldError: AgentEvent | undefined;
  let streamed = { text: '', thinking: '' };
  let isOpen = false;
  /** An extension's message has come after a reply, and the next reply may follow on it without a call between them. */
  let isApart = false;
  let hasReplied = false;
  let compacting = '';
  let cardDue: NodeJS.Timeout | undefined;
  let tieredPhase = '';
  const names = new Map<string, string>();
  const widgets = createWidgetStream(send);
  const subagents = createSubagentProgress({ send, usage });
  /** The calls being written, by their place in the reply. Pi sends only the pieces of their arguments. */
  const writing = new Map<number, { id: string; name: string; json: string }>();

  function nothingDue(): void {
    clearTimeout(cardDue);
    cardDue = undefined;
  }

  function openCard(): void {
    nothingDue();
    if (compacting) return;
    compacting = `compact-${randomUUID()}`;
    send({ type: 'tool_start', id: compacting, name: COMPACT_TOOL, args: {} });
  }

  function closeCard(isError: boolean, before?: number, after?: number): void {
    const detail = before && after ? { detail: compactDetail(before, after) } : {};
    nothingDue();
    if (compacting) send({ type: 'tool_end', id: compacting, name: COMPACT_TOOL, isError, ...detail });
    compacting = '';
  }

  function callPiece({ type, contentIndex, id, toolName, delta, toolCall }: PiRecord): void {
    const call = writing.get(contentIndex);
    if (type === 'toolcall_start') writing.set(contentIndex, { id, name: toolName, json: '' });
    else if (type === 'toolcall_end') widgets.feed({ type, toolCall });
    else if (type === 'toolcall_delta' && call && delta) {
      call.json += delta;
      widgets.feedJson(call.id, call.name, call.json);
    }
  }

  function piece(event: PiRecord): void {
    const { type, delta } = event;
    callPiece(event);
    if (type === 'thinking_start') send({ type: 'thinking' });
    if (!delta || (type !== 'text_delta' && type !== 'thinking_delta')) return;
    const isText = type === 'text_delta';
    const text = isText && isApart ? `\n\n${delta}` : delta;
    if (isText) isApart = false;
    streamed[isText ? 'text' : 'thinking'] += text;
    send({ type: isText ? 'delta' : type, text });
  }

  function callEnded({ toolCallId: id, toolName, isError, result }: PiRecord): void {
    const exitCode = result?.structuredContent?.exit_code;
    const output = outputOf({ content: result?.content, details: { exitCode } });
    send({ type: 'tool_end', id, name: names.get(id) ?? toolName, isError: Boolean(isError), ...output });
  }

  function replyEnded(message: AssistantMessage): void {
    const { stopReason, errorMessage } = message;
    isOpen = false;
    widgets.end();
    writing.clear();
    hasReplied = true;
    heldError =
      stopReason === 'error'
        ? aiErrorEvent(proxyFailure(errorMessage) ?? errorMessage, kernel, claudeBillingError)
        : undefined;
    if (!heldError) send({ type: 'assistant_end', stopReason, usage: usage(message) });
  }

  return {
    /** What the tiered extension last reported. */
    tieredPhase: (): string => tieredPhase,

    /** The words of a reply that has begun and not ended. Pi has written nothing of it yet. */
    unfinished: (): string => (isOpen ? streamed.text : ''),

    hear(event: PiRecord): void {
      const { type, message, toolCallId: id } = event;
      if (event.toolName === 'subagent' && type !== 'tool_execution_start') subagents.hear(event);
      if (type === 'message_update') piece(event.assistantMessageEvent);
      else if (type === 'message_start' && message.role === 'assistant') {
        streamed = { text: '', thinking: '' };
        isOpen = true;
      } else if (type === 'message_end' && message.role === 'assistant') replyEnded(message);
      else if (type === 'message_end' && message.role === 'custom') isApart = hasReplied;
      else if (type === 'auto_retry_start') {
        send({ type: 'retract', text: streamed.text.length, thinking: streamed.thinking.length });
        send({ type: 'reconnecting', attempt: event.attempt, max: event.maxAttempts });
      } else if (type === 'tool_execution_start') {
        const { name, args } = shownCall([], event.toolName, event.args);
        names.set(id, name);
        send({ type: 'tool_start', id, name, args: Object(args) });
      } else if (type === 'tool_execution_end') callEnded(event);
      else if (type === 'compaction_start') cardDue = setTimeout(openCard, BRIEF_MS);
      else if (type === 'compaction_end') {
        const { errorMessage, result } = event;
        const wasStopped = Boolean(event.aborted) && tieredPhase !== 'none';
        const hasFailed = errorMessage ? !NOTHING_TO_COMPACT.test(errorMessage) : wasStopped;
        if (cardDue && (hasFailed || result)) openCard();
        closeCard(hasFailed, result?.tokensBefore, result?.estimatedTokensAfter);
      }
    },

    onTiered(notice: string): void {
      const { phase = '', before, after } = Object(parseJson(notice));
      tieredPhase = phase;
      if (phase === 'start') openCard();
      else if (phase === 'done' || phase === 'failed') closeCard(phase === 'failed', before, after);
    },

    /** Nothing more will come for the current message. */
    conclude(wasStopped: boolean): void {
      widgets.end();
      subagents.end();
      closeCard(true);
      if (heldError && !wasStopped) send(heldError);
      heldError = undefined;
      hasReplied = false;
    },
  };
}
