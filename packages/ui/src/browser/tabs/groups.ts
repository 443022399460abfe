/*
 * Changes the tab groups of this window: forming, collapsing, pinning, dissolving, closing and
 * opening them. Each function works out new lists from the current state and hands them to
 * `commitTabs`, which drops groups without tabs and puts a group's tabs side by side. Pinning also
 * writes the group to the shared records, and there the order of the calls matters.
 */
import { newId } from '@lumivane/core/formats';
import type { CSSProperties } from 'react';
import { type SharedGroup, shareGroup, unshareGroup } from './shared-groups.ts';
import { activeTab, commitTabs, loadingTitle, recordOf, type TabGroup, tabById, useTabs } from './store.ts';
import { activateTab, forgetTab, openTab, paneLinks } from './tabs.ts';

export const GROUP_COLORS = ['blue', 'green', 'orange', 'purple', 'red', 'teal', 'pink', 'yellow', 'gray'] as const;

/** A tab that joins stands at the group's end, one that leaves right after it. */
export function setTabGroup(id: string, group: string | undefined, groups = useTabs.getState().groups): void {
  const { tabs } = useTabs.getState();
  const tab = tabById(id);
  if (!tab) return;
  const rest = tabs.filter((other) => other !== tab);
  // Gives the place after the group's last tab, or 0 when there is none, so that `||` moves on to
  // the next choice. With A and B in a group and C outside, taking A out leaves B, C; the old
  // group ends at 1, and the result is B, A, C.
  const lastOf = (wanted?: string) => (wanted ? rest.findLastIndex((other) => other.group === wanted) + 1 : 0);
  const at = lastOf(group) || lastOf(tab.group) || tabs.indexOf(tab);
  const opened = groups.map((each) => (each.id === group ? { ...each, collapsed: false } : each));
  commitTabs({ tabs: rest.toSpliced(at, 0, { ...tab, group }), groups: opened });
}

/** Gives the new group's id. */
export function groupTab(tab: string): string {
  const { groups } = useTabs.getState();
  const color = GROUP_COLORS.find((color) => !groups.some((group) => group.color === color)) ?? 'gray';
  const id = newId();
  // The new group travels with the tab in one commit. Committed alone it would have no tabs and be
  // dropped at once.
  setTabGroup(tab, id, [...groups, { id, name: '', color, fixed: false, collapsed: false }]);
  return id;
}

export function patchGroup(id: string, fields: Partial<TabGroup>): void {
  commitTabs({ groups: useTabs.getState().groups.map((group) => (group.id === id ? { ...group, ...fields } : group)) });
}

export function collapseGroup(id: string, collapsed: boolean): void {
  const { tabs, groups } = useTabs.getState();
  if (collapsed && activeTab().group === id) {
    // The active tab must not vanish into a collapsed group, so the last tab outside this and the
    // other collapsed groups takes over, or a new tab if there is none.
    const hidden = new Set([id, ...groups.filter((group) => group.collapsed).map((group) => group.id)]);
    const other = tabs.findLast(({ group }) => !hidden.has(group ?? ''));
    if (other) activateTab(other.id);
    else openTab();
  }
  patchGroup(id, { collapsed });
}

export function pinGroup(id: string, fixed: boolean): void {
  const { tabs, groups } = useTabs.getState();
  const group = groups.find((group) => group.id === id);
  // Shared before `fixed` is set, because a commit clears `fixed` on a group that has no live
  // shared record.
  if (fixed && group) shareGroup(recordOf(group, tabs));
  else unshareGroup(id);
  patchGroup(id, { fixed });
}

/** Its tabs stay. */
export function dissolveGroup(id: string): void {
  // The group itself needs no removal: once no tab names it, the commit drops it.
  unshareGroup(id);
  commitTabs({ tabs: useTabs.getState().tabs.map((tab) => (tab.group === id ? { ...tab, group: undefined } : tab)) });
}

/** Closes its tabs in one step, so that a pinned group keeps them all. */
export function closeGroup(id: string): void {
  const { tabs } = useTabs.getState();
  const first = tabs.findIndex(({ group }) => group === id);
  const leaving = tabs.filter(({ group }) => group === id);
  const rest = tabs.filter(({ group }) => group !== id);
  const wasActive = activeTab().group === id;
  for (const tab of leaving) forgetTab(tab, first);
  // The tab left of the group becomes active, or the first remaining one. With a, g1, g2, b the
  // group starts at 1, so `rest[0]`, a, is chosen. If nothing remains, the commit supplies a blank
  // tab and makes it active.
  commitTabs({ tabs: rest, ...(wasActive && { active: rest[Math.max(0, first - 1)]?.id ?? '' }) });
  activateTab(useTabs.getState().active);
  for (const { id, owner } of leaving) if (owner) paneLinks.closeWorkTab('browser', id, owner);
}

export function openTabGroup({ id, name, color, tabs: pages }: Omit<SharedGroup, 'changed'>): void {
  const { tabs, groups } = useTabs.getState();
  const open = tabs.find(({ group }) => group === id);
  if (open) activateTab(open.id);
  if (open || pages.length === 0) return;
  const added = pages.map(({ url, title }) => ({ id: newId(), url, title: title || loadingTitle(), group: id }));
  // If the active tab is blank and no conversation owns it, the group's tabs replace it.
  const current = activeTab();
  commitTabs({
    tabs: [...tabs.filter((tab) => tab !== current || tab.url || tab.owner), ...added],
    groups: [...groups, { id, name, color, fixed: true, collapsed: false }],
    active: added[0]!.id,
  });
}

/** As a style that sets `--group`. */
export const groupColor = (color: string) =>
  ({ '--group': `var(--c-${GROUP_COLORS.find((known) => known === color) ?? 'gray'})` }) as CSSProperties;
