/**
 * Tells the user why the app could not start or closed soon afterwards, mostly with what to do
 * before opening it again. The browser message takes the version found and the oldest one
 * accepted, and that bound is inclusive: with 100 as {oldest}, version 100 will do. KQ_CHROMIUM
 * stays as it is in both languages because the user has to recognise the setting by that name.
 */
export default {
  '{folder} 所在的磁盘满了。腾出一些空间，再打开 Lumivane。':
    'The disk that holds {folder} is full. Make some room there, then open Lumivane again.',
  '显示窗口的浏览器太旧了：这台电脑上的是 {found}，至少要 {oldest}。更新浏览器，再打开 Lumivane。':
    'The browser that shows Lumivane’s windows is too old: this computer has {found}, and version {oldest} or newer is needed. Update the browser, then open Lumivane again.',
  'KQ_CHROMIUM 指的是 {program}，但没有这个程序。': 'KQ_CHROMIUM names {program}, but there is no such program.',
  'Lumivane 的窗口由 Google Chrome、Chromium 或 Microsoft Edge 显示，这台电脑上一个也没有。装上其中一个，再打开 Lumivane。':
    'Lumivane shows its windows with Google Chrome, Chromium or Microsoft Edge, and this computer has none of them. Install one, then open Lumivane again.',
  'Lumivane 不能写入 {path}。请检查这个文件夹的权限，再打开 Lumivane。':
    'Lumivane can’t write to {path}. Check who may change this folder, then open Lumivane again.',
  'Lumivane 刚打开不久，显示窗口的浏览器就意外退出了，Lumivane 也随之关闭。请再打开一次；要是还这样，就更新这个浏览器。':
    'The browser that shows Lumivane’s windows ended unexpectedly soon after the start, so Lumivane has closed too. Open it again; if this happens once more, update that browser.',
  'Lumivane 没能启动。': 'Lumivane could not start.',
  '下载 Google Chrome': 'Get Google Chrome',
} satisfies Record<string, string>;
