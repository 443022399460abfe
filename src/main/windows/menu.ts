import type { MenuCommand } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { focusedWindow, type MenuItem } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import { quitIfAllowed } from '../quitting/index.ts';
import { createWindow } from './create.ts';

const separator: MenuItem = { kind: 'separator' };

/** The page in use decides what the command means there. */
function toPage(command: MenuCommand): () => void {
  return () => {
    const window = focusedWindow();
    if (window) sendTo(window, 'menu:command', command);
  };
}

async function toggleFullScreen(): Promise<void> {
  const window = focusedWindow();
  await window?.setFullScreen(!window.isFullScreen());
}

/**
 * The application's commands in the interface's language. No system shows them as a menu bar, which belongs to the
 * browser; the keys are those that pages handle.
 */
export function buildMenu(mac = process.platform === 'darwin'): MenuItem[] {
  const main = mac ? 'Cmd' : 'Ctrl';
  return [
    {
      label: tx('文件'),
      items: [
        { label: tx('新建窗口'), keys: mac ? 'Cmd+N' : 'Ctrl+Shift+N', click: () => void createWindow() },
        separator,
        { label: tx('关闭窗口'), keys: `${main}+W`, click: toPage('close') },
        { label: tx('退出 Lumivane'), keys: `${main}+Q`, click: () => void quitIfAllowed() },
      ],
    },
    {
      label: tx('编辑'),
      items: [
        { label: tx('撤销'), keys: `${main}+Z`, click: toPage('undo') },
        { label: tx('重做'), keys: `Shift+${main}+Z`, click: toPage('redo') },
      ],
    },
    { label: tx('显示'), items: [{ label: tx('进入全屏幕'), click: () => void toggleFullScreen() }] },
    { label: tx('窗口'), items: [{ label: tx('最小化'), click: () => void focusedWindow()?.minimise() }] },
  ];
}
