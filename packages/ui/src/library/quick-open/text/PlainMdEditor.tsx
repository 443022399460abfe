import { Annotation, EditorState, Transaction } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { sourceKindOf } from '@lumivane/core/library';
import { textChanges } from '@lumivane/core/text';
import { type CSSProperties, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { mayTakeFocus } from '../../../kit/controls/index.ts';
import { editingFor, type NotePlace } from '../../../text/editor/index.ts';
import { saveBeforeClosing } from '../closing.ts';
import { KeptText } from './kept-text.ts';
import { type Failure, SaveFailure } from './SaveFailure.tsx';

export interface PlainMdEditorProps {
  /** The text in the file; a new one when others have changed it. */
  value: string;
  /** Rises with every change by others, which may also bring back the very text that was given last. */
  revision?: number;
  /** The file's name, by which the editor knows the kind of text. */
  name: string;
  /** Stores the text. `former` is the one that it was made from. */
  onSave: (text: string, former: string) => Promise<unknown>;
  /** Base font size in pixels. */
  size: number;
  /** Where the text's pictures are found. */
  place?: NotePlace;
  /** The editor's view while it exists. */
  editorRef?: RefObject<EditorView | null>;
}

const fromOutside = Annotation.define<true>();

/** An editor for one text file, which saves by itself and takes in what others change. */
export function PlainMdEditor({ value, revision, name, onSave, size, place, editorRef }: PlainMdEditorProps) {
  const box = useRef<HTMLDivElement>(null);
  const kept = useRef<KeptText>(null);
  const latest = useRef({ value, name, onSave, place, editorRef });
  latest.current = { value, name, onSave, place, editorRef };
  const isNote = sourceKindOf(name) === 'md';
  const [failure, setFailure] = useState<Failure | null>(null);

  useLayoutEffect(() => {
    const { value, name, place, editorRef } = latest.current;
    const { extensions, start } = editingFor(name, place);
    const keeper = new KeptText(value, {
      text: () => view.state.doc.toString(),
      replace: (text) =>
        view.dispatch({
          changes: textChanges(view.state.doc.toString(), view.state.toText(text).toString()),
          annotations: [fromOutside.of(true), Transaction.addToHistory.of(false)],
        }),
      isBusy: () => view.composing,
      save: (text, former) => latest.current.onSave(text, former),
      ended: (failed) => setFailure(failed && { reason: cleanErrorText(failed.error), closing: false }),
    });
    const follow = EditorView.updateListener.of(({ docChanged, transactions, focusChanged, view }) => {
      if (docChanged && !transactions.every((change) => change.annotation(fromOutside))) keeper.typed();
      if (focusChanged && !view.hasFocus) void keeper.flush();
    });
    const view = new EditorView({
      parent: box.current as HTMLElement,
      state: EditorState.create({
        doc: value,
        extensions: [extensions, follow, EditorView.contentAttributes.of({ 'aria-label': name })],
      }),
    });
    kept.current = keeper;
    if (editorRef) editorRef.current = view;
    start(view);
    if (mayTakeFocus()) view.focus();

    const leaving = new AbortController();
    const { signal } = leaving;
    window.addEventListener('pagehide', () => keeper.leave(), { signal });
    // Another change would break off what an input method is composing.
    view.contentDOM.addEventListener('compositionend', () => setTimeout(() => keeper.catchUp()), { signal });
    const stopAsking = saveBeforeClosing(async () => {
      const saved = await keeper.flush();
      if (!saved) setFailure((failed) => failed && { ...failed, closing: true });
      return saved;
    });
    return () => {
      stopAsking();
      leaving.abort();
      keeper.leave();
      if (editorRef) editorRef.current = null;
      view.destroy();
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the same text may be news again
  useEffect(() => kept.current?.receive(value), [value, revision]);

  return (
    <>
      {failure && <SaveFailure {...failure} onRetry={() => void kept.current?.flush()} />}
      <div
        ref={box}
        className={isNote ? 'qmd-plain qmd-note note-editor' : 'qmd-plain'}
        style={{ '--text-size': `${Math.max(11, size - 3)}px` } as CSSProperties}
      />
    </>
  );
}
