import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';

export type CallWindow = Pick<AppWindow, 'id' | 'isDestroyed' | 'send' | 'on'>;

interface PendingCall {
  page: number;
  end(outcome: ToolReply | Error): void;
}

const stopped = () => new Error(mt('已停止', 'Stopped'));

const noWindow = () => new Error(mt('这段对话的窗口已经关闭了', "This conversation's window has been closed"));

const pageLost = () =>
  new Error(
    mt(
      '窗口在这次调用中途重新载入或关闭了，不知道有没有做完。先查看现在的状态，再决定要不要重做。',
      'The window was reloaded or closed during this call, which may or may not have taken effect. Check the current state before you repeat it.',
    ),
  );

/** Tool calls that wait for a page's reply. There is no time limit: a call ends with its reply, its turn or its page. */
export function createPageCalls() {
  const pendingCalls = new Map<number, PendingCall>();
  let callSeq = 0;

  return {
    runInRenderer(window: CallWindow, sid: string, tool: string, args: unknown, signal?: AbortSignal) {
      const id = ++callSeq;
      return new Promise<ToolReply>((resolve, reject) => {
        if (signal?.aborted) throw stopped();
        if (window.isDestroyed()) throw noWindow();
        window.send('agent:tool', sid, id, tool, args);
        // The rest is done while the page works.
        const stop = () => end(stopped());
        const lose = () => end(pageLost());
        const listeners = [window.on('closed', lose), window.on('crashed', lose)];
        function end(outcome: ToolReply | Error): void {
          pendingCalls.delete(id);
          signal?.removeEventListener('abort', stop);
          for (const remove of listeners) remove();
          if (outcome instanceof Error) reject(outcome);
          else resolve(outcome);
        }
        signal?.addEventListener('abort', stop);
        pendingCalls.set(id, { page: window.id, end });
      });
    },

    /** Takes the reply of the page that was asked, and of no other. */
    complete(page: number, id: number, reply: ToolReply): void {
      const call = pendingCalls.get(id);
      if (call?.page === page) call.end(reply ?? { ok: false });
    },

    /** Fails what an earlier load of the page was asked. */
    pageLoaded(page: number): void {
      for (const call of pendingCalls.values()) if (call.page === page) call.end(pageLost());
    },
  };
}
