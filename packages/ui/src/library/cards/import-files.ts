import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { create } from 'zustand';
import { awaitChange, cleanErrorText, nextNonce, useAppStore } from '../../frame/app/index.ts';
import { firstNames, type ImportFile, importTogether, StoppedImport } from './import-file.ts';

const refusal = (reason: string, files: readonly string[]): string =>
  tx('{n} 个文件没有导入（{names}）：{reason}', { n: files.length, names: firstNames(files), reason });

/** The sets that are taking files in, each as often as it does. */
const useImports = create<{ sets: string[] }>()(() => ({ sets: [] }));

export const useIsImporting = (set: string): boolean => useImports(({ sets }) => sets.includes(set));

/** So much is taken in side by side. More would keep other work on the set waiting, and fill the memory. */
const MOST_FILES = 16;
const MOST_BYTES = 32 * 1024 * 1024;

function groupsOf(files: readonly ImportFile[]): ImportFile[][] {
  const groups: ImportFile[][] = [];
  let bytes = 0;
  for (const file of files) {
    const size = file.data?.length ?? file.blob?.size ?? 0;
    const group = groups.at(-1);
    bytes += size;
    if (group && group.length < MOST_FILES && bytes <= MOST_BYTES) group.push(file);
    else {
      groups.push([file]);
      bytes = size;
    }
  }
  return groups;
}

const PROGRESS_MS = 1000;

/** Says each second how far an import is, beside a button that stops it. Gives the function that ends it. */
function showProgress(total: number, done: () => number, stopping: AbortController): () => void {
  let own: number | undefined;
  /** The message that stood there a second ago. */
  let last: number | undefined;
  const timer = setInterval(() => {
    const { toast, patch, showToast } = useAppStore.getState();
    const isClosed = own !== undefined && toast === null && last === own;
    if (isClosed || stopping.signal.aborted) return clearInterval(timer);
    last = toast?.nonce;
    // Another message has its time first.
    if (own !== undefined && toast && last !== own) return;
    if (!toast || last !== own) own = nextNonce();
    last = own;
    const stop = () => {
      stopping.abort();
      showToast(tx('导入已停止'));
    };
    patch({ toast: { text: tx('正在导入… {done} / {total}', { done: done(), total }), nonce: own!, stop } });
  }, PROGRESS_MS);
  return () => clearInterval(timer);
}

async function importInGroups(
  set: string,
  files: readonly ImportFile[],
  folder?: string,
  also?: string,
): Promise<SourceEntry[]> {
  const taken: SourceEntry[] = [];
  const refused = new Map<string, string[]>();
  const refuse = (names: string[], error: unknown) => {
    // The browser's own words, in English, are about a file that has gone or can't be read.
    const isUnread = error instanceof DOMException;
    const reason = isUnread ? tx('读不到文件：{name}', { name: names.join() }) : cleanErrorText(error);
    refused.set(reason, [...(refused.get(reason) ?? []), ...names]);
  };
  let done = 0;
  const stopping = new AbortController();
  const endProgress = showProgress(files.length, () => done, stopping);
  useImports.setState(({ sets }) => ({ sets: [...sets, set] }));
  try {
    for (const group of groupsOf(files)) {
      if (stopping.signal.aborted) break;
      const names = group.map(({ name }) => name);
      try {
        for (const [at, result] of (await importTogether(set, group, folder, stopping.signal)).entries())
          if (result.status === 'fulfilled') taken.push(result.value);
          else if (!(result.reason instanceof StoppedImport)) refuse([names[at]!], result.reason);
      } catch (error) {
        refuse(names, error);
      }
      done += group.length;
    }
  } finally {
    endProgress();
    useImports.setState(({ sets }) => ({ sets: sets.toSpliced(sets.indexOf(set), 1) }));
  }
  const lines = [...refused].map(([reason, names]) => (files.length > 1 || also ? refusal(reason, names) : reason));
  if (also) lines.push(also);
  const isStopped = stopping.signal.aborted;
  if (isStopped) lines.unshift(tx('导入已停止'));
  if (taken.length > 1 && (isStopped || lines.length === 0)) lines.push(tx('已导入 {n} 份原文', { n: taken.length }));
  if (lines.length > 0) useAppStore.getState().showToast(lines.join('\n'));
  return taken;
}

/**
 * Imports several files and says which ones could not be taken, in one message with what else is to be said of them. When
 * the user stops it, those stay that have come in. A window that is closed goes once all are there.
 */
export const importFiles = (...files: Parameters<typeof importInGroups>): Promise<SourceEntry[]> =>
  awaitChange(importInGroups(...files), true);
