import type { EditorView } from '@codemirror/view';
import type { Card } from '@lumivane/core/formats';
import { type Ref, useState } from 'react';
import { NoteEditor } from '../../text/editor/index.ts';
import type { CardText } from '../cards/index.ts';
import { useCardDraft } from '../cards/index.ts';

interface CardTextFieldProps {
  card: Card;
  text: CardText;
  placeholder: string;
  className?: string;
  editorRef?: Ref<EditorView | null>;
}

/** One of a card's texts, edited as it reads. It saves itself, also when its card goes to another set meanwhile. */
export function CardTextField({ card, text, placeholder, className, editorRef }: CardTextFieldProps) {
  // Another set would make the editor anew, without its cursor.
  const [set] = useState(card.set);
  const field = useCardDraft({ ...card, set }, text);
  return <NoteEditor {...field} set={set} placeholder={placeholder} className={className} editorRef={editorRef} />;
}
