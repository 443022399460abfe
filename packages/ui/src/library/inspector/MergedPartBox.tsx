import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Split } from 'lucide-react';
import { pageMark } from '../cards/index.ts';
import { CardImage } from './CardImage.tsx';
import { CardTextField } from './CardTextField.tsx';

interface MergedPartBoxProps {
  card: Card;
  /** Of the part, in the card's `parts`. */
  index: number;
  /** Makes a card of its own from the part; absent where that can't be done. */
  onSplit?: () => void;
}

/** What was merged into a card from another one. */
export function MergedPartBox({ card, index, onSplit }: MergedPartBoxProps) {
  const part = card.parts?.[index];
  if (!part) return null;
  const page = part.anchor?.type === 'pdf' ? ` · ${pageMark(part.anchor.page)}` : '';
  return (
    <section className="merged-part">
      <header>
        <span>{tx('合并的第 {v0} 段{v1}', { v0: index + 1, v1: page })}</span>
        {onSplit && (
          <button type="button" className="part-split" onClick={onSplit}>
            <Split size={12} aria-hidden />
            {tx('拆成子卡片')}
          </button>
        )}
      </header>
      {part.image && <CardImage set={card.set} path={part.image} />}
      {(part.excerpt || !part.image) && (
        <CardTextField card={card} text={index} placeholder={tx('摘录内容')} className="insp-excerpt" />
      )}
    </section>
  );
}
