import { exchangesOf, type Placed } from '@lumivane/core/conversations';
import { widgetIdOf, widgetMarker } from '../widgets/index.ts';
import type { ChatMessage, ToolCall } from './types.ts';

function joinCall(known: ToolCall | undefined, heard: ToolCall): ToolCall {
  const { state, h } = known?.widget ?? {};
  const widget = heard.widget && { ...heard.widget, ...(state !== undefined && { state }), ...(h && { h }) };
  return { ...known, ...heard, ...(widget && { widget }) };
}

/** What people have done to an answer stays: only pages know of it. */
function joinAnswer(known: ChatMessage | undefined, heard: ChatMessage): ChatMessage {
  if (known?.role !== 'assistant') return heard;
  const { unfinished: _, ...kept } = known;
  const callOf = (id: string) => known.tools.find((call) => call.id === id);
  const askOf = (id: string) => known.asks?.find((ask) => ask.id === id && ask.status !== 'wait');
  return {
    ...{ ...kept, ...heard },
    tools: heard.tools.map((call) => joinCall(callOf(call.id), call)),
    ...(heard.asks && { asks: heard.asks.map((ask) => askOf(ask.id) ?? ask) }),
  };
}

/** The widgets of a conversation must not share their ids, and an answer does not know those before its turn. */
function withOwnWidgets(message: ChatMessage, isUsed: (id: string) => boolean): ChatMessage {
  let { text } = message;
  const tools = message.tools.map((call) => {
    const at = call.at && call.at + text.length - message.text.length;
    const { widget } = call;
    if (!widget || !isUsed(widget.id)) return { ...call, at };
    let id = widgetIdOf(widget.id);
    while (isUsed(id)) id = widgetIdOf(id);
    text = text.replace(widgetMarker(widget.id), widgetMarker(id));
    return { ...call, at, widget: { ...widget, id } };
  });
  return text === message.text ? message : { ...message, text, tools };
}

/**
 * The messages of a conversation with all that was answered in a turn. Those that did not change stay the same objects, and
 * are only looked at through `read`. `hasWidget` tells whether one holds a widget of that id.
 */
export function withAnswers<M extends Placed>(
  messages: readonly M[],
  answers: readonly ChatMessage[],
  {
    read,
    keep,
    hasWidget,
  }: { read(message: M): ChatMessage; keep(message: ChatMessage): M; hasWidget(message: M, id: string): boolean },
): M[] {
  const all = exchangesOf(messages);
  const answered = exchangesOf(answers as readonly (ChatMessage & Placed)[]);
  const others = [...all].flatMap(([id, exchange]) => (id && answered.has(id) ? [] : exchange));
  const isUsed = (id: string) => others.some((message) => hasWidget(message, id));
  for (const [id, [question, ...heard]] of answered) {
    // Without its id, nobody knows where the question stands.
    if (!question || !id) continue;
    const [known = keep(question), ...shown] = all.get(id) ?? [];
    const before = shown.map(read);
    const joined = heard.map((answer, at) => keep(joinAnswer(before[at], withOwnWidgets(answer, isUsed))));
    const more = shown.filter((_, at) => at >= heard.length && !before[at]!.unfinished);
    all.set(id, [known, ...joined, ...more]);
  }
  return [...all.values()].flat();
}

const same = <T>(message: T): T => message;

/** The same for messages that are read already. */
export const withAllAnswers = (messages: readonly ChatMessage[], answers: readonly ChatMessage[]): ChatMessage[] =>
  withAnswers<ChatMessage & Placed>(messages, answers, {
    ...{ read: same, keep: same },
    hasWidget: ({ tools }, id) => tools.some(({ widget }) => widget?.id === id),
  });
