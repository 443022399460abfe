/*
 * Lets the user decide on a plan, either in the message that holds it or on an approval card. The
 * two take different ways: the block sends a `PlanChoice` with a note through `answerPlan`, the
 * card sends an option or a comment through `answerApproval`. Both keep the unsent text outside
 * the component, under an id of their own.
 */
import { inOwnLanguage, tx } from '@lumivane/core/i18n';
import { ClipboardList } from 'lucide-react';
import { forgetTypedWords, useMayDo, useTypedWords } from '../../../frame/app/index.ts';
import {
  answerApproval,
  answerPlan,
  isPlanOpen,
  type PlanChoice,
  type PlanEntry,
  useSession,
} from '../../chat/index.ts';
import { ChatMarkdown } from '../ChatMarkdown.tsx';
import { CardScroll } from './CardDetail.tsx';
import { CardFrame, type CardProps } from './CardFrame.tsx';
import { useTypedOn } from './typed.ts';

/**
 * Functions, not strings, so that `tx` runs at each render and not once when the module loads.
 */
const STATES: Record<PlanEntry['state'], () => string> = {
  writing: () => tx('正在写方案'),
  asking: () => tx('等你确认'),
  ready: () => tx('等你确认'),
  approved: () => tx('已批准'),
  keep: () => tx('继续规划'),
  rejected: () => tx('已拒绝'),
};

/**
 * Holds no text itself; the caller owns it. The placeholder doubles as the accessible name.
 */
function Comment({
  placeholder,
  text,
  onChange,
}: {
  placeholder?: string;
  text: string;
  onChange: (text: string) => void;
}) {
  return (
    <textarea
      className="text-input"
      rows={2}
      aria-label={placeholder}
      placeholder={placeholder}
      value={text}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}

/** A plan that stays in its message. Once it is complete, its buttons decide what follows. */
export function PlanBlock({ sessionKey, plan: { id, text, state } }: { sessionKey: string; plan: PlanEntry }) {
  const running = useSession(sessionKey, (session) => session.running);
  const isOpen = useSession(sessionKey, (session) => isPlanOpen(session, id));
  // Holds the session as well as the plan, so that notes in two conversations do not mix.
  const typedId = `plan ${sessionKey} ${id}`;
  const [note, setNote] = useTypedWords(typedId, '');
  // The note can be forgotten before it is sent, because this closure still holds its text. It
  // goes along with every choice, approvals included.
  const decide = (choice: PlanChoice) => {
    forgetTypedWords(typedId);
    void answerPlan(sessionKey, id, choice, note);
  };
  // The right to operate is enough here, whereas the card for a plan is offered only with the
  // right to approve.
  const mayAnswer = useMayDo('operate');
  // The buttons need an open plan, no running turn and that right. A 'ready' plan that is no
  // longer open loses its tag, which would still say that it waits.
  return (
    <fieldset className="ask-card plan-block" aria-label={tx('方案')}>
      <header>
        <ClipboardList size={16} aria-hidden />
        <span className="approval-title">{tx('方案')}</span>
        {(isOpen || state !== 'ready') && <span className="chat-tag">{STATES[state]?.()}</span>}
      </header>
      <ChatMarkdown text={text} growing={state === 'writing'} />
      {isOpen && !running && mayAnswer && (
        <>
          <div className="card-actions">
            <button type="button" className="btn p" onClick={() => decide('auto')}>
              {tx('批准，用自动模式做')}
            </button>
            <button type="button" className="btn s" onClick={() => decide('manual')}>
              {tx('批准，每次修改都问我')}
            </button>
          </div>
          <Comment placeholder={tx('对方案的意见（可选）')} text={note} onChange={setNote} />
          <div className="card-actions">
            <button type="button" className="btn s" onClick={() => decide('keep')}>
              {tx('继续规划')}
            </button>
          </div>
        </>
      )}
    </fieldset>
  );
}

/** Waits for the user's verdict on a plan, which it shows unless a block does. A comment takes the last option's place. */
export function PlanApprovalCard(props: CardProps) {
  const { sessionKey, card } = props;
  const { id, detail, options = [], input } = card;
  const [comment, setComment] = useTypedOn(card);
  // With options A, B and C and the comment "smaller steps", C sends "smaller steps" while A sends
  // just A and leaves the comment out. A blank comment lets C go out as itself.
  const choose = (option: string, index: number) =>
    answerApproval(sessionKey, id, 'allow', (index === options.length - 1 && comment.trim()) || option);
  return (
    <CardFrame {...props} icon={ClipboardList}>
      {detail && (
        <CardScroll>
          <ChatMarkdown text={detail} />
        </CardScroll>
      )}
      <div className="card-options">
        {options.map((option, index) => (
          <button key={option} type="button" className="btn s" onClick={() => choose(option, index)}>
            {inOwnLanguage(option)}
          </button>
        ))}
      </div>
      <Comment
        placeholder={input?.placeholder && inOwnLanguage(input.placeholder)}
        text={comment}
        onChange={setComment}
      />
      <div className="card-actions end">
        <button type="button" className="btn s" onClick={() => answerApproval(sessionKey, id, 'deny')}>
          {tx('取消')}
        </button>
      </div>
    </CardFrame>
  );
}
