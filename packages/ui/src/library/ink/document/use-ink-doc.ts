import { tx } from '@lumivane/core/i18n';
import type { InkDoc } from '@lumivane/core/ink';
import { baseName, joinPath, type Vault } from '@lumivane/core/library';
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react';
import { cleanErrorText, keepSaving, useAppStore, useLibraryFolder } from '../../../frame/app/index.ts';
import { isWriting } from '../layer/pointer.ts';
import { fileText } from './file-text.ts';
import { InkFile, type ParseInk } from './ink-file.ts';
import { keepInk } from './unwritten-ink.ts';

/** Changes the open document, as one step to undo. A change that gives the same object does nothing. */
export type UpdateInk<T> = (change: (doc: T) => T, label: string) => void;

interface Opened<T extends InkDoc> {
  file: InkFile<T>;
  views: Set<() => void>;
}

const openFiles = new WeakMap<Vault, Map<string, Opened<InkDoc>>>();

/** Views of one file share it, and it outlasts them until its edits are saved. */
function open<T extends InkDoc>(vault: Vault, set: string, path: string, parse: ParseInk<T>) {
  const files = openFiles.get(vault) ?? new Map();
  openFiles.set(vault, files);
  const key = joinPath(set, path);
  const release = () => opened.views.size === 0 && opened.file.isSaved && files.delete(key);
  const library = useLibraryFolder.getState().path;
  const keep = () => {
    if (useAppStore.getState().platform?.viaRemote) keepInk(library, set, path, opened.file.unwritten);
  };
  const opened: Opened<T> = files.get(key) ?? {
    views: new Set(),
    file: new InkFile(vault, set, path, parse, {
      changed: () => {
        for (const view of opened.views) view();
      },
      unsaved: (save) => {
        setTimeout(keep);
        void keepSaving(`ink ${key}`, {
          save: () => save().then(keep).then(release),
          text: () => '',
          file: () => ({ name: baseName(path), bytes: new TextEncoder().encode(fileText(opened.file.doc!)) }),
          undoable: true,
        });
      },
      isWriting,
      setAside: (copy) =>
        useAppStore.getState().showToast(tx('原来的手写文件读不出来，已另存为 {name}', { name: baseName(copy) })),
    }),
  };
  files.set(key, opened);
  const subscribe = (view: () => void) => {
    files.set(key, opened);
    opened.views.add(view);
    return () => {
      opened.views.delete(view);
      release();
    };
  };
  return { file: opened.file, subscribe };
}

const never = () => () => {};

/**
 * Holds an ink document: a notebook, a canvas, or at `annotationPath(source)` what is written over a source. It is null
 * while it loads. `parse` must not change between renders. The third value says what is wrong with the file, if anything.
 */
export function useInkDoc<T extends InkDoc>(
  set: string,
  path: string,
  parse: ParseInk<T>,
): [doc: T | null, update: UpdateInk<T>, problem: string | null] {
  const vault = useAppStore((app) => app.vault);
  const version = useAppStore((app) => app.vault?.sourceVersion(set, path));
  const opened = useMemo(() => vault && open(vault, set, path, parse), [vault, set, path, parse]);
  const file = opened?.file;
  const subscribe = opened?.subscribe ?? never;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is read
  useEffect(() => void file?.refresh(), [file, version]);
  const doc = useSyncExternalStore(subscribe, () => file?.doc ?? null);
  const problem = useSyncExternalStore(subscribe, () => {
    if (file?.failure) return cleanErrorText(file.failure);
    return file?.unreadable ? tx('手写文件已损坏，读不出来。继续写的话，会先把它另存一份。') : null;
  });
  const update = useCallback<UpdateInk<T>>((change, label) => file?.update(change, label), [file]);
  return [doc, update, problem];
}

/** The text of an open document while it holds more than its file. */
export function unsavedInkText(set: string, path: string): string | undefined {
  const { vault } = useAppStore.getState();
  const file = vault && openFiles.get(vault)?.get(joinPath(set, path))?.file;
  return file?.doc && !file.isSaved ? fileText(file.doc) : undefined;
}

/** Lends an ink document to work outside of any view; it is the one that the views of that file show. */
export async function withInkDoc<T extends InkDoc, Result>(
  set: string,
  path: string,
  parse: ParseInk<T>,
  work: (doc: T, update: UpdateInk<T>) => Result | Promise<Result>,
): Promise<Result> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new Error(tx('还没打开书库'));
  const { file, subscribe } = open(vault, set, path, parse);
  const release = subscribe(() => {});
  try {
    await file.refresh();
    if (!file.doc) throw file.failure;
    return await work(file.doc, (change, label) => file.update(change, label));
  } finally {
    release();
  }
}
