import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type ImportFile, importSourceFile } from './import-file.ts';

/** Imports several files and says which ones could not be taken. */
export async function importFiles(set: string, files: readonly ImportFile[], folder?: string): Promise<SourceEntry[]> {
  const taken: SourceEntry[] = [];
  const refused = new Set<string>();
  for (const file of files) {
    try {
      taken.push(await importSourceFile(set, file, folder));
    } catch (error) {
      refused.add(cleanErrorText(error));
    }
  }
  const { showToast } = useAppStore.getState();
  if (refused.size > 0) showToast([...refused].join('\n'));
  else if (taken.length > 1) showToast(tx('已导入 {n} 份原文', { n: taken.length }));
  return taken;
}
