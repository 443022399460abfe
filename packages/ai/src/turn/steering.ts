import type { Agent } from '@earendil-works/pi-agent-core';
import type { SteerMode } from '@lumivane/core/channels';
import type { Message, UserMessage } from '../messages/index.ts';

export interface Steering {
  /** Queues a message under an id, in place of one that waits under it. False when no run is active to take it. */
  add(id: string, message: UserMessage, mode: SteerMode): boolean;
  /** Whether an interjection waits; follow-ups and the loop's own reminders do not count. */
  pending(): boolean;
  /** The id of a queued message that has just entered the history. */
  injected(message: Message): string | undefined;
  /** False when the message no longer waits. */
  remove(id: string): boolean;
  clear(): void;
}

/** What is said to an agent while it works. All waiting interjections enter together, follow-ups one by one. */
export function createSteering(agent: Agent): Steering {
  const queued = new WeakMap<Message, { id: string; mode: SteerMode }>();
  /** What the run was given and nobody has taken back. */
  const given = new Set<string>();
  agent.steeringMode = 'all';

  /** The agent only shows the queue that comes next, so the follow-ups are seen once the other is empty. */
  function takeQueues() {
    agent.followUpMode = 'all';
    const next = agent.peekQueuedMessages();
    agent.clearSteeringQueue();
    const followUps = agent.peekQueuedMessages();
    agent.clearFollowUpQueue();
    agent.followUpMode = 'one-at-a-time';
    return { steers: next[0] === followUps[0] ? [] : next, followUps };
  }

  function remove(id: string): boolean {
    const { steers, followUps } = takeQueues();
    const stays = (message: Message) => queued.get(message)?.id !== id;
    for (const message of steers.filter(stays)) agent.steer(message);
    for (const message of followUps.filter(stays)) agent.followUp(message);
    const isRemoved = ![...steers, ...followUps].every(stays);
    if (isRemoved) given.delete(id);
    return isRemoved;
  }

  return {
    add(id, message, mode) {
      if (!agent.state.isStreaming || agent.signal?.aborted) return false;
      // A follow-up that becomes an interjection comes a second time, and several pages may bring the same message.
      if (!remove(id) && given.has(id)) return true;
      given.add(id);
      queued.set(message, { id, mode });
      agent[mode](message);
      return true;
    },
    pending: () => agent.peekQueuedMessages().some((message) => queued.get(message)?.mode === 'steer'),
    injected: (message) => queued.get(message)?.id,
    remove,
    clear() {
      given.clear();
      agent.clearAllQueues();
    },
  };
}
