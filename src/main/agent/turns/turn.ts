import type { AgentEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { broadcast, sendTo } from '../../channels/index.ts';

/** Marks a conversation as busy, on any engine, from the arrival of a prompt to its end. */
export interface Turn {
  sid: string;
  window: AppWindow;
  arrivedAt: number;
  /** Aborted by Stop, also while the turn is still being set up. */
  signal: AbortSignal;
  /** To the prompting window, or to all when that is gone. Nothing gets through once the turn has ended. */
  emit(event: AgentEvent): void;
  stop(): void;
  /** Frees the conversation and sends the turn's one `done`. */
  finish(): void;
  /** Frees the conversation without a word, for a turn that could not start. */
  withdraw(): void;
}

const turns = new Map<string, Turn>();

export const turnOf = (sid: string): Turn | undefined => turns.get(sid);

export function refuseWhileBusy(sid: string): void {
  if (turns.has(sid)) throw new Error(tx('上一条还在进行中'));
}

export function beginTurn(sid: string, window: AppWindow): Turn {
  refuseWhileBusy(sid);
  const stopping = new AbortController();
  const isCurrent = () => turns.get(sid) === turn;
  const release = () => isCurrent() && turns.delete(sid);
  const send = (event: AgentEvent) =>
    window.isDestroyed() ? broadcast('agent:event', sid, event) : sendTo(window, 'agent:event', sid, event);

  const turn: Turn = {
    sid,
    window,
    arrivedAt: Date.now(),
    signal: stopping.signal,
    emit(event) {
      if (isCurrent()) send(event);
    },
    stop: () => stopping.abort(),
    finish() {
      if (release()) send({ type: 'done' });
    },
    withdraw: release,
  };
  turns.set(sid, turn);
  return turn;
}
