import type { ChatPane, PaneTab } from './types.ts';

const ITEM = 'kq:side-panes';
const MOST_CHATS = 200;

const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string';

const isTab = (tab: Partial<PaneTab> | null): boolean =>
  typeof tab?.id === 'string' && typeof tab.kind === 'string' && [tab.arg, tab.title, tab.view].every(isOptionalText);

/** The panes as any window last left them, the least recently changed first. */
export function recallPanes(): Record<string, ChatPane> {
  try {
    const stored = Object.entries<ChatPane>(JSON.parse(localStorage.getItem(ITEM) ?? '{}'));
    return Object.fromEntries(stored.filter(([, pane]) => Array.isArray(pane?.tabs) && pane.tabs.every(isTab)));
  } catch {
    return {};
  }
}

/** Writes only this conversation's pane, so that windows don't undo each other's. */
export function rememberPane(chatKey: string, pane: ChatPane | undefined): void {
  const panes = Object.entries(recallPanes()).filter(([key]) => key !== chatKey);
  if (pane) panes.push([chatKey, { ...pane, tabs: pane.tabs.map(({ request: _, ...tab }) => tab) }]);
  try {
    localStorage.setItem(ITEM, JSON.stringify(Object.fromEntries(panes.slice(-MOST_CHATS))));
  } catch {
    // The tabs still hold until the page is closed.
  }
}
