import { getLang, tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type ImportFile, importSourceFile } from './import-file.ts';

/** Further files that were refused for the same reason are only counted. */
const MOST_NAMES = 3;

function refusal(reason: string, files: readonly string[]): string {
  const shown = files.length > MOST_NAMES ? [...files.slice(0, MOST_NAMES), '…'] : files;
  const names = new Intl.ListFormat(getLang(), { style: 'narrow' }).format(shown);
  return tx('{n} 个文件没有导入（{names}）：{reason}', { n: files.length, names, reason });
}

/** The sets that are taking files in, each as often as it does. */
const useImports = create<{ sets: string[] }>()(() => ({ sets: [] }));

export const useIsImporting = (set: string): boolean => useImports(({ sets }) => sets.includes(set));

/** Imports several files and says which ones could not be taken. */
export async function importFiles(set: string, files: readonly ImportFile[], folder?: string): Promise<SourceEntry[]> {
  const taken: SourceEntry[] = [];
  const refused = new Map<string, string[]>();
  const { vault, showToast } = useAppStore.getState();
  const takeAll = async () => {
    for (const file of files) {
      try {
        taken.push(await importSourceFile(set, file, folder));
      } catch (error) {
        const reason = cleanErrorText(error);
        refused.set(reason, [...(refused.get(reason) ?? []), file.name]);
      }
    }
  };
  useImports.setState(({ sets }) => ({ sets: [...sets, set] }));
  try {
    await (vault ? vault.addTogether(set, takeAll) : takeAll());
  } finally {
    useImports.setState(({ sets }) => ({ sets: sets.toSpliced(sets.indexOf(set), 1) }));
  }
  const lines = [...refused].map(([reason, names]) => (files.length > 1 ? refusal(reason, names) : reason));
  if (lines.length > 0) showToast(lines.join('\n'));
  else if (taken.length > 1) showToast(tx('已导入 {n} 份原文', { n: taken.length }));
  return taken;
}
