/*
 * Shows inside a conversation what a transfer took along and what it lost, and lets the user undo
 * the latest one. The card reads the transfer from the message at `index` and takes most of its
 * sentences from `handover.ts`. Undoing goes through a question and then `undoChatTransfer`. If
 * that answers `continued`, a second, sterner question follows, and only its confirmation forces
 * the undo.
 */
import type { TransferCard as Card } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ArrowRightLeft } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { ConfirmDialog } from '../../../kit/controls/index.ts';
import { lastTransfer, sessionOf, useSession } from '../../chat/index.ts';
import type { ChatViewProps } from '../../chat-places/index.ts';
import { attempt } from '../../composer/index.ts';
import { cardDetails, cardWarnings, handoverLabel, handoverLosses, turnsLeftBehind } from './handover.ts';
import { undoChatTransfer } from './transfer.ts';
import './transfer.css';

function UndoButton({ sessionKey, index, card }: { sessionKey: string; index: number; card: Card }) {
  const running = useSession(sessionKey, (session) => session.running);
  // Undefined means no dialog, `{}` the first question. With `continued` it is the second
  // question, which shows the reason that came back and makes the next attempt a forced one.
  const [question, setQuestion] = useState<{ continued?: string }>();
  const [busy, setBusy] = useState(false);
  const name = card.from.name ?? card.from.shell ?? '';

  // `continued` is no failure here but a reason to ask again. Any other refusal is thrown, for
  // `attempt` around the call to deal with. `busy` is cleared even when the call rejects.
  async function undo(force: boolean): Promise<void> {
    setBusy(true);
    const result = await undoChatTransfer(sessionKey, force).finally(() => setBusy(false));
    if (result.ok) useAppStore.getState().showToast(tx('已撤销转接'));
    else if (result.code === 'continued') setQuestion({ continued: result.error });
    else throw new Error(result.error);
  }
  // Called while the dialog is drawn, so it reads the session as it is then. `prev` decides what
  // the user is told: with it this conversation goes back to the former shell, without it this
  // conversation is deleted and the source stays as it was.
  const outcome = () =>
    sessionOf(sessionKey).messages[index]?.transfer?.prev
      ? tx('这段对话回到 {name}，写给 {to} 的会话文件会被删除。', { name, to: card.to.name })
      : tx('转接出来的这段对话和它的会话文件会被删除，原来的 {name} 对话不受影响。', { name });
  return (
    <>
      <button type="button" className="btn s" disabled={running || busy} onClick={() => setQuestion({})}>
        {tx('撤销转接')}
      </button>
      {question && (
        <ConfirmDialog
          title={tx('撤销转接？')}
          message={question.continued ?? outcome()}
          ok={question.continued ? tx('仍然撤销') : tx('撤销转接')}
          danger={Boolean(question.continued)}
          cancelFirst={Boolean(question.continued)}
          onDone={(confirmed) => {
            // The dialog closes before the attempt starts, so that a `continued` answer can open
            // the next question. `question` below is still the one just answered, and so gives the
            // right `force`.
            setQuestion(undefined);
            if (confirmed) void attempt(() => undo(Boolean(question.continued)));
          }}
        />
      )}
    </>
  );
}

/** Drawn only when opened: it may be as long as a book. */
function HandoffText({ label, text }: { label: string; text: string }) {
  // The browser opens and closes `details` by itself; this state follows it, to decide whether the
  // text is mounted.
  const [open, setOpen] = useState(false);
  return (
    <details onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{label}</summary>
      {open && <pre>{text}</pre>}
    </details>
  );
}

/**
 * A line is its own key, so the lines of one list have to differ.
 */
function Lines({ lines, className }: { lines: string[]; className?: string }) {
  if (lines.length === 0) return null;
  return (
    <ul className={className}>
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}

export default function TransferCard({ sessionKey, index }: ChatViewProps & { index: number }) {
  // Only the latest transfer gets an undo button, and only if its card has an id and it isn't
  // locked.
  const isLast = useSession(sessionKey, ({ messages }) => lastTransfer(messages) === index);
  // The message at `index` may have no transfer. The empty object keeps the destructuring from
  // failing, and the card then draws nothing.
  const { card, handoff, locked, source } = useSession(sessionKey, ({ messages }) => messages[index]?.transfer) ?? {};
  if (!card) return null;
  const { from, to, counts, mode } = card;
  // `handoverLabel` tells that left-out turns can be looked up again. That doesn't hold for those
  // `turnsLeftBehind` counts, so they get a sentence with the token count alone.
  const label =
    card.handoff &&
    (turnsLeftBehind(card) > 0
      ? tx('交接上下文：部分，约 {n} 个 token', { n: card.handoff.tokens })
      : handoverLabel(card.handoff));
  return (
    <section className="transfer-card" aria-label={tx('转接说明')}>
      <header>
        <ArrowRightLeft size={15} aria-hidden />
        <b>{tx('转接说明')}</b>
        <span>
          {from.name ?? from.shell} → {to.name}
        </span>
        {card.id && isLast && !locked && <UndoButton sessionKey={sessionKey} index={index} card={card} />}
      </header>
      <p>{tx('转过去 {n} 条消息、{m} 次命令', { n: counts.messages, m: counts.shellCalls })}</p>
      {mode === 'zazeduz' && <p>{tx('写成了一段新的 Revazez 对话，原对话没有改动')}</p>}
      {source && <p>{tx('转接前改过的文件，要恢复就回到原来的对话')}</p>}
      {mode === 'resume' && <p>{tx('回到了 {name} 原来的会话，只补上它没见过的部分', { name: to.name })}</p>}
      {label && (handoff ? <HandoffText label={label} text={handoff} /> : <p>{label}</p>)}
      <Lines className="warnings" lines={cardWarnings(card)} />
      <Lines lines={[...handoverLosses(card), ...cardDetails(card)]} />
    </section>
  );
}
