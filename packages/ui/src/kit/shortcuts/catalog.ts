import { tx } from '@lumivane/core/i18n';
import { musicShortcuts } from './music-shortcuts.ts';

export type ShortcutGroup = '通用' | '阅读' | '浏览器' | '音乐';

export interface ShortcutEntry {
  id: string;
  group: ShortcutGroup;
  label: () => string;
  /** Default bindings; empty for none. */
  mac: string;
  other: string;
  /** The part of the music editor in which it works. */
  scope?: string;
  /** The mode without which it has nothing to do. */
  mode?: 'zarize' | 'browser' | 'bot' | 'music';
  /** Rests while text is being typed, so that it may be a plain key. */
  outsideText?: true;
  /** The embedded web pages that hand it back while they have the keys; all others keep it for themselves. */
  fromPages: 'all' | 'browser' | 'none';
}

type More = Pick<ShortcutEntry, 'mode' | 'outsideText'>;

const entries =
  <From extends ShortcutEntry['fromPages']>(group: ShortcutGroup, fromPages: From, mode?: ShortcutEntry['mode']) =>
  <Id extends string>(id: Id, label: () => string, mac: string, other = mac, more: More = {}) => ({
    id,
    group,
    label,
    mac,
    other,
    fromPages,
    ...(mode && { mode }),
    ...more,
  });

const everywhere = entries('通用', 'all');
const besidePages = entries('通用', 'browser');
const awayFromPages = entries('通用', 'none');
const reading = entries('阅读', 'none');
const web = entries('浏览器', 'browser', 'browser');

const otherShortcuts = [
  everywhere('home.reading', () => tx('阅读'), 'Alt+1'),
  everywhere('home.zarize', () => 'Zarize', 'Alt+2', 'Alt+2', { mode: 'zarize' }),
  everywhere('home.browser', () => tx('浏览器'), 'Alt+3', 'Alt+3', { mode: 'browser' }),
  everywhere('home.bot', () => tx('Bot⟨模式⟩'), 'Alt+4', 'Alt+4', { mode: 'bot' }),
  everywhere('home.music', () => tx('音乐'), 'Alt+5', 'Alt+5', { mode: 'music' }),
  besidePages('sidebar', () => tx('左侧栏'), 'Mod+\\'),
  awayFromPages('sidebar2', () => tx('左侧栏（不在输入文字时）'), 'Mod+B', 'Mod+B', { outsideText: true }),
  besidePages('inspector', () => tx('检查器'), 'Shift+Mod+\\'),
  awayFromPages('search', () => tx('搜索'), 'Mod+K'),
  besidePages('settings', () => tx('设置'), 'Mod+,'),
  awayFromPages('immersive', () => tx('隐藏顶栏'), 'Shift+Mod+F', 'Shift+Mod+F', { outsideText: true }),
  besidePages('menu', () => tx('菜单'), '', 'F10'),
  besidePages('window.new', () => tx('新建窗口'), 'Mod+N', 'Shift+Mod+N'),
  besidePages('web.closeTab', () => tx('关闭窗口'), 'Mod+W'),
  besidePages('nav.back', () => tx('后退'), 'Mod+[', 'Alt+ArrowLeft'),
  besidePages('nav.forward', () => tx('前进'), 'Mod+]', 'Alt+ArrowRight'),
  besidePages('panel.overview', () => tx('对话概览'), 'Shift+Mod+O', 'Shift+Mod+O', { mode: 'zarize' }),
  awayFromPages('undo', () => tx('撤销'), 'Mod+Z', 'Mod+Z', { outsideText: true }),
  awayFromPages('redo', () => tx('重做'), 'Shift+Mod+Z', 'Shift+Mod+Z', { outsideText: true }),

  reading('view.read', () => tx('只看原文'), 'Mod+1', 'Mod+1', { outsideText: true }),
  reading('view.split', () => tx('原文和脑图'), 'Mod+2', 'Mod+2', { outsideText: true }),
  reading('view.map', () => tx('只看脑图'), 'Mod+3', 'Mod+3', { outsideText: true }),
  reading('view.note', () => tx('笔记'), 'Mod+4', 'Mod+4', { outsideText: true }),

  web('web.address', () => tx('地址栏'), 'Mod+L'),
  web('web.newTab', () => tx('新标签页'), 'Mod+T'),
  web('web.reopen', () => tx('重新打开关掉的标签页'), 'Shift+Mod+T'),
  web('web.reload', () => tx('刷新网页'), 'Mod+R'),
  web('web.back', () => tx('网页后退'), 'Mod+ArrowLeft', 'Mod+['),
  web('web.forward', () => tx('网页前进'), 'Mod+ArrowRight', 'Mod+]'),
  web('web.find', () => tx('在网页里查找'), 'Mod+F'),
  web('web.history', () => tx('浏览记录'), 'Mod+Y', 'Mod+H'),
  web('web.bookmark', () => tx('收藏网页'), 'Mod+D'),
  web('web.translate', () => tx('翻译网页'), 'Shift+Mod+L'),
];

/** A shortcut that web pages hand back: its `fromPages` isn't `none`. */
export type GlobalKey = Exclude<(typeof otherShortcuts)[number], { fromPages: 'none' }>['id'];

/** Every shortcut of the interface, in the order in which the settings list them. */
export const SHORTCUT_CATALOG: readonly ShortcutEntry[] = [...otherShortcuts, ...musicShortcuts];

const byId = new Map(SHORTCUT_CATALOG.map((entry) => [entry.id, entry]));
export const shortcutEntry = (id: string): ShortcutEntry | undefined => byId.get(id);

const TITLES: Readonly<Record<ShortcutGroup, () => string>> = {
  通用: () => tx('通用'),
  阅读: () => tx('阅读'),
  浏览器: () => tx('浏览器'),
  音乐: () => tx('音乐'),
};
export const groupTitle = (group: ShortcutGroup): string => TITLES[group]();
