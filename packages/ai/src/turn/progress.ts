/*
 * Translates the agent loop's events into those sent to a page, and keeps just enough state to
 * take back a reply that gets replaced. The lengths of text and thinking already sent, and whether
 * a widget went out, are held for the reply now running. A restarted piece sends them off in a
 * `retract`, and the end of a reply clears them. Tool calls leave that state alone; their output
 * is shortened on its way out.
 */
import type { AgentEvent as LoopEvent } from '@earendil-works/pi-agent-core';
import type { AgentEvent, ToolOutput } from '@lumivane/core/channels';
import { COMPACT_TOOL, type CompactionCard, compactDetail } from '../compaction/index.ts';
import { type AssistantMessage, type Block, type PhoneTiming, textOf } from '../messages/index.ts';
import { createWidgetStream } from '../widget-tools/index.ts';
import type { GuardedEvent } from './stream-guard.ts';

const MAX_OUTPUT = 8000;

/**
 * Keeps the first and last 4000 characters: a text of 10000 loses its middle 2000 and comes out
 * 8003 long. A cut can split a surrogate pair, and `toWellFormed` replaces the stray half.
 */
function shortened(text: string): string {
  if (text.length <= MAX_OUTPUT) return text;
  return `${text.slice(0, MAX_OUTPUT / 2)}\n…\n${text.slice(-MAX_OUTPUT / 2)}`.toWellFormed();
}

export function outputOf(result: { content?: Block[]; details?: ToolOutput } | undefined): ToolOutput {
  const output = shortened(textOf(result ?? {}));
  const { exitCode, diff, path } = result?.details ?? {};
  // Only what exists becomes a key. The exit code is tested by type, since 0 must get through.
  return {
    ...(output && { output }),
    ...(typeof exitCode === 'number' && { exitCode }),
    ...(diff && { diff }),
    ...(path && { path }),
  };
}

/** A compaction shows as a call of the compaction tool. */
export function cardEvent({ id, phase, before, after }: CompactionCard): AgentEvent {
  if (phase === 'start') return { type: 'tool_start', id, name: COMPACT_TOOL, args: {} };
  const detail = before !== undefined && { detail: compactDetail(before, after) };
  return { type: 'tool_end', id, name: COMPACT_TOOL, isError: phase === 'failed', ...detail };
}

/** Turns the pieces of replies and the calls of tools into the events that a page understands. */
export function createProgress(emit: (event: AgentEvent) => void): (event: LoopEvent, timing?: PhoneTiming) => void {
  let sent = { text: 0, thinking: 0 };
  let sentWidget = false;
  const widgets = createWidgetStream((event) => {
    sentWidget = true;
    emit(event);
  });

  function forgetReply(): void {
    // The flag is cleared after `end()`, so a widget event emitted during it can't count for the
    // next reply.
    widgets.end();
    sent = { text: 0, thinking: 0 };
    sentWidget = false;
  }

  function retract(): void {
    if (sentWidget || sent.text + sent.thinking > 0) emit({ type: 'retract', ...sent });
    forgetReply();
  }

  function onPiece(piece: GuardedEvent): void {
    // This comes before any counting, so the piece that opens a new attempt isn't taken back with
    // the old one.
    if (piece.restarted) retract();
    widgets.feed(piece);
    if (piece.type === 'thinking_start') emit({ type: 'thinking' });
    if (piece.type === 'text_delta') {
      sent.text += piece.delta.length;
      emit({ type: 'delta', text: piece.delta });
    }
    if (piece.type === 'thinking_delta' && piece.delta) {
      sent.thinking += piece.delta.length;
      emit({ type: 'thinking_delta', text: piece.delta });
    }
  }

  function onReply({ lumivane, content, stopReason }: AssistantMessage): void {
    // An empty retry may bring no restarted piece, so the earlier attempt's output is taken back
    // here. If that has already happened, the counts are zero and nothing is sent.
    const replacedByNothing = lumivane?.retry && !lumivane.interrupted && content.length === 0 && stopReason === 'stop';
    if (replacedByNothing) retract();
    forgetReply();
  }

  return (event, timing) => {
    if (event.type === 'message_update') onPiece(event.assistantMessageEvent);
    else if (event.type === 'message_end' && event.message.role === 'assistant') onReply(event.message);
    else if (event.type === 'tool_execution_start')
      emit({ type: 'tool_start', id: event.toolCallId, name: event.toolName, args: event.args ?? {} });
    else if (event.type === 'tool_execution_end') {
      const { toolCallId: id, toolName: name, isError, durationMs: ms, result } = event;
      // A settle of 200 and a wait of 300 give `ui: 500`. Without a timing, neither key is sent.
      const waits = timing && { ui: (timing.settle ?? 0) + (timing.wait ?? 0), user: timing.user ?? 0 };
      emit({ type: 'tool_end', id, name, isError, ...(ms !== undefined && { ms }), ...waits, ...outputOf(result) });
    }
  };
}
