/*
 * Draws a small ring that fills as the conversation uses up the model's context, and opens
 * something of the parent's on a click. The share is the last reported context size over the
 * smaller of the model's window and the session's cap. The detailed totals are added to the
 * tooltip only on hover or focus.
 */
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { sessionOf, useSession } from '../chat/index.ts';
import { chatContextUsage, compactNumber, ctxCapOf, usageDetailLines } from '../thread/index.ts';
import { useChatModel } from './ModelPicker.tsx';

const CIRCUMFERENCE = 2 * Math.PI * 6;
/**
 * Keeps a tiny share visible: 1% of the circumference would be about 0.38 units and is drawn as
 * 1.5.
 */
const SHORTEST_ARC = 1.5;
const HIGH = 0.8;

/** How full the model's context is. */
export function ContextRing({ sessionKey, onOpen }: { sessionKey: string; onOpen: () => void }) {
  // The newest message with a size other than zero counts, so an answer that has not reported one
  // yet does not empty the ring.
  const used = useSession(sessionKey, ({ messages }) => messages.findLast(({ ctx }) => ctx)?.ctx ?? 0);
  const cap = useSession(sessionKey, ctxCapOf);
  const modelWindow = useChatModel(sessionKey)?.contextWindow;
  // Summed up when it is about to be read, not at every piece of an answer.
  const [totals, setTotals] = useState('');
  const sumUp = () => {
    const { total } = chatContextUsage(sessionOf(sessionKey));
    setTotals(total ? `\n\n${usageDetailLines(total, tx('这段对话一共')).join('\n')}` : '');
  };

  // With a window of 200,000 and a cap of 100,000, a use of 50,000 shows as 50%. Without a known
  // window there is no share, and the label gives the bare count.
  const window = modelWindow && Math.min(modelWindow, cap ?? modelWindow);
  const share = window ? Math.min(1, used / window) : 0;
  const label = window
    ? tx('上下文 {p}%（{used} / {win}）', {
        p: Math.round(share * 100),
        used: compactNumber(used),
        win: compactNumber(window),
      })
    : tx('上下文 {used}', { used: compactNumber(used) });
  return (
    <button
      type="button"
      className={['icon-btn context-ring', share >= HIGH && 'high', used === 0 && 'idle'].filter(Boolean).join(' ')}
      aria-label={label}
      title={label + totals}
      onPointerEnter={sumUp}
      onFocus={sumUp}
      onClick={onOpen}
    >
      <svg width="16" height="16" viewBox="0 0 16 16" aria-hidden="true">
        <circle cx="8" cy="8" r="6" />
        {share > 0 && (
          <circle
            className="arc"
            cx="8"
            cy="8"
            r="6"
            transform="rotate(-90 8 8)"
            strokeDasharray={`${Math.max(SHORTEST_ARC, share * CIRCUMFERENCE)} ${CIRCUMFERENCE}`}
          />
        )}
      </svg>
    </button>
  );
}
