import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type CSSProperties, memo, type ReactNode } from 'react';
import { InlineMarkdown } from '../../../text/markdown/index.ts';
import { CardBody, type CardBodyProps } from './CardBody.tsx';
import { isPlaceholderTitle } from './placeholder-titles.ts';

/** Lets a card's colour reach its style sheet as `--own`. */
export const ownColor = (color: string | undefined): CSSProperties | undefined =>
  color ? ({ '--own': `var(--c-${color})` } as CSSProperties) : undefined;

interface CardFaceProps extends Omit<CardBodyProps, 'card'> {
  card: Card | undefined;
  /** The card's file, when it is there and can't be read. */
  unreadable?: string;
  /** The top card of the map's tree. */
  root: boolean;
  /** Stands in the title's place while it is edited. */
  titleEditor?: ReactNode;
  /** The text is being read from a picture. */
  busy?: boolean;
  /** Beside the title. */
  corner?: ReactNode;
}

/** Everything on a card's box that has a part in its height. */
export const CardFace = memo(function CardFace({
  card,
  unreadable,
  root,
  titleEditor,
  busy,
  corner,
  ...body
}: CardFaceProps) {
  const damage = unreadable && tx('卡片的文件读不出来：{path}', { path: unreadable });
  if (!card) return <div className="map-card gone">{damage || tx('这张卡片不在了')}</div>;
  const { title, tags } = card;
  return (
    <div className={root ? 'map-card root' : 'map-card'}>
      {corner}
      {titleEditor ??
        (title && (
          <div className={isPlaceholderTitle(title) ? 'card-title new' : 'card-title'}>
            <InlineMarkdown text={title} webImages />
          </div>
        ))}
      {damage && <div className="card-busy">{damage}</div>}
      {busy && <div className="card-busy">{tx('正在识别文字…')}</div>}
      <CardBody card={card} {...body} />
      {tags.length > 0 && (
        <div className="card-tags">
          {tags.map((tag) => (
            <span key={tag}>#{tag}</span>
          ))}
        </div>
      )}
      {!titleEditor && isBlank(card) && <div className="card-title new">{tx('空卡片')}</div>}
    </div>
  );
});

const isBlank = ({ title, excerpt, note, image, parts, tags }: Card): boolean =>
  !title && !excerpt?.trim() && !note.trim() && !image && !parts?.length && tags.length === 0;
