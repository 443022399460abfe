import type { QuickFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import type { Platform } from '../../../kit/platform/index.ts';
import { QUICK_SET, type QuickFileFS } from './quick-file-fs.ts';

/** What the reader of a single file can reach: that file and its window, nothing of the library. */
export function quickPlatform(
  { os, shell, windowButtons, winControls, features, closeWindow, onMenu, setThemeSource }: Platform,
  fs: QuickFileFS,
  file: QuickFile,
  onVaultChanged: Platform['onVaultChanged'],
): Platform {
  return {
    os,
    shell,
    ...(windowButtons && { windowButtons }),
    ...(winControls && { winControls }),
    ...(features && { features }),
    ...(closeWindow && { closeWindow }),
    ...(onMenu && { onMenu }),
    ...(setThemeSource && { setThemeSource }),
    fs,
    currentVault: async () => null as never,
    chooseVault: async () => null,
    openFiles: async () => [],
    ...(onVaultChanged && { onVaultChanged }),
    async mediaUrl(_set, path) {
      if (joinPath(QUICK_SET, path) !== fs.src) throw new Error(tx('读不出这个文件'));
      return file.url;
    },
  };
}
