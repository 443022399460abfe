/*
 * Defines what can be done with a browser tab as one table of actions, each with its label, icon,
 * optional shortcut, conditions and effect. A caller checks `can` with a tab and then passes the
 * same tab to `run`, which orders something from the tab's page, changes the view store or calls
 * the tab, bookmark or translation functions. Conditions are computed from current state at each
 * call and nothing is cached here, so a component that shows them has to subscribe to the state
 * behind them.
 */
import { tx } from '@lumivane/core/i18n';
import {
  ArrowLeft,
  ArrowRight,
  BookMarked,
  BookPlus,
  Download,
  ExternalLink,
  History,
  Languages,
  Link,
  Plus,
  RotateCw,
  Scan,
  Search,
  Settings,
  Star,
  TextCursorInput,
  Undo2,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { type Icon, openSettings } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { bindingOf, formatShortcut, type GlobalKey } from '../../kit/shortcuts/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { addBookmarks } from '../bookmarks/index.ts';
import { say } from '../controls/index.ts';
import { type BrowserTab, canReopen, isLoadingTitle, openTab, pageOf, reopenTab } from '../tabs/index.ts';
import { canTranslate, toggleTranslation } from '../translation/index.ts';
import { focusOn, type PanelId, togglePanel, useViewStore } from './view-store.ts';

/** The toolbar, the menu and the keyboard all read these. */
export interface Action {
  /**
   * A function, so that the text is looked up when it is shown and not once when the module loads.
   */
  label(): string;
  icon: Icon;
  /** Its id in the catalogue of shortcuts. */
  shortcut?: GlobalKey;
  /**
   * Left out, the action is open to every tab. Callers test for `=== false`, so undefined counts
   * as yes.
   */
  can?(tab: BrowserTab): boolean;
  isOn?(): boolean;
  /**
   * Callers ignore the result, which may be a promise, as with `copyLink`.
   */
  run(tab: BrowserTab): unknown;
}

/**
 * Must stay in ascending order: zooming in takes the first larger step, zooming out the last
 * smaller one.
 */
const ZOOMS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

const stateOf = ({ id }: BrowserTab) => pageOf(id).store.getState();
const hasPage = ({ url }: BrowserTab) => url !== '';
/**
 * Stricter than `hasPage`: a tab whose url is filled but is no web address can be reloaded and
 * searched, but not bookmarked or copied.
 */
const hasAddress = ({ url }: BrowserTab) => isWebAddress(url);

/**
 * `next` gives the wanted zoom, or undefined when there is nowhere to go, which disables the
 * action. The steps leave a tolerance of 0.01 around the present zoom, so a page at 0.3333 counts
 * as standing on 0.33: in leads to 0.5, out to 0.25. At 5 zooming in finds no step and `can` is
 * false.
 */
function zoom(label: () => string, icon: Icon, next: (now: number) => number | undefined): Action {
  const wanted = (tab: BrowserTab) => next(stateOf(tab).zoom);
  const can = (tab: BrowserTab) => hasPage(tab) && wanted(tab) !== undefined;
  return { label, icon, can, run: (tab) => pageOf(tab.id).order({ zoom: wanted(tab) ?? 1 }) };
}

const panel = (id: PanelId, label: () => string, icon: Icon): Action => ({
  ...{ label, icon },
  isOn: () => useViewStore.getState().panel === id,
  run: () => togglePanel(id),
});

const actions = {
  address: { label: () => tx('地址栏'), icon: TextCursorInput, shortcut: 'web.address', run: () => focusOn('address') },
  newTab: { label: () => tx('新标签页'), icon: Plus, shortcut: 'web.newTab', run: () => openTab() },
  reopen: {
    label: () => tx('重新打开关掉的标签页'),
    icon: Undo2,
    shortcut: 'web.reopen',
    can: canReopen,
    run: reopenTab,
  },
  back: {
    ...{ label: () => tx('网页后退'), icon: ArrowLeft, shortcut: 'web.back' },
    can: (tab) => stateOf(tab).canBack,
    run: ({ id }) => pageOf(id).order({ go: -1 }),
  },
  forward: {
    ...{ label: () => tx('网页前进'), icon: ArrowRight, shortcut: 'web.forward' },
    can: (tab) => stateOf(tab).canForward,
    run: ({ id }) => pageOf(id).order({ go: 1 }),
  },
  reload: {
    label: () => tx('刷新网页'),
    icon: RotateCw,
    shortcut: 'web.reload',
    can: hasPage,
    run: ({ id }) => pageOf(id).reload(),
  },
  find: {
    ...{ label: () => tx('在网页里查找'), icon: Search, shortcut: 'web.find', can: hasPage },
    // Both fields are set at once, and `focus` is a new object each time, so asking again while
    // the search is open moves the keyboard there again.
    run: ({ id }) => useViewStore.setState({ finding: id, focus: { on: 'find' } }),
  },
  bookmark: {
    ...{ label: () => tx('收藏网页'), icon: Star, shortcut: 'web.bookmark', can: hasAddress },
    run({ url, title }) {
      // The placeholder title of a loading page is not stored as the bookmark's name. The dialog
      // opens even if nothing was added; `isNew` is then false.
      const { added } = addBookmarks([{ url, title: isLoadingTitle(title) ? '' : title }]);
      useViewStore.setState({ dialog: { edited: { bookmark: url, isNew: added > 0 } } });
    },
  },
  translate: {
    ...{ label: () => tx('翻译网页'), icon: Languages, shortcut: 'web.translate' },
    can: ({ id }) => canTranslate(pageOf(id)),
    run: ({ id }) => toggleTranslation(pageOf(id)),
  },
  addToSet: {
    ...{ label: () => tx('加入集合'), icon: BookPlus, can: hasAddress },
    run: ({ url, title }) => useViewStore.setState({ dialog: { page: { url, title } } }),
  },
  copyLink: {
    ...{ label: () => tx('复制链接'), icon: Link, can: hasAddress },
    run: async ({ url }) => (await copyText(url)) && say(tx('已复制')),
  },
  openOutside: {
    ...{ label: () => tx('用系统浏览器打开'), icon: ExternalLink, can: hasAddress },
    run: ({ url }) => window.open(url, '_blank', 'noopener'),
  },
  zoomIn: zoom(
    () => tx('放大'),
    ZoomIn,
    (now) => ZOOMS.find((step) => step > now + 0.01),
  ),
  zoomOut: zoom(
    () => tx('缩小'),
    ZoomOut,
    (now) => ZOOMS.findLast((step) => step < now - 0.01),
  ),
  zoomReset: zoom(
    () => tx('实际大小'),
    Scan,
    (now) => (Math.abs(now - 1) > 0.01 ? 1 : undefined),
  ),
  bookmarks: panel('bookmarks', () => tx('书签'), BookMarked),
  history: { ...panel('history', () => tx('浏览记录'), History), shortcut: 'web.history' },
  downloads: panel('downloads', () => tx('下载内容'), Download),
  settings: { label: () => tx('浏览器设置'), icon: Settings, run: () => openSettings('browser') },
} satisfies Record<string, Action>;

export type ActionId = keyof typeof actions;
/**
 * Widened to `Action`, so that optional members such as `can` may be read for any id, while
 * `ActionId` keeps the exact names.
 */
export const ACTIONS: Record<ActionId, Action> = actions;

/** As people read them; empty without a shortcut. */
export const keysOf = ({ shortcut }: Action): string => (shortcut ? formatShortcut(bindingOf(shortcut)) : '');
