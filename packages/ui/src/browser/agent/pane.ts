// A `browser` tab of the side pane only names a tab of the browser, so its page lives on wherever it is shown.
import { isVibeKey } from '../../agents/chat/index.ts';
import {
  type OpenOptions,
  openPaneTab,
  type PaneTab,
  paneOf,
  paneOwner,
  removePaneTab,
  shownTabOf,
  updatePaneTab,
} from '../../agents/pane-tabs/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { hostOf, isWebAddress } from '../addresses/index.ts';
import {
  activateTab,
  activeTab,
  type BrowserTab,
  closeBrowserTab,
  isLoadingTitle,
  mayLeaveTabs,
  openTab,
  paneLinks,
  patchTab,
  tabById,
  useTabs,
} from '../tabs/index.ts';
import { openAssistantPage, showAssistantPage } from './assistant.ts';

interface BrowserRequest extends OpenOptions {
  /** A browser tab's id; empty for the one that the pane showed last. */
  tab?: string;
  url?: string;
  /** The browser brings it to the front, too. */
  front?: boolean;
}

const browserTabsOf = (owner: string): PaneTab[] => paneOf(owner).tabs.filter(({ kind }) => kind === 'browser');

const isFree = ({ owner, ai }: BrowserTab, chatKey: string) => !owner && (!ai || paneOwner(ai) === chatKey);

function findTab(owner: string, { tab, url }: BrowserRequest): BrowserTab | undefined {
  const named = tabById(tab ?? '');
  if (named && (named.owner ?? owner) === owner) return named;
  const inPane = browserTabsOf(owner);
  if (tab === '') return tabById((inPane.find(({ id }) => id === paneOf(owner).active) ?? inPane.at(-1))?.arg ?? '');
  return inPane.map(({ arg = '' }) => tabById(arg)).find((each) => url && each?.url === url);
}

/** A tab of another conversation is copied. */
export function openBrowserInPane(request: BrowserRequest): PaneTab | undefined {
  const { tab = '', url, front, ...options } = request;
  const owner = paneOwner(options.chatKey);
  if (!owner) return undefined;
  const id = findTab(owner, request)?.id ?? openTab(tabById(tab)?.url ?? url, { owner, background: true });
  patchTab(id, { owner });
  if (front) activateTab(id);
  return openPaneTab({ ...options, kind: 'browser', arg: id });
}

/** Makes sure that a pane's tab shows a browser tab that its conversation owns. */
export function adoptBrowserTab({ id, arg }: PaneTab, owner: string): void {
  const tab = arg ? tabById(arg) : activeTab();
  if (!tab) return;
  const canTake = arg ? (tab.owner ?? owner) === owner : isFree(tab, owner);
  const own = canTake ? tab.id : openTab(arg ? tab.url : '', { owner, background: true });
  patchTab(own, { owner });
  if (own !== arg) updatePaneTab(owner, id, { arg: own });
}

/** Shows the user an address, or else the conversation's own page, where that conversation is on screen. */
export async function showBeside(key: string, url?: string): Promise<void> {
  if (url !== undefined && !isWebAddress(url)) return;
  if (!isVibeKey(key)) return void (url ? await openAssistantPage(key, url) : showAssistantPage(key));
  const own = useTabs.getState().tabs.findLast(({ ai }) => ai === key);
  const front = useAppStore.getState().mode === 'browser';
  openBrowserInPane({ chatKey: key, front, ...(url ? { url } : { tab: own?.id ?? '' }) });
}

export function linkPanes(): void {
  paneLinks.ownerOf = (key) => paneOwner(key) ?? key;
  paneLinks.show = (key, target) => {
    if (isVibeKey(key)) openBrowserInPane({ chatKey: key, tab: target.slice('tab:'.length), from: 'agent' });
    else showAssistantPage(key);
  };
  paneLinks.isShown = (key, tab) => {
    const shown = shownTabOf(paneOf(paneOwner(key)));
    return shown?.kind === 'browser' && shown.arg === tab;
  };
  paneLinks.closeWorkTab = (_, tab, owner) => {
    for (const { id, arg } of browserTabsOf(owner)) if (arg === tab) removePaneTab(owner, id);
  };
}

export function browserTabLabel({ arg = '' }: PaneTab): string {
  const { title = '', url = '' } = tabById(arg) ?? {};
  return (!isLoadingTitle(title) && title) || hostOf(url);
}

export const browserTabExists = ({ arg }: PaneTab): boolean => !arg || tabById(arg) !== undefined;

export async function closeOwnedTab({ arg = '' }: PaneTab, chatKey: string): Promise<void> {
  if (tabById(arg)?.owner === chatKey && (await mayLeaveTabs([arg]))) closeBrowserTab(arg, false);
}

/** Calls at once, too: whoever asked before this module was loaded got no answer. */
export function followTabs(changed: () => void): () => void {
  changed();
  return useTabs.subscribe(changed);
}
