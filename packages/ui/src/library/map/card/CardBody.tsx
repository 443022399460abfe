import type { Card } from '@lumivane/core/formats';
import { type MouseEvent, useEffect, useRef } from 'react';
import { lazy } from '../../../kit/controls/index.ts';
import { MarkdownCard } from '../../../text/markdown/index.ts';
import { type CardText, textName, textOf, useWrittenTexts } from '../../cards/index.ts';
import { CardPicture } from './CardPicture.tsx';

const CardTextEditor = lazy(
  () => import('./CardTextEditor.tsx'),
  ({ card, text, className }) => (
    <MarkdownCard className={className} set={card.set} text={textOf(card, text)} webImages />
  ),
);

/** Has the editor at hand before the first text is to be edited: what is typed until it shows would be lost. */
export const prepareEditor = (): void => void CardTextEditor.load().catch(() => {});

export interface CardBodyProps {
  card: Card;
  /** Called with the name of the text that the user wants to edit. */
  onEdit?: (text: CardText) => void;
  /** The name of the text that is being edited in its place. */
  editing?: CardText | null;
  /** The editor was left; its text is saved. */
  onEdited?: () => void;
  /** Only for measuring: pictures keep their place but are not loaded. */
  still?: boolean;
}

/** What stands on a card below its title: the excerpt and picture, what was merged into it, and the note. */
export function CardBody({ card, onEdit, editing = null, onEdited, still }: CardBodyProps) {
  const pressed = useRef<{ x: number; y: number } | undefined>(undefined);
  useEffect(() => {
    if (editing === null) pressed.current = undefined;
  }, [editing]);

  const written = useWrittenTexts(card, editing);

  const show = (text: CardText, className: string) => {
    const value = written(text);
    const name = textName(card, text);
    if (editing === name)
      return (
        <CardTextEditor card={card} text={text} className={className} caretAt={pressed.current} onEnd={onEdited} />
      );
    if (!value.trim()) return null;
    const onDoubleClick = (event: MouseEvent) => {
      event.stopPropagation();
      pressed.current = { x: event.clientX, y: event.clientY };
      onEdit?.(name);
    };
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the card's menu and keys do the same
      <div className="card-text" onDoubleClick={onEdit && onDoubleClick}>
        <MarkdownCard className={className} set={card.set} text={value} webImages />
      </div>
    );
  };
  return (
    <>
      {show('excerpt', 'card-excerpt')}
      {card.image && <CardPicture set={card.set} path={card.image} still={still} />}
      {card.parts?.map((part, index) => (
        <div key={textName(card, index)} className="card-part">
          {show(index, 'card-excerpt')}
          {part.image && <CardPicture set={card.set} path={part.image} still={still} />}
        </div>
      ))}
      {show('note', 'card-note')}
    </>
  );
}
