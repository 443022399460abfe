import { newId } from '@lumivane/core/formats';
import { create } from 'zustand';
import { cleanErrorText, nextNonce, useAppStore } from '../../frame/app/index.ts';
import { typeAhead } from '../../kit/controls/index.ts';
import { paneTabKind } from './kinds.ts';
import { recallPanes, rememberPane } from './memory.ts';
import type { ChatPane, OpenOptions, PaneTab } from './types.ts';

export interface PaneState {
  /** The conversation on screen, and its project folder. */
  chat?: string;
  project?: string;
  panes: Record<string, ChatPane>;
}

/** What the pane must know of conversations. */
export interface PaneHost {
  ownerOf(sessionKey: string): string;
  isRunning(chatKey: string): boolean;
  /** Whether the pane lies over the conversation, which has no room beside it. */
  coversChat(): boolean;
}

const CLOSED: ChatPane = { tabs: [], shows: 'tabs', open: false };

export const usePaneStore = create<PaneState>(() => ({ panes: recallPanes() }));

let host: PaneHost = { ownerOf: (key) => key, isRunning: () => false, coversChat: () => false };
const collapsedInTurn = new Set<string>();

export function setPaneHost(given: PaneHost): void {
  host = given;
}

export const paneOf = (chatKey: string | undefined, { panes } = usePaneStore.getState()): ChatPane =>
  panes[chatKey ?? ''] ?? CLOSED;

/** None while the pane is collapsed or shows the overview. */
export const shownTabOf = ({ tabs, active, shows, open }: ChatPane): PaneTab | undefined =>
  open && shows === 'tabs' ? tabs.find(({ id }) => id === active) : undefined;

/** The conversation whose pane serves a session; without one, the conversation on screen. */
export const paneOwner = (sessionKey?: string): string | undefined =>
  sessionKey === undefined ? usePaneStore.getState().chat : host.ownerOf(sessionKey);

function change(chatKey: string, patch: Partial<ChatPane>): void {
  const pane = { ...paneOf(chatKey), ...patch };
  usePaneStore.setState(({ panes }) => ({ panes: { ...panes, [chatKey]: pane } }));
  rememberPane(chatKey, pane);
}

const answered = new Set<number>();

/** Whether nobody has asked this about the request yet. Its tab may come back into view later, with its conversation. */
export function isNewRequest(nonce: number | undefined): boolean {
  if (nonce === undefined || answered.has(nonce)) return false;
  answered.add(nonce);
  return true;
}

export interface TabRequest extends OpenOptions, Pick<PaneTab, 'kind' | 'arg' | 'title' | 'view'> {
  /** The task or node that the tab is to show. */
  target?: string;
}

/** Whether what an agent opens would lie over the conversation. */
export const wouldCoverChat = (chatKey: string): boolean => !paneOf(chatKey).open && host.coversChat();

/**
 * Opens a tab, or brings forward the one that shows the same. It takes the place of a new-tab page in front. None
 * without a conversation.
 */
export function openPaneTab(asked: TabRequest): PaneTab | undefined {
  const { kind, arg, title, view, target, focus = true, from } = asked;
  const chatKey = paneOwner(asked.chatKey);
  if (!chatKey) return undefined;
  const { tabs, active } = paneOf(chatKey);
  const isUnwanted = () => wouldCoverChat(chatKey) || (collapsedInTurn.has(chatKey) && host.isRunning(chatKey));
  const forward = focus && !(from === 'agent' && isUnwanted());
  const same = tabs.find((tab) => tab.kind === kind && tab.arg === arg);
  const tab: PaneTab = {
    ...(same ?? { id: newId(), kind, arg }),
    ...(title !== undefined && { title }),
    ...((forward || !same) && { view, request: { nonce: nextNonce(), target } }),
  };
  if (forward && from !== 'agent') typeAhead(paneTabKind(tab)?.writes);
  const blank = forward ? tabs.find((each) => each.id === active && each.kind === 'new') : undefined;
  const place = same ?? blank;
  const placed = place ? tabs.map((each) => (each === place ? tab : each)) : [...tabs, tab];
  change(chatKey, {
    tabs: placed.filter((each) => each !== blank),
    ...(forward ? { active: tab.id, shows: 'tabs', open: true } : { active: active ?? tab.id }),
  });
  return tab;
}

export const activatePaneTab = (chatKey: string, id: string): void =>
  change(chatKey, { active: id, shows: 'tabs', open: true });

/** Changes what a tab shows. Another tab that showed the same already gives way to it. */
export function updatePaneTab(chatKey: string, id: string, patch: Partial<Omit<PaneTab, 'id'>>): void {
  const { tabs, active } = paneOf(chatKey);
  const before = tabs.find((tab) => tab.id === id);
  if (!before) return;
  const tab = { ...before, ...patch };
  const twin = tabs.find((each) => each !== before && each.kind === tab.kind && each.arg === tab.arg);
  change(chatKey, {
    tabs: tabs.filter((each) => each !== twin).map((each) => (each === before ? tab : each)),
    active: twin?.id === active ? id : active,
  });
}

/** Points the tabs of a kind, in every conversation, at what has got another name. */
export function repointPaneTabs(kind: string, from: string, to: string): void {
  for (const [chatKey, { tabs }] of Object.entries(usePaneStore.getState().panes)) {
    for (const tab of tabs) if (tab.kind === kind && tab.arg === from) updatePaneTab(chatKey, tab.id, { arg: to });
  }
}

export function movePaneTab(chatKey: string, id: string, index: number): void {
  const { tabs } = paneOf(chatKey);
  const tab = tabs.find((each) => each.id === id);
  if (tab) change(chatKey, { tabs: tabs.filter((each) => each !== tab).toSpliced(index, 0, tab) });
}

const newTabPage = (): PaneTab => ({ id: newId(), kind: 'new' });

/**
 * Takes a tab out without telling its kind. Its neighbour becomes the active one; the last tab leaves the new-tab page,
 * and without that the pane collapses.
 */
export function removePaneTab(chatKey: string, id: string): PaneTab | undefined {
  const { tabs, active, shows, open } = paneOf(chatKey);
  const index = tabs.findIndex((tab) => tab.id === id);
  const tab = tabs[index];
  if (!tab) return undefined;
  const remaining = tabs.length === 1 && tab.kind !== 'new' ? [newTabPage()] : tabs.toSpliced(index, 1);
  change(chatKey, {
    tabs: remaining,
    active: active === id ? (remaining[index] ?? remaining.at(-1))?.id : active,
    open: open && (remaining.length > 0 || shows === 'overview'),
  });
  return tab;
}

async function release(tab: PaneTab, chatKey: string): Promise<void> {
  try {
    await paneTabKind(tab)?.onClose?.(tab, chatKey);
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
  }
}

export function closePaneTab(chatKey: string, id: string): void {
  const tab = removePaneTab(chatKey, id);
  if (tab) void release(tab, chatKey);
}

/** Opens the pane at the overview or at its tabs; by default at what it showed last. */
export function showPane(chatKey: string, shows = paneOf(chatKey).shows): void {
  collapsedInTurn.delete(chatKey);
  if (shows === 'tabs' && paneOf(chatKey).tabs.length === 0) openPaneTab({ kind: 'new', chatKey });
  else change(chatKey, { shows, open: true });
}

export function collapsePane(chatKey: string): void {
  if (host.isRunning(chatKey)) collapsedInTurn.add(chatKey);
  change(chatKey, { open: false });
}

/** Collapses the pane if it lies over the conversation. */
export function uncoverChat(chatKey: string): void {
  if (paneOf(chatKey).open && host.coversChat()) collapsePane(chatKey);
}

/** Lets the agent's next turn open the pane again. */
export const endPaneTurn = (chatKey: string): void => void collapsedInTurn.delete(chatKey);

/** For a conversation that was deleted. */
export function forgetPane(chatKey: string): void {
  const { [chatKey]: pane, ...panes } = usePaneStore.getState().panes;
  if (!pane) return;
  usePaneStore.setState({ panes });
  rememberPane(chatKey, undefined);
  for (const tab of pane.tabs) void release(tab, chatKey);
}
