/*
 * Draws the bar over a tab's web page, with the address field and an overflow menu. A button or
 * menu entry gets an action id, looks it up in ACTIONS and asks it while rendering for its label,
 * whether it can run and whether it is on. Those answers come from store snapshots that trigger no
 * render themselves. Toolbar therefore subscribes to the page's store and the open panel, so that
 * its own render brings the buttons up to date.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { Check, Ellipsis, Star, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { IconButton } from '../../kit/controls/index.ts';
import { ownBindings } from '../../kit/shortcuts/index.ts';
import { useBookmarks } from '../bookmarks/index.ts';
import { Dropdown } from '../controls/index.ts';
import { useDownloads } from '../downloads/index.ts';
import { ExtensionMenu } from '../extensions/index.ts';
import { type BrowserTab, pageOf } from '../tabs/index.ts';
import { PageTranslateButton, TranslateExtItem } from '../translation/index.ts';
import { VideoMenu } from '../video/index.ts';
import { AddressBar } from './AddressBar.tsx';
import { ACTIONS, type ActionId, keysOf } from './actions.ts';
import { useViewStore } from './view-store.ts';

interface ActionButtonProps {
  id: ActionId;
  tab: BrowserTab;
  className?: string;
  /**
   * Overrides the action's `isOn`, even with false; left out, `isOn` decides. The bookmark button
   * needs it because its action has no `isOn`.
   */
  pressed?: boolean;
  /** In place of the action's own icon. */
  children?: ReactNode;
  /**
   * Called just before the action runs. The menu passes its `close` here.
   */
  onRun?(): void;
}

function ActionButton({ id, tab, className, pressed, children, onRun }: ActionButtonProps) {
  const action = ACTIONS[id];
  const keys = keysOf(action);
  return (
    <IconButton
      label={keys ? tx('{name}（{keys}）', { name: action.label(), keys }) : action.label()}
      className={className}
      pressed={pressed ?? action.isOn?.()}
      disabled={action.can?.(tab) === false}
      onClick={() => {
        onRun?.();
        action.run(tab);
      }}
    >
      {children ?? <action.icon size={16} aria-hidden />}
    </IconButton>
  );
}

const MENU_BUTTONS: ActionId[] = ['forward', 'zoomOut', 'zoomReset', 'zoomIn', 'copyLink'];
/**
 * Each inner list is drawn after a separator keyed by its first id, so a list must not be empty
 * and no two may start with the same id.
 */
const MENU: ActionId[][] = [
  ['newTab', 'reopen'],
  ['find', 'translate', 'addToSet', 'openOutside'],
  ['bookmarks', 'history', 'downloads'],
  ['settings'],
];

function MoreMenu({ tab }: { tab: BrowserTab }) {
  // An action that is on shows a check mark where its shortcut would stand. One without `can`
  // stays enabled, since only an explicit false disables the entry.
  const entry = (id: ActionId, close: () => void) => {
    const action = ACTIONS[id];
    return (
      <button
        key={id}
        type="button"
        role="menuitem"
        className="menu-item"
        disabled={action.can?.(tab) === false}
        onClick={() => {
          // The menu is told to close before the action runs, so an action that asks for the
          // keyboard, such as `find`, does so after that.
          close();
          action.run(tab);
        }}
      >
        <span className="menu-icon">
          <action.icon size={15} aria-hidden />
        </span>
        <span className="menu-label">{action.label()}</span>
        {action.isOn?.() ? <Check size={14} aria-hidden /> : <kbd className="menu-keys">{keysOf(action)}</kbd>}
      </button>
    );
  };
  return (
    <Dropdown label={tx('更多')} icon={<Ellipsis size={16} aria-hidden />} width={300} role="menu">
      {(close) => (
        <>
          <div className="web-menu-buttons">
            {MENU_BUTTONS.map((id) => (
              <ActionButton key={id} id={id} tab={tab} onRun={close} />
            ))}
          </div>
          {MENU.flatMap((ids) => [
            <hr key={`before ${ids[0]}`} className="menu-sep" />,
            ...ids.map((id) => entry(id, close)),
          ])}
        </>
      )}
    </Dropdown>
  );
}

export function Toolbar({ tab }: { tab: BrowserTab }) {
  const page = pageOf(tab.id);
  // Taken without a selector, so any change in the page's state renders the bar again. The back,
  // forward and zoom buttons rely on this: their `can` reads the same store through `getState()`.
  const { id: guest, url, loading, zoom } = useStore(page.store);
  const isBookmarked = useBookmarks().some((bookmark) => bookmark.url === tab.url);
  // Looks through both lists, so a download that is still in `unrecorded` marks the button as busy
  // too.
  const isDownloading = useDownloads(({ items, unrecorded }) =>
    [...unrecorded, ...items].some(({ state }) => state === 'progressing'),
  );
  // The value is dropped on purpose. The subscription renders the bar when a panel opens or
  // closes; without it the bookmarks and downloads buttons could keep a stale pressed state.
  useViewStore((view) => view.panel);
  ownBindings.use();
  // Rounded before it is compared with 100: 1.1 * 100 gives 110.00000000000001 and shows as 110,
  // while a zoom of 1.004 counts as 100 and hides the zoom button.
  const percent = Math.round(zoom * 100);
  return (
    <div className="web-toolbar" aria-busy={loading}>
      <ActionButton id="back" tab={tab} />
      <ActionButton id="forward" tab={tab} className="web-wide" />
      {loading ? (
        <IconButton label={tx('停止加载')} onClick={() => page.order({ stop: true })}>
          <X size={16} aria-hidden />
        </IconButton>
      ) : (
        <ActionButton id="reload" tab={tab} />
      )}
      <AddressBar key={tab.id} tab={tab}>
        {percent !== 100 && (
          <ActionButton id="zoomReset" tab={tab} className="web-zoom">
            {percentText(percent)}
          </ActionButton>
        )}
        {tab.url && (
          <ActionButton id="bookmark" tab={tab} className="web-star" pressed={isBookmarked}>
            <Star size={15} aria-hidden />
          </ActionButton>
        )}
      </AddressBar>
      {guest !== null && <VideoMenu key={guest} guest={guest} url={url} />}
      <PageTranslateButton page={page} className="web-wide" />
      <ActionButton id="addToSet" tab={tab} className="web-wide" />
      <ActionButton id="bookmarks" tab={tab} className="web-wide" />
      <ActionButton id="downloads" tab={tab} className={isDownloading ? 'web-busy' : 'web-wide'} />
      <ExtensionMenu url={tab.url}>
        <TranslateExtItem page={page} />
      </ExtensionMenu>
      <MoreMenu tab={tab} />
    </div>
  );
}
