/*
 * Keeps, for each open PDF, a store with its own outline and the one a model made, and the
 * functions that make, cancel and restore. Both outlines are loaded on creation; a made one is
 * saved as JSON in the vault and found again at the next opening. The `making` controller marks a
 * run in progress and is also the means to stop it.
 */
import type { CompletionRequest } from '@lumivane/core/channels';
import { noModel } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import { createStore } from 'zustand';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { completeUnlessStopped } from '../../../kit/platform/index.ts';
import { fileLength, type PdfDocument } from '../document/open.ts';
import { type ContentsItem, pdfOutline } from './outline.ts';

interface ContentsState {
  /** What the PDF brings with it; nothing until it is read. */
  own?: ContentsItem[];
  /** What a model made, which shows in its place. */
  made?: ContentsItem[];
  /** There while a model is at work. */
  making?: AbortController;
  error?: string;
}

/**
 * Checks stored JSON down through the children before it is trusted as a tree. The height is not
 * checked; a null entry fails at the title, before its page is read.
 */
const areItems = (items: unknown): items is ContentsItem[] =>
  Array.isArray(items) &&
  items.every((item) => typeof item?.title === 'string' && Number.isInteger(item.page) && areItems(item.children));

function createContents(set: string, opened: PdfDocument) {
  const store = createStore<ContentsState>(() => ({}));
  const { vault, platform, showToast } = useAppStore.getState();

  /** Named by the document itself, so that it outlasts a renaming and is not taken for another file's. */
  const path = joinPath(set, `.ai/contents/${opened.fingerprints[0]}-${fileLength(opened)}.json`);

  async function stored(): Promise<ContentsItem[] | undefined> {
    // A missing file or broken JSON throws here, and the caller turns that into undefined, the
    // same as a wrong shape.
    const items: unknown = JSON.parse((await vault?.fs.readText(path)) ?? '');
    return areItems(items) ? items : undefined;
  }

  async function make(): Promise<void> {
    const ai = platform?.ai;
    // One run at a time: a second call while `making` is set does nothing.
    if (!ai || store.getState().making) return;
    const making = new AbortController();
    const { signal } = making;
    store.setState({ making, error: undefined });
    try {
      const [{ aiOutline }, { effective }] = await Promise.all([import('./ai-outline.ts'), ai.status()]);
      if (!effective.ocr && !effective.chat) throw noModel();
      const complete = (request: CompletionRequest) => completeUnlessStopped(ai, request, signal);
      const made = await aiOutline(opened, { complete, sees: effective.ocr !== null, signal });
      // After a cancel the state may already belong to a newer run, so a stopped one must leave it
      // alone, here and in the catch.
      if (signal.aborted) return;
      // Shown before it is saved, so a failed write costs only the saved copy: the contents stay
      // and the error appears with them.
      store.setState({ made });
      await vault?.fs.writeText(path, JSON.stringify(made, null, 2));
      store.setState({ making: undefined });
    } catch (error) {
      if (!signal.aborted) store.setState({ making: undefined, error: cleanErrorText(error) });
    }
  }

  function cancel(): void {
    store.getState().making?.abort();
    // Cleared at once, without waiting for the model's call to end, so a new run can begin
    // immediately.
    store.setState({ making: undefined });
  }

  async function restore(): Promise<void> {
    try {
      // The file goes first; if that fails, the made contents stay on show and still match what is
      // stored.
      await vault?.fs.remove(path);
      store.setState({ made: undefined, error: undefined });
      showToast(tx('已恢复 PDF 自带目录'));
    } catch (error) {
      store.setState({ error: cleanErrorText(error) });
    }
  }

  // Each read has its own catch, so one failure does not lose the other. Both results are set
  // together, so `own` being there means the stored contents have been looked for too.
  void Promise.all([pdfOutline(opened).catch(() => []), stored().catch(() => undefined)]).then(([own, made]) =>
    store.setState({ own, made }),
  );
  return { store, make, cancel, restore };
}

export type Contents = ReturnType<typeof createContents>;

/**
 * Held weakly, so an entry can go once its document is no longer used.
 */
const known = new WeakMap<PdfDocument, Contents>();

/** The contents of an open PDF. A model goes on making them while the drawer is closed. */
export function contentsOf(set: string, opened: PdfDocument): Contents {
  // Creation starts the loading, so it must happen once per document; `set` counts only on that
  // first call.
  const contents = known.get(opened) ?? createContents(set, opened);
  known.set(opened, contents);
  return contents;
}
