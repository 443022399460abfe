import { newId, parseJson, recordsIn, textOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { hostOf, isWebAddress } from '../addresses/index.ts';
import { liveGroup, sharedGroups, shareGroup } from './shared-groups.ts';

export interface BrowserTab {
  id: string;
  /** Empty for a blank new tab. */
  url: string;
  title: string;
  /** On a phone: the site is asked for its desktop pages. */
  desktop?: boolean;
  group?: string;
  /** The conversation whose side pane holds it. */
  owner?: string;
  /** The conversation whose agent opened it. Not saved. */
  ai?: string;
  /** Not saved. */
  loading?: boolean;
}

export interface TabGroup {
  id: string;
  name: string;
  color: string;
  /** Pinned: shared with the user's other devices. */
  fixed: boolean;
  collapsed: boolean;
}

export interface TabState {
  /** Never empty. */
  tabs: BrowserTab[];
  active: string;
  groups: TabGroup[];
}

const KEY = 'kq:browser-tabs';

export const loadingTitle = (): string => tx('加载中…');
export const isLoadingTitle = (title: string): boolean => ['加载中…', 'Loading…', loadingTitle()].includes(title);
const blankTab = (): BrowserTab => ({ id: newId(), url: '', title: '' });
export const tabLabel = ({ title, url }: Pick<BrowserTab, 'title' | 'url'>): string =>
  title || hostOf(url) || tx('新标签页');

function stored(key: string): string {
  try {
    return localStorage.getItem(key) ?? '';
  } catch {
    return '';
  }
}

function readSaved(): TabState {
  const groups = recordsIn(parseJson(stored(`${KEY}-groups`))).map(({ id, name, color, fixed, collapsed }) => ({
    ...{ id: textOf(id), name: textOf(name), color: textOf(color) },
    ...{ fixed: fixed === true, collapsed: collapsed === true },
  }));
  const tabs = recordsIn(parseJson(stored(KEY))).map(({ id, url, title, desktop, group, owner }) => ({
    id: textOf(id) || newId(),
    url: isWebAddress(url) ? url : '',
    title: isWebAddress(url) && !isLoadingTitle(textOf(title)) ? textOf(title) : '',
    desktop: desktop === true || undefined,
    group: groups.find(({ id }) => id === group)?.id,
    owner: textOf(owner) || undefined,
  }));
  return { tabs, groups, active: stored(`${KEY}-active`) };
}

/** There is a tab, one is active, every group has tabs, and these stand together. */
function settled({ tabs: given, active, groups }: TabState): TabState {
  const runs = Map.groupBy(given.length > 0 ? given : [blankTab()], ({ id, group }) => group ?? id);
  const tabs = [...runs.values()].flat();
  return {
    tabs,
    active: tabs.some(({ id }) => id === active) ? active : tabs[0]!.id,
    groups: groups
      .filter(({ id }) => runs.has(id))
      .map((group) => (group.fixed && !liveGroup(group.id) ? { ...group, fixed: false } : group)),
  };
}

export const useTabs = create<TabState>(() => settled(readSaved()));

export const tabById = (id: string): BrowserTab | undefined => useTabs.getState().tabs.find((tab) => tab.id === id);
export const activeTab = (): BrowserTab => tabById(useTabs.getState().active)!;

export function recordOf({ id, name, color }: TabGroup, tabs: BrowserTab[]) {
  const pages = tabs.filter(({ group, url }) => group === id && isWebAddress(url));
  return { id, name, color, tabs: pages.map(({ url, title }) => ({ url, title: isLoadingTitle(title) ? '' : title })) };
}

/** For how long a new title belongs to a move. Many pages go on changing theirs, which is no edit of the group. */
const TITLE_SETTLES = 30_000;
/** By tab, when its address last changed. */
const movedAt = new Map<string, number>();

function editsOf({ id, name, color }: TabGroup, { tabs }: TabState): string {
  const isFresh = (tab: BrowserTab) => Date.now() - (movedAt.get(tab.id) ?? 0) < TITLE_SETTLES;
  const own = tabs.filter(({ group, url }) => group === id && isWebAddress(url));
  return JSON.stringify([name, color, own.map((tab) => [tab.url, isFresh(tab) && tab.title])]);
}

/** Only what this window has changed: its old copy of a group must not undo another device's edit. */
function shareChanges(now: TabState, before: TabState): void {
  const former = new Map(before.tabs.map(({ id, url }) => [id, url]));
  for (const { id, url } of now.tabs) if (former.get(id) !== url) movedAt.set(id, Date.now());
  for (const group of now.groups.filter(({ fixed }) => fixed)) {
    const old = before.groups.find(({ id }) => id === group.id);
    const record = recordOf(group, now.tabs);
    if (old && editsOf(group, now) !== editsOf(old, before) && record.tabs.length > 0) shareGroup(record);
  }
}

const seenHere = new Set(useTabs.getState().tabs.map(({ id }) => id));
/** By tab, the address that this window last read or saved. */
const savedHere = new Map(useTabs.getState().tabs.map(({ id, url }) => [id, url]));

/** All windows save to the same place, so the tabs that others have opened stay in it. */
function save({ tabs, active, groups }: TabState): void {
  for (const { id } of tabs) seenHere.add(id);
  const saved = readSaved();
  const foreign = saved.tabs.filter(({ id, url }) => url && !seenHere.has(id));
  // A tab that has only moved in another window stays where it is there.
  const latest = tabs.map((tab) => {
    const other = savedHere.get(tab.id) === tab.url && saved.tabs.find(({ id }) => id === tab.id);
    return other && other.url !== tab.url ? { ...tab, url: other.url, title: other.title } : tab;
  });
  const foreignGroups = saved.groups.filter(
    ({ id }) => foreign.some(({ group }) => group === id) && !groups.some((own) => own.id === id),
  );
  try {
    // What another page has made for a tab can't be loaded again.
    const lasting = latest.filter(({ url }) => url === '' || isWebAddress(url));
    localStorage.setItem(
      KEY,
      JSON.stringify([...lasting, ...foreign], ['id', 'url', 'title', 'desktop', 'group', 'owner']),
    );
    for (const { id, url } of tabs) savedHere.set(id, url);
    localStorage.setItem(`${KEY}-active`, active);
    localStorage.setItem(`${KEY}-groups`, JSON.stringify([...groups, ...foreignGroups]));
  } catch {
    // The window goes on without being remembered.
  }
}

/** The one way to change the window's tabs and groups. */
export function commitTabs(change: Partial<TabState> = {}): void {
  const before = useTabs.getState();
  const now = settled({ ...before, ...change });
  save(now);
  useTabs.setState(now);
  shareChanges(now, before);
}

export function patchTab(id: string, fields: Partial<BrowserTab>): void {
  const tab = tabById(id);
  if (!tab || Object.entries(fields).every(([name, value]) => tab[name as keyof BrowserTab] === value)) return;
  commitTabs({ tabs: useTabs.getState().tabs.map((other) => (other === tab ? { ...tab, ...fields } : other)) });
}

// An open group follows its name, colour and pin on other devices; its tabs stay as the user has them here.
sharedGroups.subscribe(() => {
  const state = useTabs.getState();
  const groups = state.groups.map((group) => {
    const shared = liveGroup(group.id);
    return shared ? { ...group, name: shared.name, color: shared.color, fixed: true } : { ...group, fixed: false };
  });
  if (JSON.stringify(groups) === JSON.stringify(state.groups)) return;
  save({ ...state, groups });
  useTabs.setState({ groups });
});
