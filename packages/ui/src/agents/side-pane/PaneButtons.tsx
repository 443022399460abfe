/*
 * Holds the buttons that open, switch and collapse the side pane, and the toggle between its
 * states. They act on the pane store by chat key. Collapsing goes through one helper, which also
 * looks after the keyboard focus.
 */
import { tx } from '@lumivane/core/i18n';
import { LayoutList, PanelRight, PanelRightClose } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { withKeys } from '../../kit/shortcuts/index.ts';
import { focusComposer } from '../composer/index.ts';
import { type ChatPane, collapsePane, paneOf, showPane, usePaneStore } from '../pane-tabs/index.ts';

function collapse(chatKey: string): void {
  collapsePane(chatKey);
  // Focus inside the pane would be lost once it is hidden, so it moves to the composer. Focus
  // elsewhere stays where it is.
  if (document.activeElement?.closest('.side-pane')) focusComposer(chatKey);
}

/**
 * Collapses only if the pane already shows this view. With the tabs open, asking for the overview
 * switches to it, and asking again collapses the pane.
 */
export function togglePane(chatKey: string, shows: ChatPane['shows']): void {
  const pane = paneOf(chatKey);
  if (pane.open && pane.shows === shows) collapse(chatKey);
  else showPane(chatKey, shows);
}

export const OverviewButton = ({ chatKey }: { chatKey: string }) => (
  <IconButton label={withKeys(tx('概览（⇧⌘O）'), 'panel.overview')} onClick={() => showPane(chatKey, 'overview')}>
    <LayoutList size={16} aria-hidden />
  </IconButton>
);

export const CollapseButton = ({ chatKey }: { chatKey: string }) => (
  <IconButton label={tx('收起侧边栏')} onClick={() => collapse(chatKey)}>
    <PanelRightClose size={16} aria-hidden />
  </IconButton>
);

/** The ways into the pane, in a chat's header. An open pane has its own. */
export function PaneButtons({ sessionKey }: { sessionKey: string }) {
  // Yields a boolean, so the header renders again only when this flips, not on every change of the
  // tabs.
  const showing = usePaneStore((state) => state.chat === sessionKey && paneOf(sessionKey, state).open);
  if (showing) return null;
  return (
    <>
      <OverviewButton chatKey={sessionKey} />
      <IconButton label={withKeys(tx('打开侧边栏（⇧⌘\\）'), 'inspector')} onClick={() => showPane(sessionKey, 'tabs')}>
        <PanelRight size={16} aria-hidden />
      </IconButton>
    </>
  );
}
