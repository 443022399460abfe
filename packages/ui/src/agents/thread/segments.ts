/*
 * Cuts an answer into text, widgets and runs of tool calls, in the order in which they stand. A
 * cursor moves once through the text: each call first takes the text up to its own place, then
 * adds itself, and the rest of the text follows at the end. `plainText` joins only the text
 * stretches of that result.
 */
import { stripWidgetMarkers, type WidgetRecord, widgetMarker } from '@lumivane/ai/widgets';
import type { ChatMessage, ToolCall } from '../chat/index.ts';

export interface ProcessSegment {
  type: 'proc';
  chips: ToolCall[];
  think: boolean;
  /**
   * Taken from the first call, so it stays the same while further calls join the segment.
   */
  key: string;
}

export type MessageSegment =
  { type: 'text'; text: string; from: number } | { type: 'widget'; record: WidgetRecord; key: string } | ProcessSegment;

/** A call that was refused shows as a failed call, with its reasons. */
const drawnWidget = ({ widget, status }: ToolCall) =>
  widget?.partial || (status !== 'err' && !widget?.err) ? widget : undefined;

/** An answer as stretches of text and, between them, the calls that ran there. */
export function messageSegments({
  text,
  tools,
  think,
}: Pick<ChatMessage, 'text' | 'tools' | 'think'>): MessageSegment[] {
  const segments: MessageSegment[] = [];
  let cursor = 0;
  const takeText = (end: number) => {
    // A place behind the cursor takes nothing, so no text appears twice.
    if (end <= cursor) return;
    const stretch = stripWidgetMarkers(text.slice(cursor, end));
    // Blank stretches are dropped, so calls with only whitespace between them share one segment.
    // `from` counts in the raw text, with its markers.
    if (/\S/.test(stretch)) segments.push({ type: 'text', text: stretch, from: cursor });
    cursor = end;
  };

  for (const call of tools) {
    const marked = call.widget ? text.indexOf(widgetMarker(call.widget.id)) : -1;
    // Without a marker the call's `at` decides, 0 if missing and at most the text's length: 9 in a
    // text of 5 characters becomes 5.
    takeText(marked >= 0 ? marked : Math.min(call.at ?? 0, text.length));
    const record = drawnWidget(call);
    // Read after `takeText`, as text just added must end the former run of calls.
    const last = segments.at(-1);
    if (record) segments.push({ type: 'widget', record, key: record.id });
    else if (last?.type === 'proc') last.chips.push(call);
    else segments.push({ type: 'proc', chips: [call], think: false, key: `p${call.id}` });
  }
  takeText(text.length);

  if (!think) return segments;
  const [first, ...others] = segments;
  const thinking: ProcessSegment = { type: 'proc', chips: [], think: true, key: 'think' };
  // Thinking joins a run of calls that opens the answer, whose key then becomes `think`; otherwise
  // it stands in front as a segment without calls.
  return first?.type === 'proc' ? [{ ...thinking, chips: first.chips }, ...others] : [thinking, ...segments];
}

/** The stretches between tool calls become paragraphs, as they are shown. */
export const plainText = (message: ChatMessage): string =>
  messageSegments(message)
    .flatMap((segment) => (segment.type === 'text' ? segment.text.trim() : []))
    .join('\n\n');
