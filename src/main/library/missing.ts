import { stat } from 'node:fs/promises';
import { setTimeout } from 'node:timers/promises';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, showMessage } from '@lumivane/runtime';
import { realWindows } from '../window-list/index.ts';
import { reloadWhenSaved } from '../windows/index.ts';
import type { LibraryChange } from './news.ts';
import type { Roots } from './roots.ts';

/** Between two looks for the library. */
const PAUSE = 3000;

/** An empty shelf alone would look as if all notes were lost. */
const tell = (window: AppWindow | null, path: string) =>
  showMessage(window, {
    message: tx('找不到书库文件夹 {path}。它所在的磁盘接上了吗？', { path }),
    detail: tx(
      '现在打开的是本机书库，原来的书库没有动过。接上磁盘，它就会自己打开；文件夹换了名字或地方的话，在设置的「书库位置」里重新选它。',
    ),
    buttons: [tx('关闭')],
  });

/** What somebody has written, also in a chat. The other hidden files change by themselves. */
const isOwners = (path: string) => !path.startsWith('.') || path.startsWith('.vibe/.ai/chats/');

/** Who has written here meanwhile would look for it in vain. */
async function mayOpen(path: string, root: string): Promise<boolean> {
  const answer = await showMessage(realWindows()[0] ?? null, {
    message: tx('书库 {path} 又在了', { path }),
    detail: tx('刚才写的内容留在本机书库里：{root}', { root }),
    buttons: [tx('打开原来的书库'), tx('留在本机书库')],
  });
  return answer === 0;
}

/**
 * Another library stands in for the user's. At a login the application is often there before the disk, or the network
 * drive: once that is back, the user's is opened.
 */
export function standIn(
  window: AppWindow | null,
  path: string,
  roots: Roots,
  onChange: (listener: (change: LibraryChange) => void) => () => void,
): void {
  let isWritten = false;
  const stopListening = onChange(({ paths }) => {
    isWritten ||= paths.some(isOwners);
  });

  async function awaitReturn(): Promise<void> {
    do {
      await setTimeout(PAUSE, undefined, { ref: false });
      if (roots.missing() !== path) return;
      // A network drive may answer late.
      await stat(path).catch(() => {});
    } while (!roots.hasReturned());
    if (isWritten && !(await mayOpen(path, roots.resolved()))) return;
    roots.goBack();
    const [first] = realWindows();
    // The others follow it.
    if (first) reloadWhenSaved(first);
  }

  tell(window, path).catch((error) => console.error(error));
  awaitReturn()
    .catch((error) => console.error(error))
    .finally(stopListening);
}
