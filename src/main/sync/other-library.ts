/*
 * Decides whether a library folder may be opened while sync is set up, and asks the user first
 * when the drive doesn't know that folder yet. True lets the opening go on, false cancels it.
 */
import { basename, resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, showMessage } from '@lumivane/runtime';
import { resolvedVaultRoot } from '../library/index.ts';
import type { Driver } from './driver.ts';

/** One folder on the drive holds one library: a second one that syncs there becomes one with it. */
export async function askBeforeJoining(driver: Driver, window: AppWindow | null, root: string): Promise<boolean> {
  if (resolve(root) === resolvedVaultRoot() || !driver.isConfigured()) return true;
  if (await driver.knows(resolve(root))) return true;
  const { folder } = await driver.status();
  const answer = await showMessage(window, {
    message: tx('「{name}」要和网盘上的书库合成一个吗？', { name: basename(root) }),
    detail: tx(
      '网盘文件夹「{folder}」里是另一个书库。一同步，两个书库的内容就混在一起，所有设备上都是。要分开的话，先停掉自动同步，再到同步设置里换一个网盘文件夹。',
      { folder },
    ),
    buttons: [tx('打开它，停掉自动同步'), tx('打开它，合成一个'), tx('取消')],
    preferred: 0,
    cancel: 2,
  });
  // Only the first button leaves the folder out of sync; the second lets both libraries merge, and
  // cancelling gives false.
  if (answer === 0) driver.leaveOut(resolve(root));
  return answer === 0 || answer === 1;
}
