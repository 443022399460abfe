/*
 * Turns an error that kept the application from starting into a text for the user, prints it, and
 * shows it in a message that needs no browser window. Where another browser would help, the
 * message also offers a download, whose page opens if the user accepts.
 */
import { loadEnglish, tx } from '@lumivane/core/i18n';
import { OLDEST, openOutside, StartFault, showWithoutWindow } from '@lumivane/runtime';

const BROWSER = 'https://www.google.com/chrome/';
const NOT_ALLOWED = ['EACCES', 'EPERM', 'EROFS'];

const full = (folder: string) => tx('{folder} 所在的磁盘满了。腾出一些空间，再打开 Lumivane。', { folder });

function textOf(fault: Error & { code?: string; path?: string }): string {
  if (fault instanceof StartFault) {
    const { reason, about } = fault;
    if (reason === 'full disk') return full(about);
    if (reason === 'old browser')
      return tx('显示窗口的浏览器太旧了：这台电脑上的是 {found}，至少要 {oldest}。更新浏览器，再打开 Lumivane。', {
        found: about,
        oldest: OLDEST,
      });
    if (reason === 'browser ended') {
      const text = tx(
        'Lumivane 刚打开不久，显示窗口的浏览器就意外退出了，Lumivane 也随之关闭。请再打开一次；要是还这样，就更新这个浏览器。',
      );
      return `${text}\n\n${about}`;
    }
    // Reached by the reasons not handled above: a non-empty `about` is the program that the
    // variable names, an empty one means that no browser was found.
    if (about) return tx('KQ_CHROMIUM 指的是 {program}，但没有这个程序。', { program: about });
    return tx(
      'Lumivane 的窗口由 Google Chrome、Chromium 或 Microsoft Edge 显示，这台电脑上一个也没有。装上其中一个，再打开 Lumivane。',
    );
  }
  const { code = '', path, message } = fault;
  // Without a path there is no folder to name, so such an error falls through to the general text.
  if (path && code === 'ENOSPC') return full(path);
  if (path && NOT_ALLOWED.includes(code))
    return tx('Lumivane 不能写入 {path}。请检查这个文件夹的权限，再打开 Lumivane。', { path });
  // Only those who wrote the program know what this means.
  console.error(fault);
  return `${tx('Lumivane 没能启动。')}\n\n${message}`;
}

/** Says why no window comes, in the terminal and in a message of the system's. Resolves when the user has closed that. */
export async function tellFault(fault: Error): Promise<void> {
  // Comes before `textOf`, whose texts go through `tx`. A failure here is ignored, so that the
  // fault itself still gets told.
  await loadEnglish().catch(() => {});
  const text = textOf(fault);
  console.error(text);
  const helps = fault instanceof StartFault && ['no browser', 'old browser'].includes(fault.reason);
  const offer = helps ? tx('下载 Google Chrome') : undefined;
  if (await showWithoutWindow({ text, close: tx('关闭'), offer })) await openOutside(BROWSER).catch(console.error);
}
