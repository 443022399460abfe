/*
 * Draws one bar from a session's `wake` and `loop`, and nothing when neither is set. Where both
 * are, the loop decides the icon, the text and the label of the button, while the next time is
 * worked out from the two together.
 */
import './schedules.css';

import { describeSchedule } from '@lumivane/ai/schedules';
import { tx } from '@lumivane/core/i18n';
import { AlarmClock, Repeat } from 'lucide-react';
import { useSession } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { cancelTimer, nextTimeOf } from './panel-source.ts';
import { shortTime } from './short-time.ts';

/** Says when the chat will go on by itself, and lets the user call that off. */
export function TimerBar({ sessionKey }: ChatViewProps) {
  const wake = useSession(sessionKey, (session) => session.wake);
  const loop = useSession(sessionKey, (session) => session.loop);
  if (!wake && !loop) return null;
  const next = nextTimeOf({ wake, loop });
  // A loop at the model's own pace has a wake as well, and its prompt then wins over the reason of
  // that wake.
  const what = loop?.prompt ?? wake?.reason ?? wake?.prompt;
  // 600,000 ms become 10 minutes. Parts that do not apply are falsy and are filtered out before
  // joining.
  const facts = [
    loop?.every && describeSchedule({ kind: 'every', minutes: loop.every / 60_000 }),
    loop && tx('已运行 {n} 次', { n: loop.runs }),
    next && tx('{time} 接着做', { time: shortTime(next) }),
  ];
  return (
    <div className="timer-bar" role="status">
      {loop ? <Repeat size={14} aria-hidden /> : <AlarmClock size={14} aria-hidden />}
      <span title={what}>{what}</span>
      <small title={loop && tx('最晚到 {time} 结束', { time: shortTime(loop.until) })}>
        {facts.filter(Boolean).join(' · ')}
      </small>
      <button type="button" className="chat-link" onClick={() => cancelTimer(sessionKey)}>
        {loop ? tx('停止循环') : tx('取消')}
      </button>
    </div>
  );
}
