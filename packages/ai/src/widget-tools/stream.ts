import { parseStreamingJson } from '@earendil-works/pi-ai/utils/json-parse';
import type { AgentEvent } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { isShowWidget } from '../widgets/index.ts';

const SPEC_INTERVAL = 120;
/** A page is longer, and its preview costs more to draw. */
const HTML_INTERVAL = 400;

/** What is read of a streaming event of the model-access library. */
interface ReplyPiece {
  type: string;
  contentIndex?: number;
  partial?: { content: readonly unknown[] };
  toolCall?: unknown;
}

interface Entry {
  args: Record<string, unknown>;
  sentAt: number;
  timer?: ReturnType<typeof setTimeout>;
}

export interface WidgetStream {
  feed(event: ReplyPiece): void;
  /** For an engine that gives only the arguments' text so far. */
  feedJson(id: string, name: string, json: string, final?: boolean): void;
  /** Call it when a reply ends: nothing of that reply is sent afterwards. */
  end(): void;
}

/** Sends the arguments of `show_widget` calls, throttled, while the model writes them. */
export function createWidgetStream(emit: (event: Extract<AgentEvent, { type: 'widget_delta' }>) => void): WidgetStream {
  const entries = new Map<string, Entry>();

  function send(id: string, entry: Entry, final = false): void {
    clearTimeout(entry.timer);
    entry.timer = undefined;
    entry.sentAt = Date.now();
    if (final) entries.delete(id);
    emit({ type: 'widget_delta', id, args: entry.args, ...(final && { done: true }) });
  }

  function update(id: unknown, args: unknown, final: boolean): void {
    if (typeof id !== 'string' || !id || !isRecord(args)) return;
    const entry = entries.get(id) ?? { args, sentAt: 0 };
    entries.set(id, entry);
    entry.args = args;
    if (!final && (typeof args.title !== 'string' || !args.title)) return;
    const wait = entry.sentAt + (typeof args.html === 'string' ? HTML_INTERVAL : SPEC_INTERVAL) - Date.now();
    if (final || wait <= 0) send(id, entry, final);
    else entry.timer ??= setTimeout(() => send(id, entry), wait);
  }

  return {
    feed({ type, contentIndex = -1, partial, toolCall }) {
      const final = type === 'toolcall_end';
      if (!final && type !== 'toolcall_start' && type !== 'toolcall_delta') return;
      const block = final ? toolCall : partial?.content[contentIndex];
      if (isRecord(block) && block.type === 'toolCall' && isShowWidget(block.name)) {
        update(block.id, block.arguments, final);
      }
    },
    feedJson(id, name, json, final = false) {
      if (!isShowWidget(name)) return;
      const args: unknown = parseStreamingJson(json);
      // The parser answers a text that it can't read with an empty object.
      if (isRecord(args) && (final || Object.keys(args).length > 0)) update(id, args, final);
    },
    end() {
      for (const { timer } of entries.values()) clearTimeout(timer);
      entries.clear();
    },
  };
}
