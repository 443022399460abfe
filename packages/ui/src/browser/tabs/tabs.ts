import type { GuestStatus } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { setAppMode, useAppStore } from '../../frame/app/index.ts';
import { rememberIcon } from '../addresses/index.ts';
import { createGuestPage, type GuestPage } from '../guest/index.ts';
import { recordVisit, titleVisit } from '../history/index.ts';
import { type BrowserTab, commitTabs, isLoadingTitle, loadingTitle, patchTab, tabById, useTabs } from './store.ts';

/** How tabs reach the pane beside a conversation. */
export interface PaneLinks {
  /** Shows `tab:` and a tab's id beside the conversation. */
  show(conversation: string, target: string): void;
  /** Whether the pane beside the conversation shows this tab. */
  isShown(conversation: string, tab: string): boolean;
  /** Removes the pane's tab for a browser tab that has closed. */
  closeWorkTab(kind: 'browser', tab: string, owner: string): void;
  /** The conversation whose pane holds this one's tabs. */
  ownerOf(conversation: string): string;
}

export const paneLinks: PaneLinks = {
  show() {},
  isShown: () => false,
  closeWorkTab() {},
  ownerOf: (conversation) => conversation,
};

const MOST_CLOSED = 25;

/** `shown` is empty until the page has got its first document. */
const live = new Map<string, { page: GuestPage; shown: Pick<GuestStatus, 'url' | 'title'> }>();
const openers = new Map<string, string>();
const closed: (Pick<BrowserTab, 'url' | 'title' | 'group'> & { at: number })[] = [];

function follow(id: string, status: GuestStatus): void {
  const entry = live.get(id);
  const { url, title, icon, loading, error } = status;
  if (!entry || !url) return;
  const { shown } = entry;
  entry.shown = { url, title };
  const hasMoved = url !== shown.url;
  // While a load is on its way, the tab keeps the address that was asked for.
  if (hasMoved || !loading || url === tabById(id)?.url) patchTab(id, { url, title });
  if (error) return;
  if (hasMoved) recordVisit(url);
  // A new document is first reported with the title and icon of the one before.
  if (title && (title !== shown.title || !loading)) titleVisit(url, title);
  if (!hasMoved && !loading) rememberIcon(url, icon);
}

/** The tab's page, which loads when it is first shown or asked to be ready. `guest` is one that is open already. */
export function pageOf(id: string, guest?: number): GuestPage {
  const known = live.get(id);
  if (known) return known.page;
  const guests = useAppStore.getState().platform!.guests!;
  const page = createGuestPage(guests, {
    ...{ id: guest, url: tabById(id)?.url },
    onClosed: () => closeBrowserTab(id),
    bringToFront() {
      activateTab(id);
      setAppMode('browser');
    },
  });
  live.set(id, { page, shown: { url: '', title: '' } });
  page.onNews((news) => 'status' in news && follow(id, news.status));
  page.store.subscribe(({ loading }, before) => {
    if (live.get(id)?.page !== page) return;
    const cameToNothing = before.loading && !loading && isLoadingTitle(tabById(id)?.title ?? '');
    patchTab(id, { loading, ...(cameToNothing && { title: '' }) });
  });
  return page;
}

function dropPage(id: string): void {
  const entry = live.get(id);
  live.delete(id);
  entry?.page.close();
}

const tabOfGuest = (guest: number | undefined): BrowserTab | undefined =>
  useTabs.getState().tabs.find(({ id }) => live.get(id)?.page.store.getState().id === (guest ?? -1));

/** Brings a tab to the front, and opens its group. */
export function activateTab(id: string): void {
  const tab = tabById(id);
  if (!tab) return;
  const groups = useTabs
    .getState()
    .groups.map((group) => (group.id === tab.group ? { ...group, collapsed: false } : group));
  commitTabs({ active: id, groups });
}

export interface NewTab extends Pick<BrowserTab, 'group' | 'owner' | 'ai'> {
  title?: string;
  background?: boolean;
  /** Its place in the strip; the end when left out. */
  at?: number;
  /** Shows its page, which is open already. */
  guest?: number;
}

/** Gives the new tab's id. One in the background starts to load at once. */
export function openTab(url = '', { background, at, title, guest, ...fields }: NewTab = {}): string {
  const { tabs } = useTabs.getState();
  const id = newId();
  const tab = { id, url, title: title || (url && loadingTitle()), ...fields };
  commitTabs({ tabs: tabs.toSpliced(at ?? tabs.length, 0, tab) });
  if (guest !== undefined) pageOf(id, guest);
  if (!background) activateTab(id);
  else if (url) void pageOf(id).ready();
  return id;
}

/** After the tab that asks for it and the others that this has opened, in its group and its conversation. */
export function openFrom(opener: BrowserTab, url: string, background: boolean, guest?: number): string {
  const { tabs } = useTabs.getState();
  let at = tabs.findIndex(({ id }) => id === opener.id) + 1;
  while (openers.get(tabs[at]?.id ?? '') === opener.id) at++;
  const { group, owner, ai } = opener;
  const id = openTab(url, { at, background, guest, group, owner, ai });
  openers.set(id, opener.id);
  return id;
}

/** A page's wish for a new tab. It comes to the front only when the user is looking at that page. */
export function openPopup(url: string, from?: number, background = false, guest?: number): void {
  const opener = tabOfGuest(from);
  if (!opener) return void openTab(url, { background, guest });
  const isInBrowser = useAppStore.getState().mode === 'browser';
  const id = openFrom(opener, url, background || !isInBrowser || opener.id !== useTabs.getState().active, guest);
  if (!isInBrowser && opener.owner) paneLinks.show(opener.owner, `tab:${id}`);
}

export async function loadInTab(id: string, url: string): Promise<void> {
  const tab = tabById(id);
  if (!tab) return;
  patchTab(id, { url, title: tab.url ? tab.title : loadingTitle() });
  await pageOf(id).load(url);
}

export function closeBrowserTab(id: string, withWorkTab = true): void {
  const { tabs, active } = useTabs.getState();
  const at = tabs.findIndex((tab) => tab.id === id);
  const tab = tabs[at];
  if (!tab) return;
  forgetTab(tab, at);
  const rest = tabs.toSpliced(at, 1);
  commitTabs({ tabs: rest, active: active === id ? (rest[Math.max(0, at - 1)]?.id ?? '') : active });
  if (active === id) activateTab(useTabs.getState().active);
  if (withWorkTab && tab.owner) paneLinks.closeWorkTab('browser', id, tab.owner);
}

/** Asks the user where a tab's page would lose what they did in it; false keeps the tabs. */
export async function mayLeaveTabs(ids: string[]): Promise<boolean> {
  for (const id of ids) if (!((await live.get(id)?.page.mayLeave()) ?? true)) return false;
  return true;
}

/** Closes tabs by the user's wish, but none that they then stay in. */
export async function leaveTabs(...ids: string[]): Promise<void> {
  for (const id of ids) if (await mayLeaveTabs([id])) closeBrowserTab(id);
}

/** Ends a tab's page and keeps what is needed to open it again. */
export function forgetTab({ id, url, title, group }: BrowserTab, at: number): void {
  dropPage(id);
  openers.delete(id);
  if (url) closed.push({ url, title: isLoadingTitle(title) ? '' : title, group, at });
  if (closed.length > MOST_CLOSED) closed.shift();
}

export const canReopen = (): boolean => closed.length > 0;

export function reopenTab(): void {
  const last = closed.pop();
  if (!last) return;
  const group = useTabs.getState().groups.find(({ id }) => id === last.group)?.id;
  openTab(last.url, { at: last.at, title: last.title, group });
}

/** A tab whose only address turned out to be a download would fetch the file again at every start. */
export function dropDownloadTabs(): void {
  for (const [id, { page, shown }] of live) {
    const { id: guest, loading, failure } = page.store.getState();
    if (shown.url || loading || failure || guest === null) continue;
    patchTab(id, { url: '', title: '' });
    if (openers.has(id)) closeBrowserTab(id);
    else dropPage(id);
  }
}

/** Puts a tab in the place of another, and into that one's group. */
export function moveTab(id: string, target: string): void {
  const { tabs } = useTabs.getState();
  const [tab, other] = [tabById(id), tabById(target)];
  if (!tab || !other || tab === other) return;
  const rest = tabs.filter((each) => each !== tab);
  commitTabs({ tabs: rest.toSpliced(tabs.indexOf(other), 0, { ...tab, group: other.group }) });
}
