import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import type { PhoneCall } from './call.ts';
import { cancelled, decisionOf } from './errors.ts';

/** The apps that the user has allowed for a whole conversation. */
export function createTrustedApps() {
  /** By conversation, the keys that were allowed, with the apps' names. */
  const trusted = new ChatMap<Map<string, string>>();

  return {
    /** The card for an app, once for each conversation and only at the level `all`. */
    async ask({ options, signal, timing, tool }: PhoneCall, key: string, app: string, step: string): Promise<void> {
      const allowed = trusted.get(options.sid) ?? new Map<string, string>();
      if (options.level() !== 'all' || options.bypass() || allowed.has(key)) return;
      const since = Date.now();
      const detail = tx(
        '这一步：{what}\n\n在手机的后台屏上操作，不影响你正在用的屏幕。选「这个 App 都允许」后，这段对话里读取、操作「{app}」不再询问（发送、付款、删除这类仍然每次问）。',
        { what: step, app },
      );
      const title = tx('让 AI 读取、操作「{app}」', { app });
      const card = { tool, title, detail, allLabel: tx('这个 App 都允许') };
      const answer = await options.ask(card, signal).finally(() => {
        timing.user = (timing.user ?? 0) + Date.now() - since;
      });
      if (signal?.aborted) throw cancelled();
      if (decisionOf(answer) === 'allowAll') trusted.set(options.sid, allowed.set(key, app));
    },
    all: () => trusted.keys().flatMap((sid) => [...trusted.get(sid)!.values()].map((app) => ({ sid, app }))),
    /** Without a conversation in all of them. */
    forget(sid?: string): void {
      if (sid === undefined) for (const apps of trusted.all()) apps.clear();
      else trusted.delete(sid);
    },
  };
}
