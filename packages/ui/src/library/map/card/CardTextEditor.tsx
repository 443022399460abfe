import type { EditorView } from '@codemirror/view';
import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import { isComposing } from '../../../kit/controls/index.ts';
import { keepTyping } from '../../../kit/shortcuts/index.ts';
import { NoteEditor } from '../../../text/editor/index.ts';
import { type CardText, textOf, useCardDraft } from '../../cards/index.ts';
import { setOpenEditor } from './open-editor.ts';

interface CardTextEditorProps {
  card: Card;
  text: CardText;
  className: string;
  /** The point of the screen where the caret goes; the text's end when left out. */
  caretAt?: { x: number; y: number };
  onEnd?: () => void;
}

/** What belongs to the editor without being inside it. */
const BESIDE = '.menu, .menu-backdrop, .modal-backdrop, .toast, .cm-math-preview, .md-format-bar';
/** So long the editor waits for its text to be saved before it goes all the same. */
const LONGEST_SAVE = 500;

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
export default function CardTextEditor({ card, text, className, caretAt, onEnd }: CardTextEditorProps) {
  const { value, onChange, onBlur: save } = useCardDraft(card, text);
  const [ending, setEnding] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(null);
  const saved = textOf(card, text) === value;
  const end = useRef(onEnd);
  end.current = onEnd;

  useEffect(() => {
    if (!ending) return;
    if (saved) return onEnd?.();
    save();
    const timer = setTimeout(() => onEnd?.(), LONGEST_SAVE);
    return () => clearTimeout(timer);
  }, [ending, saved, save, onEnd]);

  // Its text may be deleted elsewhere, or the map be left by a key.
  useEffect(() => () => end.current?.(), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only where it begins
  useEffect(() => {
    const view = editor.current;
    // At once: in another frame, what is typed right after the double click would stand elsewhere.
    view?.dispatch({ selection: { anchor: caretAt ? view.posAtCoords(caretAt, false) : view.state.doc.length } });
  }, []);

  useEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Element && !box.current?.contains(target) && !target.closest(BESIDE)) setEnding(true);
    };
    document.addEventListener('pointerdown', onPress, true);
    const close = setOpenEditor({
      copy: (event) => editor.current !== null && copyFrom(editor.current, event),
      paste: (event) => editor.current !== null && pasteInto(editor.current, event),
    });
    return () => {
      document.removeEventListener('pointerdown', onPress, true);
      close();
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    keepTyping(event);
    const done = event.key === 'Escape' || (event.key === 'Enter' && (event.metaKey || event.ctrlKey));
    if (!done || event.defaultPrevented || isComposing(event)) return;
    event.preventDefault();
    setEnding(true);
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
        value={value}
        onChange={onChange}
        set={card.set}
        autoFocus
        editorRef={editor}
        placeholder={text === 'note' ? tx('写点自己的想法') : tx('摘录内容')}
      />
    </div>
  );
}
