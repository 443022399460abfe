/*
 * Compiles a `.tex` source and files the PDF beside it in the vault. A run saves the edited text,
 * compiles it by its key and hands the bytes to `filePdf`, which overwrites the PDF of an earlier
 * run or imports a new one. The name and hash noted in the set's meta link one run to the next,
 * and a ref to the running job links `start` with `cancel`.
 */
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry, Vault } from '@lumivane/core/library';
import { useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import type { EditedSource } from '../source-editing/index.ts';

async function sha256(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', bytes as BufferSource);
  // Two digits for each byte, so 10 gives `0a`; unpadded, different digests could read the same.
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** The name of the PDF that was last made of the source, while that is still the file which was made. */
async function formerPdf(vault: Vault, { set, name }: SourceEntry): Promise<string | undefined> {
  const entry = vault.sets.get(set);
  const made = entry?.meta.compiled?.[name];
  const source = made && entry.sources.find((other) => other.name === made.name);
  const bytes = source && (await vault.readSource(set, source.path));
  // A PDF changed since has another hash and gives undefined, so it is not overwritten.
  return bytes && (await sha256(bytes)) === made?.sha256 ? source.name : undefined;
}

/** Files a compiled PDF among the sources, over nothing but its own former version. Gives its name. */
async function filePdf(vault: Vault, source: SourceEntry, pdf: Uint8Array): Promise<string> {
  const { set, folder } = source;
  const former = await formerPdf(vault, source);
  const { name } = former
    ? await vault.writeSource(set, former, pdf)
    : await vault.importSource(
        set,
        source.name.replace(/\.tex$/i, '.pdf'),
        pdf,
        folder?.includes('/') ? undefined : folder,
      );
  // Without this note the next run would find no former version and import another file.
  await vault.noteCompiled(set, source.name, name, await sha256(pdf));
  return name;
}

export interface Compiling {
  isRunning: boolean;
  /** Why the last one failed; empty when it did not. */
  log: string;
  /** Missing where this source can't be compiled. */
  start?: () => void;
  cancel(): void;
  dismiss(): void;
}

export function useCompiling(source: SourceEntry, edited: EditedSource<string>): Compiling {
  const tex = useAppStore((app) => app.platform?.tex);
  const [isRunning, setRunning] = useState(false);
  const [log, setLog] = useState('');
  // A ref, because a run in progress has to see a cancel at once; state in its closure would stay
  // as it was.
  const job = useRef<{ isCancelled: boolean }>(null);

  async function compileTexSource(): Promise<void> {
    if (!tex || job.current) return;
    const own = { isCancelled: false };
    // Set before the first await, so a second start finds it and returns.
    job.current = own;
    setRunning(true);
    setLog('');
    try {
      if (!(await edited.save())) throw new Error(tx('改动还没能保存，所以没有编译。'));
      const result = own.isCancelled ? null : await tex.compile(edited.key);
      if (!result || own.isCancelled) return;
      if (!result.ok || !result.pdf) return setLog(result.log);
      const name = await filePdf(edited.vault, source, result.pdf);
      useAppStore.getState().showToast(tx('已编译：{name}（在左栏原文里）', { name }));
    } catch (error) {
      if (!own.isCancelled) setLog(cleanErrorText(error));
    } finally {
      job.current = null;
      setRunning(false);
    }
  }

  return {
    isRunning,
    log,
    start: tex && /\.tex$/i.test(source.name) ? () => void compileTexSource() : undefined,
    cancel() {
      // The job stays in place until its `finally`, so no new run begins before the cancelled one
      // has come back.
      if (job.current) job.current.isCancelled = true;
      void tex?.cancel(edited.key).catch(() => {});
    },
    dismiss: () => setLog(''),
  };
}
