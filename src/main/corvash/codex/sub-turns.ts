// An interrupt of the main thread leaves its sub-agents at work.
import type { Notification } from '../streams/index.ts';
import type { Call } from './protocol.ts';

export type SubTurns = ReturnType<typeof createSubTurns>;

export function createSubTurns(call: Call) {
  /** The running turn of each sub-agent's thread. */
  const running = new Map<string, string>();
  const commands = new Set<string>();
  let isHalted = false;

  const interrupt = (threadId: string, turnId: string) =>
    void call('turn/interrupt', { threadId, turnId }).catch(() => {});

  return {
    /** Takes a notification of a sub-agent's thread. */
    hear(thread: string, { method, params }: Notification): void {
      if (method === 'turn/completed') running.delete(thread);
      const item = Object(params.item);
      if (method === 'item/completed') commands.delete(item.id);
      else if (method === 'item/started' && item.type === 'commandExecution') commands.add(item.id);
      const { id } = Object(params.turn);
      if (method !== 'turn/started' || typeof id !== 'string') return;
      running.set(thread, id);
      if (isHalted) interrupt(thread, id);
    },
    /** Stops those that run, and any that begin before `release`. */
    halt(): void {
      isHalted = true;
      for (const [thread, turn] of running) interrupt(thread, turn);
    },
    release(): void {
      isHalted = false;
    },
    isHalted: () => isHalted,
    /** Whether a command of theirs is still running. */
    hasCommands: () => commands.size > 0,
  };
}
