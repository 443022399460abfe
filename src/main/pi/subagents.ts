import { type Message, textOf, toolCallsOf } from '@lumivane/ai/messages';
import { outputOf } from '@lumivane/ai/turn';
import type { SubEvent } from '@lumivane/core/channels';
import type { PiRecord } from './process.ts';
import type { ProgressHooks } from './progress.ts';

/** One subagent, as Pi's extension describes it in the result of its tool. */
interface Run {
  agent: string;
  status: 'pending' | 'running' | 'completed' | 'failed' | 'aborted';
  messages: Message[];
  errorMessage?: string;
  stderr?: string;
}

/** Shows what Pi's subagents do, and counts what they cost. Each report repeats all that the earlier ones told. */
export function createSubagentProgress({ send, usage }: Pick<ProgressHooks, 'send' | 'usage'>) {
  /** By call, how many messages of each subagent were shown, and who spoke last. */
  const calls = new Map<string, { shown: number[]; speaker?: number }>();

  function eventsOf(message: Message, prefix: string): SubEvent[] {
    if (message.role === 'toolResult') {
      const { toolCallId, toolName: name, isError, content } = message;
      return [{ type: 'tool_end', id: prefix + toolCallId, name, isError, ...outputOf({ content }) }];
    }
    if (message.role !== 'assistant') return [];
    const [text, cost] = [textOf(message), usage(message)];
    return [
      ...(text ? [{ type: 'delta' as const, text }] : []),
      ...toolCallsOf(message).map(({ id, name, arguments: args }) => ({
        ...{ type: 'tool_start' as const, id: prefix + id, name, args },
      })),
      ...(cost ? [{ type: 'usage' as const, usage: cost }] : []),
    ];
  }

  function finish(parent: string, runs: Run[] = []): void {
    if (!calls.delete(parent)) return;
    const kind = [...new Set(runs.map(({ agent }) => agent))].join(', ');
    const stopped = runs.some(({ status }) => status === 'aborted');
    send({ type: 'sub', parent, ev: { type: 'state', running: false, kind, stopped } });
    const reasons = runs.flatMap(({ status, errorMessage, stderr }) =>
      status === 'failed' ? [errorMessage, stderr?.trim().split('\n\n')[0]].filter(Boolean).join('\n') : [],
    );
    if (reasons.length > 0) send({ type: 'sub', parent, ev: { type: 'error', message: reasons.join('\n\n') } });
  }

  return {
    hear({ type, toolCallId: parent, partialResult, result }: PiRecord): void {
      const runs: Run[] = (partialResult ?? result)?.details?.results ?? [];
      const call = calls.get(parent) ?? { shown: [] };
      if (runs.length > 0) calls.set(parent, call);
      for (const [at, { agent, messages }] of runs.entries()) {
        for (const ev of messages.slice(call.shown[at]).flatMap((message) => eventsOf(message, `${at} `))) {
          if (ev.type === 'delta') {
            if (runs.length > 1 && call.speaker !== at) ev.text = `\n\n**${agent}**\n\n${ev.text}`;
            call.speaker = at;
          }
          send({ type: 'sub', parent, ev });
        }
        call.shown[at] = messages.length;
      }
      if (type === 'tool_execution_end') finish(parent, runs);
    },

    /** Nothing more will come from any. */
    end(): void {
      for (const parent of calls.keys()) finish(parent);
    },
  };
}
