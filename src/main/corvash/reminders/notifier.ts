// When to remind the user of a chat that nobody looks at: on the computer at once, on the phone after a wait.
const RECHECK_MS = 60_000;
/** The end of a shorter turn is no news, unless it failed. */
const LONG_TURN_MS = 15_000;

export interface Note {
  kind: 'wait' | 'done' | 'failed';
  sid: string;
  count?: number;
}

export interface NotifierOpts {
  /** How long a card stays unanswered before a push. */
  waitMs?: number;
  /** Chats that fall due within this time share one push. */
  mergeMs?: number;
  /** How many cards of the chat wait. */
  waiting(sid: string): number;
  /** Whether somebody looks at the chat. */
  front(sid: string): boolean;
  /** `sid` comes only when one chat is concerned. */
  push(count: number, sid?: string): unknown;
  /** Whether somebody looks at any window of the computer. */
  desktopFront(): boolean;
  desktop(note: Note): void;
  /** Gives the function that cancels. */
  after?(ms: number, action: () => void): () => void;
  log?(message: string): void;
}

function afterTimeout(ms: number, action: () => void): () => void {
  const timer = setTimeout(action, ms).unref();
  return () => clearTimeout(timer);
}

/** From a chat's first card until none waits. It brings one notification and one push at most. */
interface Episode {
  cancel?(): void;
  desked?: boolean;
  pushed?: boolean;
}

export function createNotifier(opts: NotifierOpts) {
  const { waitMs = 180_000, mergeMs = 5000, after = afterTimeout, waiting, front } = opts;
  const episodes = new Map<string, Episode>();
  const due = new Map<string, Episode>();
  let cancelMerge: (() => void) | undefined;

  async function flush(): Promise<void> {
    cancelMerge = undefined;
    const chats = [...due].filter(([sid, { pushed }]) => !pushed && waiting(sid) > 0 && !front(sid));
    due.clear();
    if (chats.length === 0) return;
    for (const [, episode] of chats) episode.pushed = true;
    const count = chats.reduce((sum, [sid]) => sum + waiting(sid), 0);
    await opts.push(count, chats.length === 1 ? chats[0]![0] : undefined);
  }

  function arm(sid: string, episode: Episode, ms: number): void {
    episode.cancel = after(ms, () => {
      episode.cancel = undefined;
      if (waiting(sid) === 0) return;
      if (front(sid)) return arm(sid, episode, Math.min(waitMs, RECHECK_MS));
      due.set(sid, episode);
      cancelMerge ??= after(mergeMs, () => void flush().catch(() => opts.log?.('push failed')));
    });
  }

  function forget(sid: string): void {
    episodes.get(sid)?.cancel?.();
    episodes.delete(sid);
    due.delete(sid);
  }

  return {
    forget,

    pending(sid: string): void {
      const episode = episodes.get(sid) ?? {};
      episodes.set(sid, episode);
      if (!episode.desked && !opts.desktopFront()) {
        episode.desked = true;
        opts.desktop({ kind: 'wait', sid, count: waiting(sid) });
      }
      if (!episode.pushed && !episode.cancel) arm(sid, episode, waitMs);
    },

    settled(sid: string): void {
      if (waiting(sid) === 0) forget(sid);
    },

    finished(sid: string, { failed, ms }: { failed: boolean; ms: number }): void {
      if ((failed || ms >= LONG_TURN_MS) && !opts.desktopFront())
        opts.desktop({ kind: failed ? 'failed' : 'done', sid });
    },

    stop(): void {
      for (const sid of episodes.keys()) forget(sid);
      cancelMerge?.();
      cancelMerge = undefined;
    },
  };
}
