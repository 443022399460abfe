/*
 * Binds one text of a card to the note editor. The value and its handlers come from `useCardDraft`
 * and go to `NoteEditor` as they are.
 */
import type { EditorView } from '@codemirror/view';
import type { Card } from '@lumivane/core/formats';
import type { Ref } from 'react';
import { NoteEditor } from '../../text/editor/index.ts';
import type { CardText } from '../cards/index.ts';
import { useCardDraft } from '../cards/index.ts';

interface CardTextFieldProps {
  card: Card;
  /**
   * A number means the merged part at that index in the card's `parts`.
   */
  text: CardText;
  placeholder: string;
  className?: string;
  editorRef?: Ref<EditorView | null>;
}

/** One of a card's texts, edited as it reads. It saves itself. */
export function CardTextField({ card, text, placeholder, className, editorRef }: CardTextFieldProps) {
  const field = useCardDraft(card, text);
  return <NoteEditor {...field} set={card.set} placeholder={placeholder} className={className} editorRef={editorRef} />;
}
