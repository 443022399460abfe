/*
 * Writes what widgets report into the conversation's messages and turns their button clicks into
 * user messages. A changed report replaces the widget with a patched copy and schedules a delayed
 * save, while a click goes straight to `sendTurn`.
 */
import { sanitizeWidgetPrompt } from '@lumivane/ai/widgets';
import { mt } from '@lumivane/core/i18n';
import { saveBeforeClosing, saveChat } from '../files/save.ts';
import { patchSession, sessionOf } from '../model/store.ts';
import { findWidget } from '../model/widgets.ts';
import { joinParagraphs } from '../sending/outgoing.ts';
import { sendTurn } from '../sending/send.ts';

const SAVE_PAUSE = 800;

const saveTimers = new Map<string, ReturnType<typeof setTimeout>>();

function saveAfterPause(key: string): void {
  // The window is told before the timer starts, so that closing during the pause can still save.
  // Later reports restart the pause: at 0, 500 and 1000 ms they lead to one save at 1800.
  saveBeforeClosing(key);
  clearTimeout(saveTimers.get(key));
  const save = () => {
    saveTimers.delete(key);
    void saveChat(key);
  };
  saveTimers.set(key, setTimeout(save, SAVE_PAUSE));
}

/** Keeps what a widget reports of itself with the conversation. */
export function setWidgetState(key: string, id: string, report: { state?: unknown; h?: number }): void {
  const { messages } = sessionOf(key);
  const known = findWidget(messages, id);
  if (!known) return;
  // An omitted part keeps its known value, so a report of height alone leaves the state as it was.
  const { state = known.state, h = known.h } = report;
  if (h === known.h && JSON.stringify(state) === JSON.stringify(known.state)) return;
  // Found by identity, so `findWidget` has to return the very object that the messages hold.
  const index = messages.findLastIndex(({ tools }) => tools.some(({ widget }) => widget === known));
  const message = messages[index]!;
  const tools = message.tools.map((call) =>
    call.widget === known ? { ...call, widget: { ...known, state, h } } : call,
  );
  patchSession(key, { messages: messages.with(index, { ...message, tools }) });
  saveAfterPause(key);
}

/** Sends a widget's prepared sentence as the user's message; while a turn runs, after it. */
export function widgetPrompt(key: string, id: string, given: unknown): void {
  const display = sanitizeWidgetPrompt(given);
  const { loaded, messages } = sessionOf(key);
  // Nothing is sent when sanitizing leaves no text or the conversation isn't loaded.
  if (!display || !loaded) return;
  const title = findWidget(messages, id)?.title ?? '';
  const origin = mt(
    `（下面这条是用户点了组件《${title}》里的按钮发出的，文字由组件预先写好，不是用户亲手打的）`,
    `(The next message was sent by the user clicking a button in the widget "${title}"; its text was pre-written by the widget, not typed by the user.)`,
  );
  // Not as `context`: that would let a sentence which begins with a slash call a skill.
  void sendTurn(key, joinParagraphs(origin, display), { display, attach: { via: { widget: id } }, mode: 'followUp' });
}
