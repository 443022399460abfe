/*
 * The `browser_` tools. The window's page finds and shows the tabs, the page driver acts, and the user is asked here.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { Message } from '@lumivane/ai/messages';
import { BROWSER_TOOL_DECLS } from '@lumivane/ai/page-scripts';
import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { isBrowserContents } from '../../browser/index.ts';
import { approveCall, argumentsText } from '../../guard/index.ts';
import { viewOf } from '../../guests/index.ts';
import type { PageArgs, PageHooks, PageTab } from '../../page-driver/index.ts';
import { admitAddress, admitArrival, forgetAddresses, noteLinks, ownSite, siteOf } from './addresses.ts';
import { forgetSites, permitFor } from './permit.ts';

export { noteFound, noteLinks } from './addresses.ts';

export function forgetBrowserTrust(sid: string): void {
  forgetSites(sid);
  forgetAddresses(sid);
}

/** Has the conversation's window run one operation on its tabs. */
export type PageBridge = (operation: string, args: object, signal?: AbortSignal) => Promise<ToolReply>;

function parsed({ ok, text, error }: ToolReply, failure: string, empty = '{}') {
  if (!ok) throw new Error(error || failure);
  return JSON.parse(text || empty);
}

function withGuest({ id, wc, mine }: { id: string; wc: number; mine?: boolean }, missing: string) {
  const guest = viewOf(wc)?.guest;
  if (!guest || guest.isDestroyed()) throw new Error(missing);
  if (!isBrowserContents(guest))
    throw new Error(mt('这个标签页不是内置浏览器的', 'This tab is not part of the built-in browser'));
  return { id, wc: guest, mine: Boolean(mine) };
}

/** Milliseconds. */
const PATIENCE = 5000;
const LINKS = '[...document.links].slice(0, 3000).map(({ href }) => String(href))';

/** `bypass` is asked at every action. */
export function browserTools(
  window: AppWindow,
  sid: string,
  bridge: PageBridge,
  bypass = () => false,
  history?: () => readonly Message[] | undefined,
): AgentTool[] {
  /** The tabs that the running call is about, with the site on which the user had one of their own. */
  const visited: { tab: PageTab; site?: string }[] = [];
  const noted = (tab: PageTab): PageTab => {
    visited.push({ tab, ...(!tab.mine && { site: ownSite(sid, tab.wc.state.url) }) });
    return tab;
  };
  async function admitArrivals(signal?: AbortSignal): Promise<void> {
    for (const { tab, site } of visited) {
      if (tab.wc.isDestroyed()) continue;
      const { url } = tab.wc.state;
      if (siteOf(url) !== site) await admitArrival(sid, url, signal);
    }
  }
  /** Where the pages lead that the model has just read. */
  let linksNoted: Promise<unknown> = Promise.resolve();
  async function noteLinksOf({ wc }: PageTab): Promise<void> {
    const { url } = wc.state;
    // A page that hangs or shows a dialog answers nobody.
    const links = viewOf(wc.id)?.dialog()
      ? []
      : await Promise.race([wc.evaluate(LINKS, { world: 'agent' }).catch(() => []), sleep(PATIENCE, [])]);
    noteLinks(sid, url, links as string[]);
  }
  const hooks: PageHooks = {
    async resolve(tab, signal) {
      const show = async (allowed?: true) =>
        parsed(
          await bridge('__browser_show', { tab, allowed }, signal),
          mt('内置浏览器没有准备好', 'The built-in browser is not ready'),
        );
      let shown = await show();
      if (shown.hidden) {
        await admitArrival(sid, shown.hidden, signal);
        shown = await show(true);
      }
      return noted(withGuest(shown, mt('这个标签页已经关了', 'This tab has been closed')));
    },
    list: async (signal) =>
      parsed(await bridge('__browser_tabs', {}, signal), mt('读不到标签页', 'Cannot read tabs'), '[]'),
    async open(url, newTab, signal) {
      await linksNoted;
      await admitAddress(sid, url, signal, history?.());
      const opened = parsed(await bridge('__browser_open', { url, newTab }, signal), mt('打不开', 'Cannot open'));
      return noted(withGuest({ ...opened, mine: true }, mt('标签页没有准备好', 'The tab is not ready')));
    },
    permit: permitFor(window, sid, bypass),
    // In its own world a page could lie about what lies under a click, or about which field has the focus.
    exec: (guest, code) => guest.evaluate(code, { world: 'agent', userGesture: true }),
    dialog: ({ id }) => viewOf(id)?.dialog(),
  };
  return BROWSER_TOOL_DECLS().map((declaration) => ({
    ...declaration,
    executionMode: 'sequential',
    async execute(_, args, signal) {
      const input = (args ?? {}) as PageArgs;
      const card = { tool: declaration.name, title: declaration.label, detail: argumentsText(input) };
      await approveCall(sid, { tool: declaration.name, input }, card, signal);
      const { pageDriver } = await import('../../page-driver/index.ts');
      visited.length = 0;
      // Errors tell what a page holds, too.
      const out = await pageDriver(hooks)
        .run[declaration.name](input, signal)
        .catch(async (error) => {
          if (!signal?.aborted) await admitArrivals(signal);
          throw error;
        });
      await admitArrivals(signal);
      linksNoted = Promise.all(visited.filter(({ tab }) => !tab.wc.isDestroyed()).map(({ tab }) => noteLinksOf(tab)));
      if (typeof out === 'string') return { content: [{ type: 'text', text: out }], details: {} };
      const picture = { type: 'image' as const, data: out.image, mimeType: out.mime };
      return { content: [{ type: 'text', text: out.text }, picture], details: {} };
    },
  }));
}
