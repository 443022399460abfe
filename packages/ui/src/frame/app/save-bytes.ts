import { tx } from '@lumivane/core/i18n';
import { cleanName } from '@lumivane/core/library';
import { download } from '../../kit/platform/index.ts';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

/** Hands a file to the user: by the system's save dialog, else its share sheet, else as a download. */
export async function saveBytes(name: string, bytes: Uint8Array): Promise<void> {
  const { platform, showToast } = useAppStore.getState();
  if (platform?.exporter) {
    const path = await platform.exporter.save(name, bytes);
    if (path) showToast(tx('已导出：{v0}', { v0: path.split(/[\\/]/).at(-1) ?? path }));
    return;
  }
  if (platform?.share) {
    return platform.share(name, bytes).catch((error) => {
      const message = cleanErrorText(error);
      if (!/cancel/i.test(message)) showToast(tx('导出失败：{v0}', { v0: message }));
    });
  }
  download(name, bytes);
}

/** Runs an export and says why it failed, if it did. */
export async function exporting(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    useAppStore.getState().showToast(tx('导出失败：{message}', { message: cleanErrorText(error) }));
  }
}

/** A title as a file name, in one line and with room for an extension. */
export const fileNameOf = (title: string): string => cleanName(title.replace(/[\s\p{Cc}]+/gu, ' ')) || tx('脑图');
