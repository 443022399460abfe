import { tx } from '@lumivane/core/i18n';
import { Clock, CornerDownRight, Paperclip, Pause, Pencil, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import {
  promoteQueued,
  type QueueItem,
  resumeQueue,
  unqueueMessage,
  useSession,
  withdrawQueued,
} from '../chat/index.ts';
import { focusComposer } from '../thread/index.ts';

function Queued({ sessionKey, item, paused }: { sessionKey: string; item: QueueItem; paused?: boolean }) {
  const { id, text, mode, promoting, images = [], files = [], notes = [] } = item;
  const attached = images.length + files.length + notes.length;
  const steers = mode === 'steer';
  const ModeIcon = steers ? CornerDownRight : Clock;
  return (
    <li className="queued">
      <ModeIcon size={14} className="queued-icon" aria-hidden />
      <span className="queued-text" title={text}>
        {text}
      </span>
      {attached > 0 && (
        <small>
          <Paperclip size={12} aria-hidden />
          {attached}
        </small>
      )}
      {paused ? null : steers ? (
        <small>{tx('下一步就送达')}</small>
      ) : (
        <button
          type="button"
          className="dial queued-push"
          title={tx('不等这一轮结束，下一步就告诉它')}
          disabled={promoting}
          onClick={() => {
            void promoteQueued(sessionKey, id);
            focusComposer(sessionKey);
          }}
        >
          <CornerDownRight size={13} aria-hidden />
          {tx('插话')}
        </button>
      )}
      <IconButton
        label={tx('撤回来修改')}
        onClick={() => {
          void withdrawQueued(sessionKey, id);
          focusComposer(sessionKey);
        }}
      >
        <Pencil size={13} aria-hidden />
      </IconButton>
      <IconButton label={tx('不发了')} onClick={() => void unqueueMessage(sessionKey, id)}>
        <X size={14} aria-hidden />
      </IconButton>
    </li>
  );
}

/** What was typed during the turn and has not reached the model yet. */
export function QueueBar({ sessionKey }: { sessionKey: string }) {
  const typed = useSession(sessionKey, (session) => session.queued).filter(({ auto }) => !auto);
  const paused = useSession(sessionKey, (session) => session.queuePaused);
  if (typed.length === 0) return null;
  return (
    <ul className="queue" aria-label={tx('排队的消息')}>
      {typed.map((item) => (
        <Queued key={item.id} sessionKey={sessionKey} item={item} paused={paused} />
      ))}
      {paused && (
        <li className="queued">
          <Pause size={14} className="queued-icon" aria-hidden />
          <span className="queued-text">{tx('队列已暂停')}</span>
          <button type="button" className="dial queued-push" onClick={() => void resumeQueue(sessionKey)}>
            {tx('继续发送')}
          </button>
        </li>
      )}
    </ul>
  );
}
