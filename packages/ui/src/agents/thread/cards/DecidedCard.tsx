/*
 * Shows what became of an approval that no longer waits. The wording and the icon follow from the
 * card's status, and `isQuestion`, shared with the waiting cards, decides both the words and how
 * the opened detail is drawn.
 */
import { tx } from '@lumivane/core/i18n';
import { Check, X } from 'lucide-react';
import { useState } from 'react';
import type { ApprovalCard } from '../../chat/index.ts';
import { ChatMarkdown } from '../ChatMarkdown.tsx';
import { Caret } from '../marks.tsx';
import { CardDetail } from './CardDetail.tsx';
import './cards.css';

/**
 * An empty list of options still makes a question, since an empty array is truthy.
 */
export const isQuestion = ({ options, input }: ApprovalCard): boolean => Boolean(options ?? input);

/**
 * `stopped` is tested before the kind of card, so a question that was cut off reads as stopped,
 * not as cancelled. An answered question shows its answer, or a general word if that is empty.
 */
function decisionText(card: ApprovalCard): string {
  if (card.status === 'allow') return isQuestion(card) ? card.answer || tx('已回答') : tx('已允许');
  if (card.stopped) return tx('已停止');
  return isQuestion(card) ? tx('已取消') : tx('已拒绝');
}

/** How the user decided, and why. */
export function CallDecision({ card }: { card: ApprovalCard }) {
  return (
    <>
      <span className="card-decision" data-decision={card.status}>
        {decisionText(card)}
      </span>
      {card.reason && <span className="card-reason">{tx('原因：{v0}', { v0: card.reason })}</span>}
    </>
  );
}

/** An answered card in one line, which opens to what was asked. */
export function DecidedCard({ card }: { card: ApprovalCard }) {
  const [open, setOpen] = useState(false);
  // Such a card has nothing to open to. The return must stay below `useState`, as hooks may not be
  // skipped.
  if (card.plan && !card.detail) return null;
  const Mark = card.status === 'allow' ? Check : X;
  return (
    <div className="chip">
      <div className="chip-line">
        <button
          type="button"
          className="chip-head"
          disabled={!card.detail}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          <Mark size={14} aria-hidden />
          <span className="chip-detail">{card.title}</span>
          {card.detail && <Caret />}
        </button>
        <CallDecision card={card} />
      </div>
      {open && (
        <div className="chip-nested">
          {isQuestion(card) ? (
            <ChatMarkdown text={card.detail} />
          ) : (
            <CardDetail tool={card.tool} detail={card.detail} />
          )}
        </div>
      )}
    </div>
  );
}
