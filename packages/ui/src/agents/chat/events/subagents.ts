import { addUsage } from '@lumivane/ai/metrics';
import type { SubEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { applyToolOutput, startedCall } from '../state/tool-calls.ts';
import type { SubagentProgress, ToolCall } from '../state/types.ts';

export const interruptedText = (): string => tx('被中断了，没有做完');

/** The subagent as it stays when nothing more will come for its calls. */
export const endedSub = (sub: SubagentProgress): SubagentProgress => ({
  ...sub,
  running: false,
  tools: sub.tools.map((call): ToolCall => (call.status === 'run' ? { ...call, status: 'err' } : call)),
});

export function applySubEvent(sub: SubagentProgress, event: SubEvent): SubagentProgress {
  const { text = '', tools } = sub;
  switch (event.type) {
    case 'delta':
      return { ...sub, text: text + event.text };
    case 'retract':
      return { ...sub, text: text.slice(0, Math.max(0, text.length - event.text)) };
    case 'tool_start':
      return { ...sub, tools: [...tools, { ...startedCall(event.id, event.name, event.args), at: text.length }] };
    case 'tool_end': {
      const index = tools.findLastIndex(({ id }) => id === event.id);
      const call = tools[index];
      if (!call) return sub;
      // The reported path is the whole one, and so tells a working copy's file from the project's.
      const { isError, ms, detail = call.detail, path = call.path } = event;
      const ended: ToolCall = { ...applyToolOutput(call, event), status: isError ? 'err' : 'ok', ms, detail, path };
      return { ...sub, tools: tools.with(index, ended) };
    }
    case 'usage':
      return { ...sub, usage: addUsage(sub.usage, event.usage) };
    case 'error':
      return { ...sub, error: event.message };
    case 'state': {
      const { running, kind = sub.kind, bg = sub.bg, stopped, copy } = event;
      if (!running) return endedSub({ ...sub, kind, bg, stopped, copy });
      // One that is continued writes on below its last report.
      return { ...sub, running, kind, bg, stopped, copy, error: undefined, text: text && `${text}\n\n` };
    }
  }
}
