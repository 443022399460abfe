/*
 * A tab is put together from its toolbar, the page or the new tab page, an optional side panel and
 * the dialogs. What is open and where the focus belongs is shared state in the view store: parts
 * request focus with `focusOn`, and listeners registered with `onFocusWanted` carry it out.
 * Addresses from the start page and the panel pass through `open` in `Tab`, which loads them here
 * or in a background tab. The context menu of the page is built from what lies under the pointer.
 */
import './tab-view.css';
import type { GuestTarget } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { IconButton, type MenuItem, mayTakeFocus, Segments } from '../../kit/controls/index.ts';
import { AddPageToSet } from '../add-to-set/index.ts';
import { isWebAddress, searchAddress, searchEngine } from '../addresses/index.ts';
import { BookmarkEditor, BookmarkList, ImportDialog } from '../bookmarks/index.ts';
import type { OpenSite } from '../controls/index.ts';
import { DownloadList } from '../downloads/index.ts';
import { GuestView } from '../guest/index.ts';
import { HistoryList } from '../history/index.ts';
import { SignInBar } from '../sign-in/index.ts';
import { type BrowserTab, loadInTab, openFrom, pageOf, useTabs } from '../tabs/index.ts';
import { ACTIONS } from './actions.ts';
import { FindBar } from './FindBar.tsx';
import { NewTabPage } from './NewTabPage.tsx';
import { registerShortcuts } from './shortcuts.ts';
import { Toolbar } from './Toolbar.tsx';
import { focusOn, onFocusWanted, type PanelId, useViewStore } from './view-store.ts';

/**
 * The order here is the order of the segments in the panel's header.
 */
const PANELS = ['bookmarks', 'history', 'downloads'] as const;
const LONGEST_SEARCH = 300;

const showPanel = (panel?: PanelId) => useViewStore.setState({ panel });

function Panel({ id, onOpen }: { id: PanelId; onOpen: OpenSite }) {
  const box = useRef<HTMLElement>(null);
  // Runs only when the panel appears. Switching segments keeps the same panel mounted, so the
  // focus is not pulled into the new list's field.
  useEffect(() => box.current?.querySelector('input')?.focus(), []);
  // Both values change in one update, so the focus goes to the page as the panel closes.
  const close = () => useViewStore.setState({ panel: undefined, focus: { on: 'page' } });
  useEffect(() => {
    // In a narrow view it lies over the page, and gives way when that is wanted.
    const giveWay = () => box.current && getComputedStyle(box.current).position === 'absolute' && showPanel();
    // The position is measured when a request comes, not when the panel opens, so a resize in
    // between is taken into account. A panel beside the page stays open.
    const stops = [onFocusWanted('page', giveWay), onFocusWanted('find', giveWay)];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  return (
    <aside
      ref={box}
      className="web-panel"
      aria-label={ACTIONS[id].label()}
      onKeyDown={(event) => event.key === 'Escape' && !event.nativeEvent.isComposing && close()}
    >
      <header>
        <Segments
          label={tx('面板')}
          value={id}
          options={PANELS.map((value) => ({ value, label: ACTIONS[value].label() }))}
          onChange={showPanel}
        />
        <IconButton label={tx('关闭')} onClick={close}>
          <X size={16} aria-hidden />
        </IconButton>
      </header>
      {id === 'bookmarks' && <BookmarkList onOpen={onOpen} />}
      {id === 'history' && <HistoryList onOpen={onOpen} />}
      {id === 'downloads' && <DownloadList />}
    </aside>
  );
}

function Dialog() {
  const dialog = useViewStore((view) => view.dialog);
  const close = () => useViewStore.setState({ dialog: undefined });
  if (!dialog) return null;
  // The kind of dialog is told by which key the object has. One with neither `edited` nor `page`
  // is the import dialog.
  if ('edited' in dialog) return <BookmarkEditor edited={dialog.edited} onClose={close} />;
  return 'page' in dialog ? <AddPageToSet {...dialog.page} onClose={close} /> : <ImportDialog onClose={close} />;
}

function contextItems(tab: BrowserTab, { link, image, selection, editable }: GuestTarget): MenuItem[] {
  // Returns a list of one or none, so that unusable addresses simply vanish when the results are
  // spread into the menu.
  const opens = (label: string, url: string, background: boolean) =>
    isWebAddress(url) ? [{ id: label, label, run: () => void openFrom(tab, url, background) }] : [];
  // A selection of blanks gives an empty string instead of a search. Of a long one only the first
  // 300 characters are searched, while the test for blanks looks at all of it.
  const search = selection.trim() && searchAddress(selection.slice(0, LONGEST_SEARCH));
  // A click on plain page area gets actions for the whole page, limited to those whose `can`
  // accepts this tab. An action without `can` is left out.
  if (!link && !image && !selection && !editable)
    return [ACTIONS.translate, ACTIONS.bookmark, ACTIONS.addToSet]
      .filter(({ can }) => can?.(tab))
      .map(({ label, run }) => ({
        id: label(),
        label: label(),
        run: () => run(tab),
      }));
  return [
    ...opens(tx('在新标签页里打开链接'), link, true),
    ...opens(tx('在新标签页里打开图片'), image, true),
    ...opens(tx('用 {engine} 搜索', { engine: searchEngine.get() }), search, false),
  ];
}

function Tab({ tab }: { tab: BrowserTab }) {
  const { id, url } = tab;
  const page = pageOf(id);
  const panel = useViewStore((view) => view.panel);
  // `finding` holds the id of one tab, so the bar shows only there. A blank tab has no page to
  // search and never shows it.
  const isFinding = useViewStore((view) => view.finding === id) && url !== '';
  const whole = useRef<HTMLDivElement>(null);
  const guest = useRef<{ focus(): void }>(null);
  const isBlank = url === '';

  useEffect(registerShortcuts, []);
  // On a blank tab there is no guest view, the ref is null, and the request does nothing here.
  useEffect(() => onFocusWanted('page', () => guest.current?.focus()), []);
  useEffect(() => {
    // An agent may bring up a tab while the user types elsewhere.
    const typing = document.activeElement?.closest('input, textarea, [contenteditable=true], [role=dialog]');
    // Typing within this view does not hold the focus back; typing in any other field or dialog
    // does. An open find bar for this tab also keeps its focus.
    if ((typing && !whole.current?.contains(typing)) || useViewStore.getState().finding === id) return;
    // Nor may the first letters of an address go when the tab that they are typed in is known only now.
    if (!mayTakeFocus()) return;
    // The effect depends on `isBlank` and not on the address, so moving from page to page does not
    // take the focus again.
    focusOn(isBlank ? 'address' : 'page');
  }, [id, isBlank]);

  const open: OpenSite = (address, inNewTab) => {
    // The page stays in front and keeps the focus here, because the new tab opens in the
    // background.
    if (inNewTab) return void openFrom(tab, address, true);
    void loadInTab(id, address);
    focusOn('page');
  };
  // The find and sign-in bars are keyed by tab id, so switching tabs mounts fresh ones. Without
  // the keys, a sign-in offer dismissed in one tab would stay hidden in the next.
  return (
    <div ref={whole} className="web-view" data-tab={id}>
      <Toolbar tab={tab} />
      <div className="web-body">
        <div className="web-page">
          {isFinding && <FindBar key={`find ${id}`} page={page} />}
          <SignInBar key={id} url={url} loading={tab.loading === true} open={(address) => loadInTab(id, address)} />
          {isBlank ? (
            <NewTabPage onOpen={open} />
          ) : (
            <GuestView ref={guest} page={page} menuItems={(target) => contextItems(tab, target)} />
          )}
        </div>
        {panel && <Panel id={panel} onOpen={open} />}
      </div>
      <Dialog />
    </div>
  );
}

/** A tab with its toolbar, in all the room of its parent. Nothing once the tab has closed. */
export function TabView({ id }: { id: string }) {
  // A closed tab is no longer found, and the undefined result renders nothing.
  const tab = useTabs(({ tabs }) => tabs.find((tab) => tab.id === id));
  return tab && <Tab tab={tab} />;
}
