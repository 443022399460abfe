// Subagents and workflow runs outlive their turn, and may outlive the page that showed them.
import type { EventKinds } from '../events/kinds.ts';
import { applySubEvent, endedSub, interruptedText } from '../events/subagents.ts';
import { withToolCall } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { patchSession, sessionOf, useChatStore } from '../state/store.ts';
import { onChatLoaded, onChatRewound, onTurnEnd, registerSendContext, runHooks } from './hooks.ts';
import { isHubChat } from './hub-turn.ts';
import { callsOf, clearDelivered, deliverReport, missedReports, resendReports } from './reports.ts';
import { saveBeforeClosing, saveChatSoon } from './save.ts';
import { applyWorkflowEvent, refreshWorkflows } from './workflows.ts';

export const delegationKinds: EventKinds = {
  sub: {
    anyTime: ({ messages }, { parent, ev }) => ({
      messages: withToolCall(messages, parent, (call) => ({
        ...call,
        sub: applySubEvent(call.sub ?? { tools: [] }, ev),
      })),
      effect(key) {
        saveBeforeClosing(key);
        saveChatSoon(key);
      },
    }),
  },
  sub_done: { anyTime: (_, report) => ({ effect: (key) => deliverReport(key, report) }) },
  wf: { anyTime: (_, { parent, run, ev }) => ({ effect: (key) => applyWorkflowEvent(key, parent, run, ev) }) },
};

/** Ends the cards of subagents that were saved as running and run no more. */
async function refreshSubagents(key: string): Promise<void> {
  const saved = callsOf(key).filter(({ sub }) => sub?.running);
  if (saved.length === 0) return;
  const session = sessionOf(key);
  // A shell's subagents live as long as its turn, unless it lists them as background tasks.
  if (isHubChat(session) && session.running) return;
  const subs = isHubChat(session)
    ? (session.bg ?? []).map(({ id }) => id)
    : (await platform().agent.delegated(key)).subs;
  for (const { id } of saved.filter((call) => !subs.includes(call.id))) {
    const messages = withToolCall(sessionOf(key).messages, id, (call) => {
      if (!call.sub?.running) return call;
      const sub = endedSub(call.sub);
      // A call in the foreground knows by itself whether its subagent came to an end.
      return { ...call, sub: sub.bg || call.status === 'err' ? { ...sub, error: interruptedText() } : sub };
    });
    patchSession(key, { messages });
  }
}

/** Work whose card a rewind has taken away could be neither watched nor stopped. */
async function stopOrphans(key: string): Promise<void> {
  const { agent } = platform();
  const { subs, runs } = await agent.delegated(key);
  const kept = new Set(callsOf(key).flatMap(({ id, wf }) => [id, wf?.run]));
  await Promise.all([
    ...subs.filter((call) => !kept.has(call)).map((call) => agent.stopSub(key, call)),
    ...runs.filter((run) => !kept.has(run)).map((run) => agent.workflowStop(run)),
  ]);
}

export function followDelegations(): void {
  const refreshes = [refreshSubagents, refreshWorkflows, resendReports];
  for (const refresh of refreshes) onChatLoaded(refresh);
  onChatRewound(stopOrphans);
  onTurnEnd(clearDelivered);
  registerSendContext(missedReports);
  for (const [key, { loaded }] of Object.entries(useChatStore.getState().sessions))
    if (loaded) void runHooks(refreshes, key);
}
