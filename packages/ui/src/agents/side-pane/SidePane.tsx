/*
 * Renders the pane beside a chat, which shows either the overview or a strip of tabs with their
 * bodies. Open state and view come from the pane store, and the width is kept by view. Two hooks
 * change that store from outside events: one drops or redirects tabs whose content is gone, the
 * other collapses and reopens the pane as the room for it changes.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef } from 'react';
import { readLibrary } from '../../frame/app/index.ts';
import { ErrorBoundary } from '../../kit/controls/index.ts';
import { panelWidth, ResizableEdge } from '../../kit/drag/index.ts';
import {
  collapsePane,
  paneOf,
  paneTabKind,
  removePaneTab,
  showPane,
  updatePaneTab,
  usePaneKinds,
  usePaneStore,
} from '../pane-tabs/index.ts';
import { ChatPlaceContext, usePlaceOf } from '../thread/index.ts';
import { KeptTabs } from './KeptTabs.tsx';
import { Overview } from './overview/Overview.tsx';
import { TabStrip } from './TabStrip.tsx';

/**
 * Each view has its own range, and its own stored width through the name side-pane-overview or
 * side-pane-tabs.
 */
const WIDTHS = { overview: { initial: 320, min: 260, max: 560 }, tabs: { initial: 520, min: 320, max: 1400 } };

/** Takes out the tabs whose side chat, note or board is gone. */
function useExistingTabs(chatKey: string): void {
  const tabs = usePaneStore((state) => paneOf(chatKey, state).tabs);
  const kinds = usePaneKinds((state) => state.kinds);
  useEffect(() => {
    // Reads the tabs afresh, since a subscription may call it long after the render.
    const check = () => {
      for (const tab of paneOf(chatKey).tabs) {
        const kind = paneTabKind(tab);
        // Only an explicit false counts as gone. A tab of an unknown kind, or of one without an
        // existence check, stays.
        if (kind?.exists?.(tab) !== false) continue;
        // Content that has moved keeps its tab, which is pointed at the new place.
        const arg = kind.movedTo?.(tab);
        if (arg) updatePaneTab(chatKey, tab.id, { arg });
        else removePaneTab(chatKey, tab.id);
      }
    };
    // A set, so that several tabs of one kind share one subscription.
    const present = new Set(tabs.map(({ kind }) => kinds[kind]));
    const stops = [...present].map((kind) => kind?.exists && kind.subscribe?.(check));
    // Catches what vanished before the subscriptions began.
    check();
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [chatKey, tabs, kinds]);
}

/** A pane that stood beside the conversation goes, rather than cover it, while the window is too narrow for both. */
function useRoomForChat(chatKey: string) {
  const pane = useRef<HTMLElement>(null);
  useEffect(() => {
    // The stylesheet decides when the pane lies over the chat; its position tells which layout
    // applies.
    const coversChat = () => getComputedStyle(pane.current!).position === 'absolute';
    let didCover = coversChat();
    let returns = false;
    const watching = new ResizeObserver(() => {
      if (coversChat() === didCover) return;
      didCover = !didCover;
      // Remembered only on the way to narrow. A pane open at that moment is collapsed and comes
      // back when there is room; one that was closed is left alone both ways.
      if (didCover) returns = paneOf(chatKey).open;
      if (returns) (didCover ? collapsePane : showPane)(chatKey);
    });
    // Observes the parent, whose size still changes while the pane itself is hidden.
    watching.observe(pane.current!.parentElement!);
    return () => watching.disconnect();
  }, [chatKey]);
  return pane;
}

/** What stands beside the open Zarize chat. It stays mounted while collapsed, for the tabs that are kept alive. */
export function SidePane({ sessionKey }: { sessionKey: string }) {
  const { open, shows } = usePaneStore((state) => paneOf(sessionKey, state));
  const name = `side-pane-${shows}`;
  const width = panelWidth(name, WIDTHS[shows].initial).use();
  const pane = useRoomForChat(sessionKey);
  useExistingTabs(sessionKey);
  // Its tabs find notes, boards and maps there.
  useEffect(() => {
    if (open) readLibrary();
  }, [open]);
  return (
    <ChatPlaceContext value={usePlaceOf(sessionKey)}>
      <aside ref={pane} className="side-pane" aria-label={tx('侧边栏')} hidden={!open} style={{ width }}>
        <ResizableEdge name={name} side="left" {...WIDTHS[shows]} />
        {open && shows === 'tabs' && <TabStrip chatKey={sessionKey} />}
        {open && shows === 'overview' && (
          <ErrorBoundary label={tx('概览')}>
            <Overview key={sessionKey} chatKey={sessionKey} />
          </ErrorBoundary>
        )}
        <KeptTabs hide={!open} />
      </aside>
    </ChatPlaceContext>
  );
}
