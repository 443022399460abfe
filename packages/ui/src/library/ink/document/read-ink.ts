import { tx } from '@lumivane/core/i18n';
import { isUnreadableInk } from '@lumivane/core/ink';
import { useAppStore } from '../../../frame/app/index.ts';
import { unsavedInkText } from './use-ink-doc.ts';

/** An ink file's text with all that was written until now; null when there is none. Rejects when it can't be read. */
export async function readInkText(set: string, path: string): Promise<string | null> {
  const { vault } = useAppStore.getState();
  // On a full disk the export may be the only way to keep the last strokes.
  const text = unsavedInkText(set, path) ?? (await vault?.readSourceText(set, path)) ?? null;
  if (isUnreadableInk(path, text)) throw new Error(tx('手写文件已损坏，读不出来。'));
  return text;
}
