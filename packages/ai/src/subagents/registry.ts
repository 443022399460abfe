import type { RunMetrics } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt } from '@lumivane/core/i18n';
import { type ImageBlock, userMessage } from '../messages/index.ts';
import type { Subagent, Worktree } from './subagent.ts';

/** A subagent that a `task` call started. */
export interface Task {
  id: string;
  /** Id of that call. */
  parent: string;
  title: string;
  kind: string;
  background: boolean;
  subagent: Subagent;
  worktree: Worktree | null;
  /** Present while it runs. */
  running?: { stop: AbortController; report: Promise<unknown> };
  /** Ids of the interjections that were passed on to it. */
  relayed: Set<string>;
}

interface Conversation {
  /** Those in the foreground while they run; those in the background for good, so that they can be continued. */
  tasks: Map<string, Task>;
  finishedRuns: RunMetrics[];
}

/** By wire session id. */
const conversations = new ChatMap<Conversation>();

export function subsOf(sessionId: string): Conversation {
  const conversation = conversations.get(sessionId) ?? { tasks: new Map(), finishedRuns: [] };
  conversations.set(sessionId, conversation);
  return conversation;
}

const atWork = ({ tasks }: Conversation) => [...tasks.values()].filter((task) => task.running);

const running = (sessionId: string) => {
  const conversation = conversations.get(sessionId);
  return conversation ? atWork(conversation) : [];
};

const inForeground = (sessionId: string) => running(sessionId).filter((task) => !task.background);

/** The ids of the calls whose subagents are at work. */
export const runningSubs = (sessionId: string): string[] => running(sessionId).map((task) => task.parent);

/** Over all conversations. */
export const backgroundSubCount = (): number =>
  conversations
    .all()
    .flatMap(atWork)
    .filter((task) => task.background).length;

/** False when the subagent of that call does not run. */
export function stopSub(sessionId: string, call: string): boolean {
  const task = running(sessionId).findLast(({ parent }) => parent === call);
  task?.running?.stop.abort();
  return task !== undefined;
}

/** Once this resolves, none of the conversation's subagents changes anything any more. */
export async function stopSubs(sessionId: string): Promise<void> {
  const runs = running(sessionId).flatMap((task) => task.running ?? []);
  for (const { stop } of runs) stop.abort();
  await Promise.allSettled(runs.map(({ report }) => report));
}

/** Stops all subagents of a conversation and forgets them. */
export function forgetSubs(sessionId: string): void {
  for (const task of running(sessionId)) task.running?.stop.abort();
  conversations.delete(sessionId);
}

/** The metrics of the runs that have ended since the last call. */
export const takeSubRuns = (sessionId: string): RunMetrics[] =>
  conversations.get(sessionId)?.finishedRuns.splice(0) ?? [];

const redirect = ({ subagent }: Task, id: string, text: string, images: readonly ImageBlock[] = []) =>
  subagent.loop.steer(id, userMessage(text, images, { relay: true }), 'steer', true);

/** Passes the user's interjection on to the subagents that the main agent waits for. Gives how many it reached. */
export function relayToSubs(sessionId: string, text: string, images: readonly ImageBlock[], id: string): number {
  const lead = mt(
    '［用户刚对主 agent 说的话，转给你：和你手上的事有关就照着调整，无关就接着做，不用回答它］',
    '[What the user just said to the main agent, passed on to you: if it bears on your job, adjust accordingly; if not, keep going. No need to answer it]',
  );
  const reached = inForeground(sessionId).filter((task) => {
    const seesImages = task.subagent.loop.agent.state.model.input.includes('image');
    return redirect(task, id, `${lead}\n${text}`, seesImages ? images : []);
  });
  for (const task of reached) task.relayed.add(id);
  return reached.length;
}

/** Takes a relayed interjection back. Gives how many subagents had read it already, and were told to ignore it. */
export function withdrawRelay(sessionId: string, id: string): number {
  const notice = mt(
    '［用户撤回了刚才转给你的那句话：别照它做；已经照它做了的，在报告里说明］',
    '[The user withdrew the message just passed on to you: do not act on it; if you already did, say so in your report]',
  );
  return inForeground(sessionId).filter(
    (task) => task.relayed.delete(id) && !task.subagent.loop.unqueue(id) && redirect(task, `${id}:withdrawn`, notice),
  ).length;
}
