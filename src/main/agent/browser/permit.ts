/*
 * Decides whether a step on a page needs a card, and shows it. Without a `why`, consent can be
 * kept for the host during the conversation; with one, only `bypass` spares the user the question.
 * The result is false when nothing was asked and true once a card has been answered.
 */
import { allowedBy, reasonText } from '@lumivane/ai/guard';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { askStep } from '../../guard/index.ts';
import type { PageHooks } from '../../page-driver/index.ts';

/** By conversation, the sites on which it may click and type unasked. */
const trusted = new ChatMap<Set<string>>();

export const forgetSites = (sid: string): void => void trusted.delete(sid);

/** Asks once for each site, and every time for what looks irreversible. */
export const permitFor =
  (window: AppWindow, sid: string, bypass: () => boolean): PageHooks['permit'] =>
  async ({ state: { title, url } }, what, why, signal, details = []) => {
    // The port belongs to the host, so `localhost:3000` and `localhost:4000` are allowed
    // separately. An address without a host, such as `about:blank`, stands for itself.
    const host = URL.parse(url)?.host || url;
    if (bypass() || (!why && trusted.get(sid)?.has(host))) return false;
    const words = { host, what, title: title.slice(0, 200), url: url.slice(0, 500) };
    const texts = why
      ? {
          title: tx('可能是提交 / 发送 / 付款：在 {host} 上{what}', words),
          detail: tx('{why}\n每次都要你确认。\n页面：{title}\n{url}', { ...words, why: reasonText(why) }),
          allLabel: null,
        }
      : {
          title: tx('让 AI 在 {host} 上点击、输入', words),
          detail: tx(
            '这一步：{what}\n页面：{title}\n{url}\n\n选「这个网站都允许」后，这段对话里在 {host} 上的点击、输入不再询问（提交、发送、付款仍然每次问）。',
            words,
          ),
          allLabel: tx('这个网站都允许'),
        };
    const detail = [texts.detail, ...(details.length > 0 ? ['', ...details] : [])].join('\n');
    const card = { tool: 'browser', always: true, ...texts, detail };
    const decision = allowedBy(await askStep(window, sid, card, signal));
    // Any other decision leaves the set as it is, so the next step on this host asks again.
    if (decision === 'allowAll' && !why) trusted.set(sid, (trusted.get(sid) ?? new Set<string>()).add(host));
    return true;
  };
