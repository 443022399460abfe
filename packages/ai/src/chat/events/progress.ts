import { tx } from '@lumivane/core/i18n';
import { isShowWidget, partialWidgetRecord, SHOW_WIDGET } from '../../widgets/index.ts';
import { questionFrom } from '../file.ts';
import {
  finishAnswer,
  isEmptyAnswer,
  joinParagraphs,
  openAnswer,
  withAssistantMessage,
  withToolCall,
} from '../messages.ts';
import {
  applyToolOutput,
  placeCall,
  startedCall,
  unusedWidgetId,
  withFailedWidget,
  withWidget,
} from '../tool-calls.ts';
import type { ChatMessage, ChatSession, QueueItem, ToolCall, TurnNotes } from '../types.ts';
import type { EventKinds, Plan } from './kinds.ts';

const halfWritten = (messages: ChatMessage[], id: string) =>
  messages.at(-1)?.tools.find((call) => call.id === id && call.widget?.partial)?.widget;

const widgetIdFor = (messages: ChatMessage[], id: string, { isWidgetUsed }: TurnNotes) =>
  halfWritten(messages, id)?.id ?? unusedWidgetId(messages, id, isWidgetUsed);

/** Claude Code tells of a call before it sends the last piece of its arguments. */
const hasStarted = (messages: ChatMessage[], id: string) =>
  messages.at(-1)?.tools.some((call) => call.id === id && call.status === 'run' && !call.widget?.partial);

function withLines({ extensions = {} }: ChatSession, key: string, lines: string[]): Plan {
  if (lines.length > 0) return { extensions: { ...extensions, [key]: lines } };
  const { [key]: gone, ...others } = extensions;
  return gone ? { extensions: others } : {};
}

/** Tool calls, messages that enter a turn, its end, and what Dudor's extensions show. */
export const progressKinds: EventKinds = {
  widget_delta: {
    inTurn({ messages }, { id, args }, turn) {
      const record = partialWidgetRecord(id, args);
      if (!record || hasStarted(messages, id)) return {};
      // A preview stays while the newest arguments happen to yield none.
      const spec = record.err ? undefined : (record.spec ?? halfWritten(messages, id)?.spec);
      const widget = { ...record, spec, id: widgetIdFor(messages, id, turn) };
      const call: ToolCall = { id, name: SHOW_WIDGET, status: 'run', detail: record.title, widget };
      return { messages: withAssistantMessage(messages, (answer) => placeCall(answer, call)) };
    },
  },
  tool_start: {
    inTurn({ messages }, { id, name, args }, turn) {
      const { request } = turn;
      const started = { ...startedCall(id, name, args), t: request && { model: request.ms, ttft: request.ttft } };
      const call = isShowWidget(name) ? withWidget(started, args, widgetIdFor(messages, id, turn)) : started;
      return {
        messages: withAssistantMessage(messages, (answer) => placeCall(answer, call)),
        turn: { request: undefined },
      };
    },
  },
  tool_end: {
    inTurn({ messages }, event, _turn) {
      const { ms, ui } = event;
      const user = Math.min(event.user ?? 0, ms ?? 0);
      // The verdict on a plan reaches a shell as a refusal, even an approval.
      const isVerdict = event.name === 'plan_done' && messages.at(-1)?.plans !== undefined;
      // The chip of a call that was refused or cut short goes on saying what it was.
      const isCut = event.isError && [tx('已中止'), tx('已拒绝'), tx('没有完成')].includes(event.detail ?? '');
      return {
        messages: withToolCall(messages, event.id, (call) => ({
          ...applyToolOutput(event.isError ? withFailedWidget(call, event.output || tx('组件无法显示')) : call, {
            ...event,
            ...(isCut && { output: event.output ?? joinParagraphs(call.kvr?.live, event.detail) }),
          }),
          status: event.isError && !isVerdict ? 'err' : 'ok',
          detail: (isCut && call.detail) || (event.detail ?? call.detail),
          ...(ms !== undefined && {
            ms,
            t: { ...call.t, tool: ms - user, ...(user > 0 && { user }), ...(ui && { ui }) },
          }),
        })),
      };
    },
  },
  injected: {
    inTurn({ messages, queued }, { id, steer, item: missed }) {
      const item = queued.find((each) => each.id === id) ?? (missed as QueueItem | undefined);
      if (messages.some(({ cp }) => cp === id)) return { queued: queued.filter((each) => each !== item) };
      if (!item) return {};
      const question = { ...questionFrom({ ...item, sent: item.send }, id), ...(steer && { steered: true }) };
      const last = messages.at(-1);
      let earlier = messages;
      if (last?.role === 'assistant') {
        earlier = isEmptyAnswer(last) && !last.think ? messages.slice(0, -1) : messages.with(-1, finishAnswer(last));
      }
      return {
        messages: [...earlier, question, { ...openAnswer(), follow: true }],
        queued: queued.filter((each) => each !== item),
      };
    },
  },
  auto: {
    inTurn({ autoRun, auto }, { run }) {
      // A page that was loaded meanwhile doesn't know what it had switched on.
      if (!autoRun && run.state === 'running') return { autoRun: run, auto: true };
      // The song is done: what the user says next is about changes to it.
      return { autoRun: run, auto: run.complete ? undefined : auto };
    },
  },
  perm: { anyTime: (_, { perm }) => ({ perm }) },
  project: { anyTime: (_, { project }) => ({ project }) },
  // The hub names its background tasks again if they run on.
  done: { anyTime: ({ bg }) => (bg ? { bg: undefined } : {}) },

  unsent: {
    inTurn({ messages }) {
      const question = messages.findLast(({ role }) => role === 'user');
      return { messages: messages.map((each) => (each === question ? { ...each, unsent: true } : each)) };
    },
  },
  ext_notify: { anyTime: (_, { text }) => ({ next: { do: 'notify', text } }) },
  ext_editor: { anyTime: (_, { text }) => ({ restore: text }) },
  ext_status: { anyTime: (session, { key, text }) => withLines(session, `status ${key}`, text ? [text] : []) },
  ext_widget: { anyTime: (session, { key, lines }) => withLines(session, `widget ${key}`, lines) },
};
