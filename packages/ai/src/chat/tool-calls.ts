import { appToolDecl } from '../library-tools/index.ts';
import { musicCallSummary } from '../music/index.ts';
import { isShowWidget, type WidgetRecord, widgetIdOf, widgetMarker, widgetRecordOf } from '../widgets/index.ts';
import type { ChatMessage, ToolCall, ToolOutput } from './types.ts';

const DETAIL_LENGTH = 500;
/** A file's whole content is in the model's history and in the call's diff already. */
const KEPT_ARGUMENT_LENGTH = 4000;

/** The arguments that say most about a call, best first. */
const DETAIL_ARGUMENTS = [
  'command',
  'pattern',
  'query',
  'url',
  'path',
  'dir',
  'title',
  'description',
  'name',
  'focus',
  'task',
  'id',
];

/** An outside shell knows the application's own tools under this prefix. */
const LENT_TO_SHELL = /^mcp__lumivane_kvr[0-9a-f]{8}__/;

const textArgument = (args: Record<string, unknown>, name: string): string | undefined => {
  const value = args[name];
  return typeof value === 'string' && value.trim() ? value : undefined;
};

/** `given` comes from a model, and may be anything. */
export function startedCall(id: string, called: string, given: unknown): ToolCall {
  const name = called.replace(LENT_TO_SHELL, '');
  const all = typeof given === 'object' && given !== null ? (given as Record<string, unknown>) : {};
  const main =
    appToolDecl(name)?.detail?.(all) ??
    (name.startsWith('tessik_') ? musicCallSummary(all) : undefined) ??
    DETAIL_ARGUMENTS.map((argument) => textArgument(all, argument)).find(Boolean);
  const shorten = (value: unknown) =>
    typeof value === 'string' && value.length > KEPT_ARGUMENT_LENGTH
      ? `${value.slice(0, KEPT_ARGUMENT_LENGTH)}…`
      : value;
  return {
    id,
    name,
    status: 'run',
    detail: main
      ?.slice(0, DETAIL_LENGTH)
      .trim()
      .replace(/\s*\n\s*/g, ' '),
    path: /_file$|^(?:read|write|edit)$/.test(name) ? textArgument(all, 'path') : undefined,
    args: Object.fromEntries(Object.entries(all).map(([argument, value]) => [argument, shorten(value)])),
  };
}

/** Puts a call's result in the place of its live output. */
export function applyToolOutput(
  call: ToolCall,
  { output, exitCode, diff, media }: { output?: string; exitCode?: number; diff?: string; media?: string[] },
): ToolCall {
  const { live, ...kept } = call.kvr ?? {};
  const added: ToolOutput = {
    ...(output !== undefined && { out: output }),
    ...(exitCode !== undefined && { exit: exitCode }),
    ...(diff && { diff }),
    ...(media?.length && { media: [...new Set([...(kept.media ?? []), ...media])], mediaRev: Date.now() }),
  };
  if (live === undefined && Object.keys(added).length === 0) return call;
  const kvr = { ...kept, ...added };
  return { ...call, kvr: Object.keys(kvr).length > 0 ? kvr : undefined };
}

export type ToolKind = { kind: 'mcp'; server: string } | { kind: 'mcpLazy' | 'desktop' | 'phone' | 'builtin' };

/** Who offers a tool. */
export function toolKindOf(name: string, detail = ''): ToolKind {
  const separator = detail.indexOf(' · ', 1);
  const server =
    name.startsWith('mcp__') && separator > 0 ? detail.slice(0, separator) : /^mcp__(.+?)__./.exec(name)?.[1];
  if (server) return { kind: 'mcp', server };
  if (name === 'mcp_describe' || name === 'mcp_call') return { kind: 'mcpLazy' };
  if (name.startsWith('desktop_')) return { kind: 'desktop' };
  return { kind: name.startsWith('phone_') ? 'phone' : 'builtin' };
}

// A widget is a record on its tool call and a marker in the answer's text, at the call's `at`.

type Answer = Pick<ChatMessage, 'text' | 'tools'>;

/** What a call adds to the text of its answer. */
export const markerOf = ({ widget }: ToolCall): string => (widget ? `\n\n${widgetMarker(widget.id)}\n\n` : '');

export const findWidget = (messages: readonly ChatMessage[], id: string): WidgetRecord | undefined =>
  messages.flatMap(({ tools }) => tools).findLast(({ widget }) => widget?.id === id)?.widget;

/** What a widget tells of itself to keep. */
export interface WidgetReport {
  state?: unknown;
  h?: number;
}

/** The messages with the report on its widget's record; the same ones where that says nothing new. */
export function withWidgetReport(messages: ChatMessage[], id: string, report: WidgetReport): ChatMessage[] {
  const known = findWidget(messages, id);
  if (!known) return messages;
  const { state = known.state, h = known.h } = report;
  if (h === known.h && JSON.stringify(state) === JSON.stringify(known.state)) return messages;
  const index = messages.findLastIndex(({ tools }) => tools.some(({ widget }) => widget === known));
  const message = messages[index]!;
  const tools = message.tools.map((call) =>
    call.widget === known ? { ...call, widget: { ...known, state, h } } : call,
  );
  return messages.with(index, { ...message, tools });
}

/** Some providers number the calls of every reply anew, and two widgets must not share their state. */
export function unusedWidgetId(
  messages: readonly ChatMessage[],
  callId: string,
  isUsed = (_id: string): boolean => false,
): string {
  let id = widgetIdOf(callId);
  while (findWidget(messages, id) || isUsed(id)) id = widgetIdOf(id);
  return id;
}

/** Gives a `show_widget` call its finished record, which then holds the long arguments in the call's place. */
export function withWidget(call: ToolCall, args: unknown, id = widgetIdOf(call.id)): ToolCall {
  if (!isShowWidget(call.name)) return call;
  const widget = { ...widgetRecordOf(call.id, args), id };
  return { ...call, widget, ...(!widget.err && { args: { title: widget.title } }) };
}

/** A widget whose call failed is not drawn, though it may be valid: the model was told that it is not shown. */
export function withFailedWidget(call: ToolCall, reason: string): ToolCall {
  if (!call.widget) return call;
  const { v, id, title, fallback, err = reason } = call.widget;
  return { ...call, widget: { v, id, title, fallback, err } };
}

/** Puts a call in the place of its half-written self, or else at the end of the answer. */
export function placeCall({ text, tools }: Answer, call: ToolCall): Answer {
  const early = tools.find(({ id, widget }) => id === call.id && widget?.partial);
  if (early && text.includes(markerOf(early))) {
    // The user may have set something in the preview.
    const state = early.widget?.state;
    const widget = call.widget && { ...call.widget, ...(state !== undefined && { state }) };
    return { text, tools: tools.map((each) => (each === early ? { ...call, widget, at: early.at } : each)) };
  }
  const others = tools.filter((each) => each !== early);
  return { text: text + markerOf(call), tools: [...others, { ...call, at: text.length }] };
}

/** The half-written widgets of a broken reply go with it. */
export function withoutPartialWidgets({ text, tools }: Answer): Answer {
  const kept: ToolCall[] = [];
  let remaining = text;
  for (const call of tools) {
    const removed = text.length - remaining.length;
    if (call.widget?.partial) remaining = remaining.replace(markerOf(call), '');
    else kept.push(removed && call.at ? { ...call, at: call.at - removed } : call);
  }
  return { text: remaining, tools: kept };
}
