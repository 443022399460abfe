/*
 * Shows a note editor in place of a card's text and saves while someone types. Each change goes to
 * `draft`, which is displayed at once, and to the saver, which writes after a pause; the saved
 * text returns through `card` and clears the draft. Ending flushes the saver before `onEnd` is
 * called, whereas unmounting only flushes.
 */
import type { EditorView } from '@codemirror/view';
import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { NoteEditor } from '../../editor/index.ts';
import { type CardText, textOf, textSaver } from './change-card.ts';
import { setOpenEditor } from './open-editor.ts';

interface CardTextEditorProps {
  card: Card;
  text: CardText;
  className: string;
  onEnd?: () => void;
}

/** What belongs to the editor without being inside it. */
const BESIDE = '.menu, .menu-backdrop, .modal-backdrop, .toast, .cm-math-preview, .md-format-bar';

/**
 * Returns whether it dealt with the event; an empty selection leaves the clipboard as it is.
 */
function copyFrom(editor: EditorView, event: ClipboardEvent): boolean {
  const { from, to, empty } = editor.state.selection.main;
  if (empty) return false;
  event.clipboardData?.setData('text/plain', editor.state.sliceDoc(from, to));
  if (event.type === 'cut') editor.dispatch(editor.state.replaceSelection(''));
  return true;
}

function pasteInto(editor: EditorView, event: ClipboardEvent): boolean {
  const text = event.clipboardData?.getData('text/plain');
  if (!text) return false;
  editor.dispatch(editor.state.replaceSelection(text));
  editor.focus();
  return true;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** Edits one of a card's texts in its place. Escape, ⌘Enter and a press beside it end that; what was typed stays. */
export default function CardTextEditor({ card, text, className, onEnd }: CardTextEditorProps) {
  const stored = textOf(card, text);
  const [draft, setDraft] = useState<string | null>(null);
  // Made once, with the card and text of the first render, because it holds the waiting text and
  // the undo step. Another card or text needs a newly mounted editor.
  const [saver] = useState(() => textSaver(`${card.set}/${card.id}`, text));
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(null);
  // Lets the listener below call the newest `onEnd` without being set up again, which would flush
  // the saver each time.
  const latest = useRef(onEnd);
  latest.current = onEnd;

  // If `ab` is saved while `abc` is already typed, the draft differs from what is stored and
  // stays.
  useEffect(() => setDraft((typed) => (typed === stored ? null : typed)), [stored]);

  useEffect(
    () =>
      setOpenEditor({
        copy: (event) => editor.current !== null && copyFrom(editor.current, event),
        paste: (event) => editor.current !== null && pasteInto(editor.current, event),
      }),
    [],
  );

  useEffect(() => {
    const end = () => void saver.end().finally(() => latest.current?.());
    const press = (event: PointerEvent) => {
      const target = event.target as Element;
      if (!box.current?.contains(target) && !target.closest(BESIDE)) end();
    };
    // Capturing hears the press even where an element further in stops it from bubbling.
    document.addEventListener('pointerdown', press, true);
    return () => {
      document.removeEventListener('pointerdown', press, true);
      void saver.end();
    };
  }, [saver]);

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    const done = event.key === 'Escape' || (event.key === 'Enter' && (event.metaKey || event.ctrlKey));
    // Leaves alone a key that something inside has already used, or that confirms input in an
    // input method.
    if (!done || event.defaultPrevented || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void saver.end().finally(() => latest.current?.());
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps what happens in the editor from the canvas
    <div
      ref={box}
      className={`body-edit nodrag nopan ${className}`}
      onKeyDown={onKeyDown}
      onClick={stop}
      onDoubleClick={stop}
      onContextMenu={stop}
    >
      <NoteEditor
        value={draft ?? stored}
        set={card.set}
        autoFocus
        editorRef={editor}
        placeholder={text === 'note' ? tx('写点自己的想法') : tx('摘录内容')}
        onChange={(next) => {
          setDraft(next);
          saver.type(next);
        }}
      />
    </div>
  );
}
