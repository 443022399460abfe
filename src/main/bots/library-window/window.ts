import type { LibraryReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow, Sender } from '@lumivane/runtime';
import { sendTo } from '../../channels/index.ts';

const IDLE_MS = 120_000;
const START_MS = 60_000;
const ABORT_GRACE_MS = 30_000;
/** So many conversations go on with what they knew; the others read again. Each run of a routine is a new one. */
const MOST_REMEMBERED = 50;

const closedReply = (): LibraryReply => ({
  ok: false,
  error: mt('书库窗口关了', 'The library window closed'),
  items: null,
});
const stopped = () => new Error(mt('已停止', 'Stopped'));

interface Open {
  window: AppWindow;
  ready: Promise<void>;
  settle(error?: Error): void;
}

interface Caller {
  /** The window that it called last. */
  window?: number;
  /** What it has learned of cards, which no later window could tell. */
  known: Record<string, string>;
}

/** The hidden window that has the library open for the bots. It opens with the first call and closes when idle. */
export function createLibraryWindow(openWindow: () => AppWindow) {
  const waiting = new Map<number, (reply: LibraryReply) => void>();
  /** By conversation, the latest last. */
  const callers = new Map<string, Caller>();
  let current: Open | undefined;
  let idle: NodeJS.Timeout | undefined;
  let last = 0;

  function forget(open: Open): void {
    if (current !== open) return;
    clearTimeout(idle);
    current = undefined;
    open.settle(new Error(closedReply().error));
    for (const answer of [...waiting.values()]) answer(closedReply());
  }

  function close(open = current): void {
    if (!open) return;
    forget(open);
    if (!open.window.isDestroyed()) open.window.destroy();
  }

  function closeWhenIdle(): void {
    clearTimeout(idle);
    idle = setTimeout(() => (waiting.size > 0 ? closeWhenIdle() : close()), IDLE_MS).unref();
  }

  function start(): Open {
    const window = openWindow();
    const { promise: ready, resolve, reject } = Promise.withResolvers<void>();
    const late = setTimeout(() => {
      open.settle(new Error(mt('书库窗口打不开', 'The library window did not open')));
      close(open);
    }, START_MS).unref();
    const open: Open = {
      window,
      ready,
      settle(error) {
        clearTimeout(late);
        if (error) reject(error);
        else resolve();
      },
    };
    ready.catch(() => {});
    window.on('closed', () => forget(open));
    window.on('crashed', () => close(open));
    current = open;
    return open;
  }

  return {
    close: () => close(),
    isOurs: ({ page }: Pick<Sender, 'page'>): boolean => current?.window.id === page,

    async open(): Promise<void> {
      closeWhenIdle();
      await (current ?? start()).ready;
    },

    /** Runs a tool there for a bot's conversation. A stopped call fails once the page is done with it, so that no two overlap. */
    async run(
      tool: string,
      args: Record<string, unknown>,
      { session, hasReadCards, signal }: { session: string; hasReadCards?: boolean; signal?: AbortSignal },
    ): Promise<LibraryReply> {
      if (signal?.aborted) throw stopped();
      if (!current) return closedReply();
      last += 1;
      const call = last;
      const { promise: reply, resolve } = Promise.withResolvers<LibraryReply>();
      waiting.set(call, (answer) => {
        waiting.delete(call);
        resolve(answer);
      });
      const { id } = current.window;
      const caller: Caller = callers.get(session) ?? { window: hasReadCards ? undefined : id, known: {} };
      callers.delete(session);
      callers.set(session, caller);
      if (callers.size > MOST_REMEMBERED) callers.delete(callers.keys().next().value!);
      sendTo(current.window, 'bot:app-tool', call, tool, args, session, caller.window === id ? null : caller.known);
      caller.window = id;
      let grace: NodeJS.Timeout | undefined;
      const stop = () => {
        grace = setTimeout(close, ABORT_GRACE_MS);
      };
      signal?.addEventListener('abort', stop, { once: true });
      try {
        const answer = await reply;
        Object.assign(caller.known, answer.known);
        if (signal?.aborted) throw stopped();
        return answer;
      } finally {
        clearTimeout(grace);
        signal?.removeEventListener('abort', stop);
      }
    },

    ready(sender: Sender): void {
      if (current?.window.id === sender.page) current.settle();
    },
    done({ page }: Sender, call: number, reply: LibraryReply): void {
      if (current?.window.id === page) waiting.get(call)?.(reply);
    },
  };
}
