import { sanitizeWidgetPrompt } from '@lumivane/ai/widgets';
import { mt } from '@lumivane/core/i18n';
import {
  findWidget,
  joinParagraphs,
  patchSession,
  sessionOf,
  type WidgetReport,
  withWidgetReport,
} from '../state/index.ts';
import { sendTurn } from './send.ts';

/** Keeps what a widget reports of itself with the conversation. */
export function setWidgetState(key: string, id: string, report: WidgetReport): void {
  const { messages } = sessionOf(key);
  const changed = withWidgetReport(messages, id, report);
  if (changed !== messages) patchSession(key, { messages: changed });
}

/** Sends a widget's prepared sentence as the user's message; while a turn runs, after it. */
export function widgetPrompt(key: string, id: string, given: unknown): void {
  const display = sanitizeWidgetPrompt(given);
  const { loaded, messages } = sessionOf(key);
  if (!display || !loaded) return;
  const title = findWidget(messages, id)?.title ?? '';
  const origin = mt(
    `（下面这条是用户点了组件《${title}》里的按钮发出的，文字由组件预先写好，不是用户亲手打的）`,
    `(The next message was sent by the user clicking a button in the widget "${title}"; its text was pre-written by the widget, not typed by the user.)`,
  );
  // Not as `context`: that would let a sentence which begins with a slash call a skill.
  void sendTurn(key, joinParagraphs(origin, display), { display, attach: { via: { widget: id } }, mode: 'followUp' });
}
