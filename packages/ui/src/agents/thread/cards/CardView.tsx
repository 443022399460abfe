/*
 * Picks the view for an approval card and sends the user's verdict back. `CardView` weighs the
 * card's status, the rights of this device and the kind of card, then hands the same props to the
 * one component that fits. The waiting cards share `CardFrame` for their box, and those that take
 * an answer keep typed text through `useTypedOn` and reply through `answerApproval`. On a phone
 * some choices are filtered out before the buttons are drawn, and a note says why.
 */
import type { Decision } from '@lumivane/core/channels';
import { inOwnLanguage, partsInOwnLanguage, tx } from '@lumivane/core/i18n';
import { MessageCircleQuestion, ShieldQuestion } from 'lucide-react';
import { memo } from 'react';
import { isSendKey, useAppStore, useMayApproveShells, useMayDo } from '../../../frame/app/index.ts';
import { type ApprovalCard, answerApproval, isHubChat, useApprovalList, useSession } from '../../chat/index.ts';
import { ChatMarkdown } from '../ChatMarkdown.tsx';
import { ExactCode, ExactText } from '../ExactText.tsx';
import { isPhonePage } from '../place.ts';
import { CardDetail, CardScroll } from './CardDetail.tsx';
import { CardFrame, type CardProps } from './CardFrame.tsx';
import { DecidedCard, isQuestion } from './DecidedCard.tsx';
import { noShells, onlyOnce } from './phone-limits.ts';
import { PlanApprovalCard } from './plans.tsx';
import { useForgottenWhenAnswered, useTypedOn } from './typed.ts';

/** Cards that say in our words what would be done. Those of other tools show a command or a file as it is. */
const isWorded = ({ tool, plan }: ApprovalCard) =>
  !plan && /^(question$|schedule_|web_|browser|desktop_|phone_)/.test(tool);
/**
 * Only worded cards are translated, and only on a phone page. A tool named `web_x` goes through
 * `partsInOwnLanguage`, while one named `bash` keeps its text letter for letter, so that the user
 * judges the exact command.
 */
const detailOf = (card: ApprovalCard): string =>
  isPhonePage() && isWorded(card) ? partsInOwnLanguage(card.detail) : card.detail;

/**
 * A refusal takes away the allowing buttons but not the denying one, so a call can still be turned
 * down from here. An `allLabel` of `null` hides the button for the whole conversation, while a
 * missing one gives it the default label. The send key in the reason field denies, but only once a
 * reason is there: an Enter in the empty field decides nothing.
 */
function ToolCard(props: CardProps) {
  const { sessionKey, card } = props;
  const [reason, setReason] = useTypedOn(card);
  const isPhone = useAppStore(({ platform }) => platform?.viaRemote !== undefined);
  const isShells = useSession(sessionKey, isHubChat) && isPhone;
  // The hook has to stand first: behind `!isShells ||` it would be skipped on some renders, and
  // React needs the same hooks in the same order each time.
  const mayAllow = useMayApproveShells() || !isShells;
  // A conversation that runs on the computer comes with its cards as they are there.
  const computerOnly = useApprovalList(({ list }) => list.find((one) => one.card.id === card.id)?.card.computerOnly);
  // `computerOnly` wins over the missing right, since having that right would not lift it. On the
  // computer itself both sides come out `undefined`: `isShells` is false there, so `mayAllow` is
  // true.
  const refusal = (isPhone ? computerOnly : undefined) ?? (mayAllow ? undefined : noShells());
  // Without a rule both its button and the line that quotes it disappear, so a phone cannot save
  // one for a hub chat.
  const rule = isShells ? undefined : card.rule;
  // A reason travels only with a denial, trimmed, and a blank one becomes `undefined`. The
  // `undefined` before it is the place where a question card puts its answer.
  const answer = (decision: Decision) =>
    answerApproval(sessionKey, card.id, decision, undefined, (decision === 'deny' && reason.trim()) || undefined);
  return (
    <CardFrame {...props} icon={ShieldQuestion}>
      {card.note && (
        <p className="approval-note">
          <ExactText text={card.note} />
        </p>
      )}
      <CardDetail tool={card.tool} detail={detailOf(card)} />
      {refusal && <p className="chat-note">{inOwnLanguage(refusal)}</p>}
      <div className="card-actions">
        {!refusal && (
          <button type="button" className="btn p" onClick={() => answer('allow')}>
            {tx('允许')}
          </button>
        )}
        {!refusal && !isShells && card.allLabel !== null && (
          <button type="button" className="btn s" onClick={() => answer('allowAll')}>
            {card.allLabel ?? tx('允许本次对话里的一切')}
          </button>
        )}
        {!refusal && rule && (
          <button type="button" className="btn s" onClick={() => answer('allowRule')}>
            {tx('以后都允许')}
          </button>
        )}
        <span className="card-refusal">
          <input
            className="text-input"
            aria-label={tx('写下拒绝的原因')}
            placeholder={tx('告诉它为什么（可选）')}
            value={reason}
            onChange={(event) => setReason(event.target.value)}
            onKeyDown={(event) => isSendKey(event) && reason.trim() && answer('deny')}
          />
          <button type="button" className="btn s red" onClick={() => answer('deny')}>
            {tx('拒绝')}
          </button>
        </span>
      </div>
      {!refusal && isShells && (card.allLabel !== null || card.rule) && <p className="chat-note">{onlyOnce()}</p>}
      {!refusal && rule && (
        <p className="chat-note">
          {tx('「以后都允许」会保存这条规则：')}
          <code className="approval-rule">
            <ExactCode text={rule} />
          </code>
        </p>
      )}
    </CardFrame>
  );
}

function QuestionCard(props: CardProps) {
  const { sessionKey, card } = props;
  const { input, widening = {} } = card;
  const detail = detailOf(card);
  const isPhone = useAppStore(({ platform }) => platform?.viaRemote !== undefined);
  const mayWiden = useMayApproveShells();
  // Limits count on a phone only. With options A, B and C and `widening` of A 'computer' and B
  // 'approve', a phone without the right gets A in `kept`, B in `withheld` and a button for C
  // alone. On the computer both lists are empty and all three stay.
  const refusedFor = (why: 'computer' | 'approve') =>
    card.options?.filter((option) => isPhone && widening[option] === why) ?? [];
  const kept = refusedFor('computer');
  const withheld = mayWiden ? [] : refusedFor('approve');
  const options = card.options?.filter((option) => !kept.includes(option) && !withheld.includes(option));
  const [text, setText] = useTypedOn(card, input?.initial);
  // Any chosen or written answer goes out as 'allow' with its text, even one that means no; 'deny'
  // is left to the cancel button. An option is sent as it came, although a phone may show it
  // translated.
  const answer = (value: string) => answerApproval(sessionKey, card.id, 'allow', value);
  // Beside options, an empty text is no answer.
  const canSubmit = !options?.length || text.trim() !== '';
  // Such a card gets no row with a cancel button, so its options are its only buttons. With an
  // input the row is needed anyway, as it holds the submit button.
  const offersCancel = !input && card.cancel !== undefined;
  return (
    <CardFrame {...props} icon={MessageCircleQuestion}>
      {detail && (
        <CardScroll>
          <ChatMarkdown text={detail} />
        </CardScroll>
      )}
      <div className="card-options">
        {options?.map((option) => (
          <button key={option} type="button" className="btn s" onClick={() => answer(option)}>
            {isPhone ? inOwnLanguage(option) : option}
          </button>
        ))}
      </div>
      {withheld.length > 0 && <p className="chat-note">{noShells()}</p>}
      {kept.map((why) => (
        <p key={why} className="chat-note">
          {tx('这个操作只能在电脑上批准：{why}', { why: inOwnLanguage(why) })}
        </p>
      ))}
      {input && (
        <textarea
          className="text-input"
          rows={2}
          aria-label={input.placeholder ? inOwnLanguage(input.placeholder) : card.title}
          placeholder={input.placeholder && inOwnLanguage(input.placeholder)}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (!isSendKey(event)) return;
            // Comes before the check for text, so that the send key adds no line break even when
            // nothing is sent.
            event.preventDefault();
            // The key never sends a blank text. Where no options are shown, the submit button
            // still can.
            if (text.trim()) answer(text);
          }}
        />
      )}
      {!offersCancel && (
        <div className="card-actions end">
          <button type="button" className="btn s" onClick={() => answerApproval(sessionKey, card.id, 'deny')}>
            {tx('取消')}
          </button>
          {input && (
            <button type="button" className="btn p" disabled={!canSubmit} onClick={() => answer(text)}>
              {tx('提交')}
            </button>
          )}
        </div>
      )}
    </CardFrame>
  );
}

/** Shows what is asked to a phone that may not answer, and where somebody can. */
function CardForOthers(props: CardProps) {
  const { tool, note } = props.card;
  const detail = detailOf(props.card);
  return (
    <CardFrame {...props} icon={ShieldQuestion}>
      {note && (
        <p className="approval-note">
          <ExactText text={note} />
        </p>
      )}
      {isQuestion(props.card) ? (
        detail && (
          <CardScroll>
            <ChatMarkdown text={detail} />
          </CardScroll>
        )
      ) : (
        <CardDetail tool={tool} detail={detail} />
      )}
      <p className="chat-note">{tx('这台设备不能回答：请在电脑上回答，或者用「能审批」的设备。')}</p>
    </CardFrame>
  );
}

/** A card of any kind, waiting or decided. No key answers it unless the user has put the focus into it. */
export const CardView = memo(function CardView(props: CardProps) {
  const { card } = props;
  // Has to run here, above the early returns: the waiting card is unmounted once its status
  // changes, so an effect inside it would miss that moment.
  useForgottenWhenAnswered(card);
  const mayApprove = useMayDo('approve');
  const mayOperate = useMayDo('operate');
  // What a shell asks is no approval.
  const isShells = useSession(props.sessionKey, isHubChat) && isQuestion(card) && !card.plan;
  // A device that may only operate can thus answer a question in a hub chat, but neither a tool
  // card nor a plan there.
  const mayAnswer = mayApprove || (mayOperate && isShells);
  // Asked for waiting cards only, so that a decided one looks the same on every device.
  if (card.status === 'wait' && !mayAnswer) return <CardForOthers {...props} />;
  if (card.status !== 'wait') return <DecidedCard card={card} />;
  // Goes before the test for a question, because a plan card may carry options and an input too
  // and would pass as one.
  if (card.plan) return <PlanApprovalCard {...props} />;
  return isQuestion(card) ? <QuestionCard {...props} /> : <ToolCard {...props} />;
});
