// The event hub of this application: its targets are windows, and status, media and reminders listen in.
import type { AgentEvent, KvEvent } from '@lumivane/core/channels';
import { withSource } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { sendTo } from '../../channels/index.ts';
import { hearAgent } from '../../open-chats/index.ts';
import { realWindows } from '../../window-list/index.ts';
import type { Ask, GateCard, GateDecision } from '../adapter/index.ts';
import { createHub, createJournal, type Hub, runs } from '../events/index.ts';
import { hubPath } from '../folder/index.ts';
import { createMediaTracker } from '../media/index.ts';
import { asks } from '../questions/index.ts';
import { createReminders } from '../reminders/index.ts';
import { askGate, askQuestion } from './guard.ts';
import { ports } from './ports.ts';

export const journal = createJournal(hubPath('runs'));
export const media = createMediaTracker();
/** When each running request sent its first event. */
export const startedAt = new Map<string, number>();

export const sendEvent = (window: AppWindow, sid: string, event: KvEvent): void =>
  sendTo(window, 'agent:event', sid, (event.type === 'error' ? withSource(event) : event) as AgentEvent);

export const waitingCards = (sid: string): number => kvrHub.pendingCount(sid) + asks.count(sid);

export const reminders = createReminders({
  waiting: waitingCards,
  targets: (sid) => kvrHub.targets(sid),
  owner: (sid) => kvrHub.owner(sid),
  phone: () => ports.phone,
});

function tap(sid: string, event: KvEvent): void {
  hearAgent(kvrHub.owner(sid), sid, event as AgentEvent);
  runs.note(sid, event);
  media.note(sid, event);
  if (event.type === 'ask_user') reminders.pending(sid);
  else if (event.type === 'ask_done') reminders.settled(sid);
  else if (event.type === 'done') {
    const ms = Date.now() - (startedAt.get(sid) ?? Date.now());
    startedAt.delete(sid);
    reminders.finished(sid, { failed: !!runs.endOf(sid)?.failed, ms });
  }
}

export const kvrHub: Hub<AppWindow> = createHub<AppWindow>({
  journal,
  tap,
  // The owner's page follows the conversation, and needs no events unless it has asked for them.
  deliver: (window, sid, event) => kvrHub.isSubscribed(sid, window) && sendEvent(window, sid, event),
  alive: (window) => !window.isDestroyed(),
  onGone: (window, gone) => window.on('closed', gone),
  onPending: reminders.pending,
  onSettled: reminders.settled,
});

/** Null for a chat that is not the hub's, or whose owner has closed: the caller then shows its own card. */
export function corvashGate(sid: string, card: GateCard, signal?: AbortSignal): Promise<GateDecision> | null {
  if (!kvrHub.owner(sid)) return null;
  return kvrHub.fanout<GateDecision>(sid, (window, own) => askGate(window, sid, card, own), 'deny', signal);
}

export const askEverywhere = (sid: string, card: Ask, signal?: AbortSignal): Promise<string | null> =>
  kvrHub.fanout(sid, (window, own) => askQuestion(window, sid, card, own), null, signal, realWindows()[0]);
