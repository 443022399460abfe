/*
 * Draws one answer of the assistant: its body, then plans, approval cards, an error or note, the
 * turn's files, questions and extra slots. The end depends on `live`: a running answer gets a
 * progress line that counts the seconds, a finished one gets buttons, the time taken and usage.
 * Approvals that are decided and belong to a call in the message are left out of the cards, while
 * waiting ones stay and also turn the progress line to asking.
 */
import { remarksOf } from '@lumivane/ai/chat';
import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { tx } from '@lumivane/core/i18n';
import { RotateCcw } from 'lucide-react';
import { memo, useEffect, useReducer } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { CopyButton } from '../../../text/markdown/index.ts';
import { retryTurn, useSession } from '../../chat/index.ts';
import { AskCards } from '../cards/AskCards.tsx';
import { CardView } from '../cards/CardView.tsx';
import { PlanBlock } from '../cards/plans.tsx';
import { fmtDuration } from '../numbers.ts';
import { plainText } from '../segments.ts';
import type { MessageSlotProps } from '../slots.ts';
import { turnTimingParts } from '../tools/labels.ts';
import { TurnFilesButton } from '../turns/TurnFilesButton.tsx';
import { MessageError, MessageUsage } from './extras.tsx';
import { MessageBody } from './MessageBody.tsx';
import { MessageSlots } from './MessageSlots.tsx';

/** Says that the turn goes on, and for how long it has. */
const Progress = memo(function Progress(props: { sessionKey: string; started?: number; asking: boolean }) {
  const { sessionKey, started } = props;
  const reconnecting = useSession(sessionKey, (session) => session.reconnecting);
  // The count itself is never read; raising it makes the component render again each second, and
  // the time is computed anew from the clock.
  const [, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, []);
  // A start 5.4 seconds ago gives 5. Without a start it stays 0, and as the footer shows a
  // duration only from 2 on, none appears.
  const seconds = started ? Math.floor((Date.now() - started) / 1000) : 0;
  // A privacy gate of the session counts as a question too, even when no card of this message is
  // waiting.
  const held = useSession(sessionKey, ({ privacy }) => privacy?.gate !== undefined);
  const asking = props.asking || held;
  let state = asking ? tx('等你确认') : tx('正在处理');
  const { attempt, max, servers, phone } = reconnecting ?? {};
  // The first match wins, from the most specific reason to the plain reconnecting text, and
  // replaces the asking or working text set above. `asking` itself doesn't change, so the duration
  // stays hidden while the user is awaited.
  if (servers) state = tx('正在等 MCP 服务器 {names} 启动', { names: servers.join(tx('、')) });
  else if (phone) state = tx('手机正在被别的任务使用，轮到这里就继续');
  else if (attempt && max) state = tx('正在重新连接（第 {attempt} 次，最多 {max} 次）', { attempt, max });
  else if (reconnecting) state = tx('正在重新连接');
  return (
    <footer className="message-progress" data-asking={asking}>
      <i />
      {state}
      {seconds >= 2 && !asking && ` · ${fmtDuration(seconds * 1000)}`}
    </footer>
  );
});

interface AnswerProps extends MessageSlotProps {
  /**
   * Only the last answer offers a retry.
   */
  last: boolean;
  /** It is still being written. */
  live: boolean;
  /** The id of the turn that it ends. */
  turn?: string;
}

/**
 * Memoized, so an answer whose props are all unchanged isn't drawn again while another one grows.
 * A changed message therefore has to come as a new object.
 */
export const Answer = memo(function Answer({ last, live, turn, ...props }: AnswerProps) {
  const { sessionKey, message } = props;
  // The lists with defaults may be absent from a message; `tools` has none and must be there.
  const { text, tools, approvals = [], plans = [], asks = [], error, note, started, ms, metrics } = message;
  // A decision stands at the chip of its call.
  const cards = approvals.filter(({ status, call }) => status === 'wait' || !tools.some(({ id }) => id === call));
  // Offered in one of two places, never both: beside an error once the answer is no longer live,
  // or in the foot when there is a note but no error.
  const retry = () => retryTurn(sessionKey);

  return (
    <article className="answer" aria-busy={live} data-last={last}>
      <MessageBody message={message} live={live} />
      {plans.map((plan) => (
        <PlanBlock key={plan.id} sessionKey={sessionKey} plan={plan} />
      ))}
      {cards.map((card) => (
        <CardView key={card.id} sessionKey={sessionKey} card={card} />
      ))}
      {error && (
        <MessageError message={message} sessionKey={sessionKey}>
          {last && !live && (
            <button type="button" className="btn s" onClick={retry}>
              {tx('重试')}
            </button>
          )}
        </MessageError>
      )}
      {note && <p className="chat-note">{remarksOf(message)}</p>}
      {tools.length > 0 && <TurnFilesButton sessionKey={sessionKey} turn={turn} ready={!live} />}
      <AskCards {...props} />
      <MessageSlots place="extras" {...props} />
      {live ? (
        <Progress
          sessionKey={sessionKey}
          started={started}
          asking={[...cards, ...asks].some(({ status }) => status === 'wait')}
        />
      ) : (
        <footer className="message-foot">
          {/\S/.test(stripWidgetMarkers(text)) && <CopyButton text={() => plainText(message)} />}
          {last && !error && note && (
            <IconButton label={tx('重试')} onClick={retry}>
              <RotateCcw size={14} />
            </IconButton>
          )}
          <MessageSlots place="buttons" {...props} />
          {ms !== undefined && ms >= 1000 && (
            <span className="message-usage" title={metrics && turnTimingParts(metrics).join('\n')}>
              {tx('用时 {t}', { t: fmtDuration(ms) })}
            </span>
          )}
          <MessageUsage message={message} />
        </footer>
      )}
    </article>
  );
});
