import { mt, tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { activeTab, type BrowserTab, tabById, useTabs } from './store.ts';
import { activateTab, loadInTab, openTab, pageOf, paneLinks } from './tabs.ts';

export interface PageTabEntry {
  id: string;
  title: string;
  url: string;
  active: boolean;
  mine: boolean;
}

const MOST_OTHER_TABS = 12;
const LONGEST_SELECTION = 2000;

/** Of a conversation's tabs, the one it opened last. */
const latest = new Map<string, string>();

/** By conversation, the tabs that were open when it was last told what the browser shows. */
const told = new Map<string, ReadonlySet<string>>();

const isInBrowser = () => useAppStore.getState().mode === 'browser';

const ownTab = (key: string) =>
  tabById(latest.get(key) ?? '') ?? useTabs.getState().tabs.findLast(({ ai }) => ai === key);

/** Another conversation's tab is its own affair, unless the user is looking at it or has spoken beside it. */
function isHidden(tab: BrowserTab, key: string): boolean {
  if (tab.ai === key || told.get(key)?.has(tab.id) || (isInBrowser() && tab === activeTab())) return false;
  return tab.owner ? tab.owner !== paneLinks.ownerOf(key) : tab.ai !== undefined;
}

function display(key: string, id: string): Promise<number | null> {
  if (isInBrowser()) activateTab(id);
  else paneLinks.show(key, `tab:${id}`);
  return pageOf(id).ready();
}

/** The tabs that a conversation may see. */
export const listAiTabs = (key: string): PageTabEntry[] =>
  useTabs
    .getState()
    .tabs.filter((tab) => !isHidden(tab, key))
    .map(({ id, title, url, ai }) => ({ id, title, url, active: id === useTabs.getState().active, mine: ai === key }));

/** `wc` is the guest's number. Nothing when the page never became ready. */
export async function openAiTab(
  key: string,
  url: string,
  newTab = false,
): Promise<{ id: string; wc: number } | undefined> {
  const own = newTab ? undefined : ownTab(key);
  const id = own?.id ?? openTab(url, { ai: key, background: true });
  latest.set(key, id);
  const [, wc] = await Promise.all([own && loadInTab(id, url), display(key, id)]);
  return wc === null ? undefined : { id, wc };
}

const isInSight = (key: string, tab: BrowserTab): boolean =>
  isInBrowser() ? tab === activeTab() : paneLinks.isShown(key, tab.id);

/**
 * Without an id: the conversation's own tab, else the one the user has in front. A tab of the user's own that is out of
 * sight stays there until `allowed`.
 */
export async function showAiTab(
  key: string,
  id = '',
  allowed = false,
): Promise<{ id: string; wc: number; mine: boolean } | { hidden: string } | { error: string }> {
  const tab = id ? tabById(id) : (ownTab(key) ?? activeTab());
  if (!tab || isHidden(tab, key)) return { error: id ? tx('没有标签页 {tab}', { tab: id }) : tx('浏览器里没有标签页') };
  if (!tab.url) return { error: tx('这个标签页是空白页：先用 browser_open 打开网址') };
  if (tab.ai !== key && !allowed && !isInSight(key, tab)) return { hidden: tab.url };
  const wc = await display(key, tab.id);
  return wc === null ? { error: tx('网页还没加载好') } : { id: tab.id, wc, mine: tab.ai === key };
}

async function selectionIn({ id }: BrowserTab): Promise<string> {
  const guest = pageOf(id).store.getState().id;
  const guests = useAppStore.getState().platform?.guests;
  const text = guest === null ? '' : await guests?.selection(guest).catch(() => '');
  return (text ?? '').replace(/\s+/g, ' ').trim().slice(0, LONGEST_SELECTION);
}

/** Tells a conversation what the browser shows. */
export async function browserContext(key: string): Promise<string> {
  const tab = activeTab();
  told.set(key, new Set(useTabs.getState().tabs.map(({ id }) => id)));
  const named = ({ title, url }: BrowserTab) => `${title || url} — ${url}`;
  const others = useTabs.getState().tabs.filter((other) => other !== tab && other.url);
  const lines = others.slice(0, MOST_OTHER_TABS).map((other) => `- ${other.id}：${named(other)}`);
  if (lines.length > 0) lines.unshift(mt('其他开着的标签页：', 'Other open tabs:'));
  if (!tab.url) {
    const blank = mt(
      '[用户在浏览器模式里和你说话，当前是空白的新标签页]',
      '[The user is talking to you from Browser mode; the current tab is a blank new tab]',
    );
    return [blank, ...lines].join('\n');
  }
  const selection = await selectionIn(tab);
  const selected = mt(
    `用户在网页上选中了：「${selection}」`,
    `The user has selected this text on the page: "${selection}"`,
  );
  return [
    mt(
      '[用户在浏览器模式里和你说话。浏览器现在的样子]',
      '[The user is talking to you from Browser mode. Current state of the browser]',
    ),
    mt(`当前标签页（tab 填 ${tab.id}）：`, `Current tab (use tab ${tab.id}): `) + named(tab),
    ...(selection ? [selected] : []),
    ...lines,
    mt(
      `用户说「这个网页」「这里」「这段」指的是当前标签页 / 选中的文字。看内容用 browser_read、看样子用 browser_screenshot、动手用 browser_click / browser_type，tab 都填 ${tab.id}；没让你打开别的网页就别开新标签页。`,
      `When the user says "this page", "here" or "this", they mean the current tab / the selected text. Read it with browser_read, look at it with browser_screenshot, act with browser_click / browser_type, always with tab ${tab.id}; don't open new tabs unless asked to open another page.`,
    ),
  ].join('\n');
}
