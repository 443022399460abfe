/*
 * Builds the application's menu from the platform and mode of the moment. Entries run either a
 * function of the page or a command sent to the window through `winCommand`; where the platform
 * has none, a short list remains. Each entry runs from a timer, after the click that chose it has
 * been handled.
 */
import type { WindowCommand } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { MenuAction, MenuItem } from '../../../kit/controls/index.ts';
import { bindingOf, formatShortcut, isMac } from '../../../kit/shortcuts/index.ts';
import { useAppStore } from '../app-store.ts';
import { isText, toggleSearch } from '../global-keys.ts';
import { isPhoneShell } from '../send-key.ts';
import { runUndo } from '../undo/run-undo.ts';
import { closeTabOrWindow, openSettings } from '../window-actions.ts';

const separator: MenuItem = { separator: true };

/** A menu gives the focus back a moment after it has closed, and only then is it clear what a command is meant for. */
const afterwards = (run: () => unknown) => () => void setTimeout(run);

const item = (id: string, label: string, run: () => unknown, keys = ''): MenuAction => ({
  id,
  label,
  // A phone has none to press.
  keys: isPhoneShell() ? undefined : formatShortcut(keys),
  run: afterwards(run),
});

/** What the menu offers on this device. `showAbout` opens the panel that tells the version. */
export function menuItems(showAbout: () => void): MenuItem[] {
  const { platform, mode } = useAppStore.getState();
  const { winCommand } = platform ?? {};
  // A command that fails is dropped silently, since the menu has closed by then and nothing waits
  // for the answer.
  const send = (command: WindowCommand) => winCommand?.(command).catch(() => {});
  const command = (id: WindowCommand, label: string, keys?: string) => item(id, label, () => send(id), keys);
  // The focus is looked up when the entry runs, not when the menu is built. In a text field the
  // window undoes the typing; elsewhere, or without `winCommand`, the app's own steps are undone.
  const undo = (redo: boolean) => () =>
    winCommand && isText(document.activeElement) ? send(redo ? 'redo' : 'undo') : runUndo(redo);

  const steps = [
    item('undo', tx('撤销'), undo(false), bindingOf('undo')),
    item('redo', tx('重做'), undo(true), bindingOf('redo')),
  ];
  const search = item('search', tx('搜索'), toggleSearch, bindingOf('search'));
  const settings = item('settings', tx('设置…'), () => openSettings(), bindingOf('settings'));
  const about = item('about', tx('关于 Lumivane'), showAbout);
  if (!winCommand) return [...steps, separator, search, settings, about];

  // Changes only the label: the same `fullScreen` command is sent in both cases.
  const isFull = matchMedia('(display-mode: fullscreen)').matches;
  const closeWindow = () => platform?.closeWindow?.();
  // One shortcut serves both closing entries, so it is printed beside only one: in `browser` mode
  // beside the tab's, in the other modes beside the window's.
  const closeKeys = bindingOf('web.closeTab');
  return [
    item('new', tx('新建窗口'), () => platform?.newWindow?.(), bindingOf('window.new')),
    ...(mode === 'browser' ? [item('close-tab', tx('关闭标签页'), closeTabOrWindow, closeKeys)] : []),
    item('close', tx('关闭窗口'), closeWindow, mode === 'browser' ? '' : closeKeys),
    separator,
    ...steps,
    separator,
    command('cut', tx('剪切'), 'Mod+X'),
    command('copy', tx('拷贝'), 'Mod+C'),
    command('paste', tx('粘贴'), 'Mod+V'),
    command('pasteAndMatchStyle', tx('粘贴并匹配样式'), 'Shift+Mod+V'),
    command('delete', tx('删除')),
    command('selectAll', tx('全选'), 'Mod+A'),
    separator,
    command('actualSize', tx('实际大小'), 'Mod+0'),
    command('larger', tx('放大'), 'Mod+='),
    command('smaller', tx('缩小'), 'Mod+-'),
    command('fullScreen', isFull ? tx('退出全屏幕') : tx('进入全屏幕'), isMac() ? 'Ctrl+Mod+F' : 'F11'),
    item('minimise', tx('最小化'), () => platform?.winCtl?.('min')),
    separator,
    search,
    settings,
    about,
    command('quit', tx('退出 Lumivane'), isMac() ? 'Mod+Q' : ''),
  ];
}
