// A report stays on its card until the conversation has it, so that no reload, stop or failed turn loses it.
import type { Report } from '@lumivane/core/channels';
import { endedSub, interruptedText } from '../events/subagents.ts';
import { platform } from '../state/platform.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { Outbox, ToolCall } from '../state/types.ts';
import { joinParagraphs } from './outgoing.ts';
import { saveChat, saveChatSoon } from './save.ts';
import { sendTurn } from './send.ts';

/** Those that are on their way as messages of their own. */
const sending = new Set<string>();

export const callsOf = (key: string): ToolCall[] => sessionOf(key).messages.flatMap(({ tools }) => tools);

const outboxOf = ({ wf, sub }: ToolCall) => (wf ?? sub)?.outbox;

const withOutbox = (call: ToolCall, outbox?: Outbox): ToolCall =>
  call.wf ? { ...call, wf: { ...call.wf, outbox } } : { ...call, sub: { tools: [], ...call.sub, outbox } };

const timesHeard = (key: string, text: string): number =>
  sessionOf(key).messages.filter(({ role, sent, unsent }) => role === 'user' && !unsent && sent?.includes(text)).length;

const hasArrived = (key: string, { text, earlier = 0 }: Outbox): boolean => timesHeard(key, text) > earlier;

function undelivered(key: string): Outbox[] {
  const { side, sideBase = 0, messages, queued } = sessionOf(key);
  const isOnItsWay = ({ text }: Outbox) => sending.has(text) || queued.some(({ send }) => send === text);
  // The reports that a side chat copied from its parent are the parent's to deliver.
  return messages
    .slice(side ? sideBase : 0)
    .flatMap(({ tools }) => tools.flatMap((call) => outboxOf(call) ?? []))
    .filter((outbox) => !hasArrived(key, outbox) && !isOnItsWay(outbox));
}

function changeCall(key: string, call: ToolCall, changed: ToolCall): void {
  const messages = sessionOf(key).messages.map((message) =>
    message.tools.includes(call)
      ? { ...message, tools: message.tools.with(message.tools.indexOf(call), changed) }
      : message,
  );
  patchSession(key, { messages });
  saveChatSoon(key);
}

async function send(key: string, { text, display }: Outbox): Promise<void> {
  sending.add(text);
  await sendTurn(key, text, { display, auto: true }).finally(() => sending.delete(text));
}

/** Forgets the reports that have entered the conversation. */
export function clearDelivered(key: string): void {
  for (const call of callsOf(key)) {
    const outbox = outboxOf(call);
    if (outbox && hasArrived(key, outbox)) changeCall(key, call, withOutbox(call));
  }
}

/** For a conversation that was read from its file. One turn takes them all. */
export function resendReports(key: string): void {
  clearDelivered(key);
  const waiting = undelivered(key);
  for (const outbox of sessionOf(key).running ? waiting : waiting.slice(0, 1)) void send(key, outbox);
}

/** What a stopped or failed turn has dropped starts no turn by itself, but goes along with the next message. */
export const missedReports = (key: string): string | undefined =>
  joinParagraphs(...undelivered(key).map(({ text }) => text)) || undefined;

/** The page may have missed the subagent's end, and have taken it for interrupted. */
function asFinished(call: ToolCall): ToolCall {
  if (call.wf || !call.sub) return call;
  const { error, ...sub } = endedSub(call.sub);
  return { ...call, sub: { ...sub, copy: undefined, ...(error !== interruptedText() && { error }) } };
}

export async function deliverReport(key: string, { id, parent, title, text }: Report): Promise<void> {
  const calls = callsOf(key);
  const started = calls.findLast((call) => call.id === parent);
  // A resumed run goes on with the card of its first attempt.
  const call = calls.find(({ wf }) => wf?.run !== undefined && wf.run === started?.args?.resume) ?? started;
  if (!call || call.reported !== id) {
    const outbox = { text, display: title, earlier: timesHeard(key, text) };
    if (call) changeCall(key, call, { ...withOutbox(asFinished(call), outbox), reported: id });
    void send(key, outbox);
  }
  if (await saveChat(key)) await platform().agent.reportSaved(id).catch(console.warn);
}
