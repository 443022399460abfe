// Text, thinking and the arguments of widgets: piece by piece, or from the whole message where no pieces came.
import { parseStreamingJson } from '@earendil-works/pi-ai/utils/json-parse';
import { isShowWidget } from '@lumivane/ai/widgets';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import type { Send } from '../../adapter/index.ts';
import { redactOutput } from '../../secrets/index.ts';
import { recordOf, textOf } from '../../streams/index.ts';

/** Characters between two previews of a widget, each of which parses all that has come. */
const WIDGET_STEP = 400;
const TITLE = /"title"\s*:\s*"[^"]+"/;

interface WidgetBlock {
  id: string;
  json: string;
  sentLength: number;
}

/** A `parent` is the call that started a subagent; it is empty on the main thread. */
export function createWords(send: Send) {
  /** A subagent may write whole messages between two pieces of the main thread's. */
  const currentMessages = new Map<string, string>();
  const streamed = new Set<string>();
  const thought = new Set<string>();
  const spokenParents = new Set<string>();
  const widgets = new Map<unknown, WidgetBlock>();
  let anyTextStreamed = false;
  let thinkingMarked = false;

  function say(text: string, itemId: string, parent: string) {
    if (!parent) return send({ type: 'delta', text, ...(itemId && { itemId }) });
    spokenParents.add(parent);
    send({ type: 'sub', parent, ev: { type: 'delta', text: redactOutput(text) } });
  }

  const think = (text: string, itemId: string) =>
    send({ type: 'thinking_delta', text: redactOutput(text), ...(itemId && { itemId }) });

  function markThinking(): void {
    if (!thinkingMarked) send({ type: 'thinking' });
    thinkingMarked = true;
  }

  function preview(widget: WidgetBlock, done: boolean): void {
    const args: unknown = parseStreamingJson(widget.json);
    // The parser answers a text that it can't read with an empty object.
    if (!isRecord(args) || Object.keys(args).length === 0) return;
    widget.sentLength = widget.json.length;
    send({ type: 'widget_delta', id: widget.id, args, ...(done && { done }) });
  }

  function startBlock(index: unknown, { type, id, name }: JsonRecord): void {
    widgets.delete(index);
    if (type === 'thinking') markThinking();
    if (type === 'tool_use' && textOf(id) && isShowWidget(name))
      widgets.set(index, { id: textOf(id), json: '', sentLength: 0 });
  }

  function addPiece(index: unknown, delta: JsonRecord, parent: string): void {
    const message = currentMessages.get(parent) ?? '';
    if (delta.type === 'text_delta' && textOf(delta.text)) {
      anyTextStreamed ||= !parent;
      streamed.add(message);
      say(textOf(delta.text), message, parent);
    }
    if (parent) return;
    if (delta.type === 'thinking_delta') {
      markThinking();
      if (!textOf(delta.thinking)) return;
      thought.add(message);
      think(textOf(delta.thinking), message);
    }
    const widget = delta.type === 'input_json_delta' && widgets.get(index);
    if (!widget) return;
    widget.json += textOf(delta.partial_json);
    const isDue = widget.json.length - widget.sentLength >= WIDGET_STEP;
    if (isDue || (widget.sentLength === 0 && TITLE.test(widget.json))) preview(widget, false);
  }

  function streamEvent({ type, index, ...event }: JsonRecord, parent: string) {
    if (type === 'content_block_delta') return addPiece(index, recordOf(event.delta), parent);
    if (type === 'message_start') currentMessages.set(parent, textOf(recordOf(event.message).id));
    if (type === 'message_stop') currentMessages.delete(parent);
    if (parent) return;
    if (type === 'message_start') {
      thinkingMarked = false;
      widgets.clear();
    }
    if (type === 'content_block_start') startBlock(index, recordOf(event.content_block));
    const widget = type === 'content_block_stop' && widgets.get(index);
    if (!widget) return;
    widgets.delete(index);
    preview(widget, true);
  }

  function wholeBlock(block: JsonRecord, message: string, parent: string): void {
    const [text, thinking] = [textOf(block.text), textOf(block.thinking)];
    if (block.type === 'thinking' && thinking && !parent && !(message && thought.has(message)))
      think(thinking, message);
    const wasStreamed = message ? streamed.has(message) : !parent && anyTextStreamed;
    if (block.type === 'text' && text && !wasStreamed) say(text, message, parent);
  }

  return {
    streamEvent,
    wholeBlock,
    /** Gives a subagent's card its final text, unless the card has had the subagent's own words. */
    conclude(parent: string, summary: string): void {
      if (!summary || spokenParents.has(parent)) return;
      const text = redactOutput(summary);
      say(text.length > 4000 ? `${text.slice(0, 4000)}…` : text, '', parent);
    },
  };
}
