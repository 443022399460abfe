// What the stages of a request share, and what outlives it.

import type { EgressSource, Harness, KvEvent, ResolvedCaps } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { isInside } from '../../workspace/index.ts';
import type { Img, Send, TurnCtl } from '../adapter/index.ts';
import { createDirLock } from '../settings/index.ts';
import type { Exit } from './exit.ts';
import type { CoreDeps, PromptOpts } from './ports.ts';

/** A message in the user's own words. The first one of a request has the empty id. */
export interface Queued {
  id: string;
  text: string;
  images?: Img[];
  /** Absent for an ordinary queued message; `steer` for an interjection that runs next. */
  src?: EgressSource;
}

/** A running request. Steering and Stop reach into it at each of its waits. */
export interface Live {
  opts: PromptOpts;
  /** The project's real path. */
  root: string;
  exit: Exit;
  /** Fired by Stop. */
  ac: AbortController;
  queue: Queued[];
  /** A new record for every turn. */
  ctl: TurnCtl;
  /** Known once the shell is detected. */
  caps?: ResolvedCaps;
  /** Known once the folder's trust is settled. */
  prep?(text: string): string;
  mcpRevoke?(): void;
  follow?: { ended: PromiseWithResolvers<void>; ran: boolean; yielded: boolean };
}

export const isStopped = (live: Live): boolean => live.ac.signal.aborted;

/** A chat's separate working copy lies inside its project, but shares no file with it. */
const copyOf = (root: string) => /^.*[\\/]\.lumivane[\\/]worktrees[\\/]kvr-[^\\/]+/s.exec(root)?.[0];

const areRelated = (a: string, b: string) => (isInside(a, b) || isInside(b, a)) && copyOf(a) === copyOf(b);

export type Chats = ReturnType<typeof createChats>;

/** The orchestrator's tables, by chat and in memory only. Roots are real paths. */
export function createChats({ seqBase }: Pick<CoreDeps, 'seqBase'>) {
  const running = new Map<string, Live>();
  /** In a fork, a rollback, a goal operation or a transfer. */
  const operating = new Set<string>();
  /** Whose continuation is giving way to a message of the user's. */
  const awaited = new Set<string>();
  const restores = new Map<string, string>();
  const fingerprints = new ChatMap<string>();
  const counters = new ChatMap<number>();
  const lastRuns = new ChatMap<{ root: string; harness: Harness; send: Send }>();

  return {
    ...{ running, operating, awaited, restores, fingerprints, lastRuns },
    configLock: createDirLock(),

    /** The only place where an event gets its number. */
    stamp(sid: string, event: KvEvent): KvEvent {
      const seq = (counters.get(sid) ?? seqBase?.(sid) ?? 0) + 1;
      counters.set(sid, seq);
      return { ...event, seq };
    },

    isBusy: (sid: string): boolean => running.has(sid) || operating.has(sid),
    isRestoring: (root: string): boolean => restores.values().some((held) => areRelated(held, root)),
    othersAt: (root: string, sid: string): Live[] =>
      [...running.values()].filter((live) => live.opts.sid !== sid && areRelated(live.root, root)),

    forget(sid: string): void {
      for (const table of [counters, lastRuns, fingerprints]) table.delete(sid);
    },
  };
}

export interface Core {
  deps: CoreDeps;
  chats: Chats;
}

/** Calls a turn's handle now, or as soon as an adapter that is still starting sets it. */
export function callHandle(ctl: TurnCtl, name: 'abort' | 'yield'): void {
  if (ctl[name]) {
    ctl[name]();
    return;
  }
  Object.defineProperty(ctl, name, {
    configurable: true,
    set(value?: () => void) {
      Object.defineProperty(ctl, name, { value, writable: true, enumerable: true });
      queueMicrotask(() => callHandle(ctl, name));
    },
  });
}

/** Resolves to nothing as soon as the signal fires. The promise settles in the background, and its failure is lost. */
export function untilAbort<T>(promise: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    const giveUp = () => resolve(undefined);
    if (signal.aborted) giveUp();
    else signal.addEventListener('abort', giveUp, { once: true });
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}
