import { useState } from 'react';
import { ErrorBoundary } from '../../kit/controls/index.ts';
import { type PaneTabProps, paneOf, paneTabLabel, shownTabOf, usePaneKinds, usePaneStore } from '../pane-tabs/index.ts';
import { isKeepable, type KeptEntry, nextKept } from './kept.ts';

function PaneTabView(props: PaneTabProps) {
  const { tab, hidden } = props;
  const View = usePaneKinds(({ kinds }) => kinds[tab.kind]?.view);
  return (
    <div className="pane-view" role="tabpanel" aria-labelledby={`pane-tab-${tab.id}`} data-tab={tab.id} hidden={hidden}>
      <ErrorBoundary label={paneTabLabel(tab)}>{View && <View {...props} />}</ErrorBoundary>
    </div>
  );
}

/** The pane's body: the tab that shows, and hidden behind it those with live state. */
export function KeptTabs({ hide = false }: { hide?: boolean }) {
  const state = usePaneStore();
  const [known, setKnown] = useState<{ state?: unknown; hide?: boolean; kept: KeptEntry[] }>({ kept: [] });
  if (known.state !== state || known.hide !== hide) setKnown({ state, hide, kept: nextKept(known.kept, state, hide) });
  const shown = hide ? undefined : shownTabOf(paneOf(state.chat, state));
  const passing = shown && !isKeepable(shown) ? [{ chatKey: state.chat!, tab: shown }] : [];
  // In a fixed order: an element that is moved loses its scroll position, and a frame its page.
  const entries = [...known.kept, ...passing].sort((a, b) => a.tab.id.localeCompare(b.tab.id));
  return entries.map(({ chatKey, tab }) => (
    <PaneTabView key={`${tab.id} ${tab.arg}`} tab={tab} chatKey={chatKey} hidden={tab !== shown} />
  ));
}
