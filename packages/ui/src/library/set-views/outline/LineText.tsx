/*
 * Shows one of a card's texts rendered, and swaps it for an editor in the same place while the
 * owner says it is being edited. A click or Enter only asks for that through onEdit; the owner
 * answers by changing editing. The click's position is kept in a ref across this change, so the
 * caret can land where the text was pressed.
 */
import type { EditorView } from '@codemirror/view';
import type { Card } from '@lumivane/core/formats';
import { type MouseEvent, useEffect, useRef } from 'react';
import { isComposing } from '../../../kit/controls/index.ts';
import { keepTyping } from '../../../kit/shortcuts/index.ts';
import { NoteEditor } from '../../../text/editor/index.ts';
import { MarkdownCard } from '../../../text/markdown/index.ts';
import { type CardText, textOf, useCardDraft } from '../../cards/index.ts';

interface LineTextProps {
  card: Card;
  text: CardText;
  placeholder: string;
  className: string;
  /** Shows the place for a text that is still missing. */
  offered?: boolean;
  editing: boolean;
  /**
   * Called with the text to start editing and with null to end it.
   */
  onEdit: (text: CardText | null) => void;
}

/** One of a card's texts as it reads; a click or Enter edits it in its place. */
export function LineText({ card, text, placeholder, className, offered, editing, onEdit }: LineTextProps) {
  const value = textOf(card, text);
  const pressed = useRef<{ x: number; y: number } | null>(null);
  if (editing) return <TextEditor {...{ card, text, placeholder, className, onEdit }} at={pressed.current} />;
  if (!value.trim() && !offered) return null;
  const press = (event: MouseEvent) => {
    // Dragging to select text ends in a click too, and that must not open the editor. Links,
    // buttons, images and summaries keep their own clicks.
    const selecting = window.getSelection()?.isCollapsed === false;
    if (selecting || (event.target as Element).closest('a, button, img, summary')) return;
    pressed.current = { x: event.clientX, y: event.clientY };
    onEdit(text);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button can't hold the paragraphs and links of a text
    <div
      className={value.trim() ? className : `${className} missing`}
      dir="auto"
      role="button"
      tabIndex={0}
      aria-label={value.trim() ? undefined : placeholder}
      onClick={press}
      onKeyDown={(event) => {
        // Enter pressed on a link inside the text bubbles up to here with another target and is
        // left to that link.
        if (event.key !== 'Enter' || event.target !== event.currentTarget) return;
        event.preventDefault();
        // Forgets the place of an earlier click, so the caret goes to the end.
        pressed.current = null;
        onEdit(text);
      }}
    >
      {value.trim() ? <MarkdownCard set={card.set} text={value} webImages /> : placeholder}
    </div>
  );
}

interface TextEditorProps extends Omit<LineTextProps, 'editing' | 'offered'> {
  /** Where the text was pressed, in pixels of the window. */
  at: { x: number; y: number } | null;
}

function TextEditor({ card, text, placeholder, className, onEdit, at }: TextEditorProps) {
  const { value, onChange, onBlur } = useCardDraft(card, text);
  const editor = useRef<EditorView>(null);
  const place = useRef(at);
  useEffect(() => {
    const view = editor.current;
    if (!view) return;
    // Without a pressed place, or with one that matches no position, the caret goes to the end.
    // The ?? keeps a position of 0, which || would lose.
    const anchor = (place.current && view.posAtCoords(place.current)) ?? view.state.doc.length;
    view.dispatch({ selection: { anchor } });
    view.focus();
  }, []);
  const leave = () => {
    onBlur();
    // The editor also blurs when the whole window loses focus; editing then stays open for the
    // return.
    if (document.hasFocus()) onEdit(null);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches for the key that ends the editing
    <div
      className={className}
      onKeyDown={(event) => {
        keepTyping(event);
        const done = event.key === 'Escape' || (event.key === 'Enter' && (event.metaKey || event.ctrlKey));
        // An Enter or Escape that belongs to an input method's composition must not end the
        // editing.
        if (!done || event.defaultPrevented || isComposing(event)) return;
        event.preventDefault();
        leave();
      }}
    >
      <NoteEditor
        value={value}
        onChange={onChange}
        onBlur={leave}
        set={card.set}
        placeholder={placeholder}
        editorRef={editor}
      />
    </div>
  );
}
