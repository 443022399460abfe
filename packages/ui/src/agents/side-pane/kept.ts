/*
 * Decides which tabs stay mounted while they are out of sight. nextKept drops old entries that no
 * longer qualify, puts the shown tab last and then trims each kind to its limit. The order of the
 * list is the only record of recency, so a result has to come back as `previous` in the next call.
 */
import { type PaneState, type PaneTab, paneOf, paneTabKind, shownTabOf } from '../pane-tabs/index.ts';

export interface KeptEntry {
  chatKey: string;
  tab: PaneTab;
}

export function isKeepable(tab: PaneTab): boolean {
  const kind = paneTabKind(tab);
  return tab.arg !== undefined && kind?.keep !== undefined && (kind.keeps?.(tab) ?? true);
}

/** The tabs that stay mounted after a change of the pane, the least recently shown first. */
export function nextKept(previous: readonly KeptEntry[], state: PaneState, hide: boolean): KeptEntry[] {
  const { chat } = state;
  const entries = previous.flatMap(({ chatKey, tab: before }) => {
    const tab = paneOf(chatKey, state).tabs.find(({ id }) => id === before.id);
    if (!tab || !isKeepable(tab)) return [];
    // In a conversation other than the current one, a tab that now points at something else is let
    // go instead of being loaded unseen.
    const stays = chatKey === chat || (tab.arg === before.arg && !paneTabKind(tab)?.onlyInCurrentChat);
    return stays ? { chatKey, tab } : [];
  });
  const shown = hide ? undefined : shownTabOf(paneOf(chat, state));
  const ordered =
    chat && shown && isKeepable(shown)
      ? [...entries.filter(({ tab }) => tab !== shown), { chatKey: chat, tab: shown }]
      : entries;
  // An entry goes once its kind has `keep` later entries: with a limit of 3 and four tabs of that
  // kind, the first has three after it and is dropped. Other kinds do not count against it.
  return ordered.filter(({ tab }, index) => {
    const newer = ordered.slice(index + 1).filter((entry) => entry.tab.kind === tab.kind);
    return newer.length < paneTabKind(tab)!.keep!;
  });
}
