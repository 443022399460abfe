import { tx } from '@lumivane/core/i18n';
import { Clock, CornerDownRight, Paperclip, Pause, Pencil, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';

export interface QueuedMessage {
  id: string | number;
  text: string;
  /** How many pictures, files and notes go with it. */
  attached: number;
  /** It is on its way into the running turn. */
  steers?: boolean;
  /** It can't be told at once, or not just now. */
  push?: 'none' | 'busy';
}

interface QueueListProps<Item extends QueuedMessage> {
  items: readonly Item[];
  onPush: (item: Item) => void;
  onEdit: (item: Item) => void;
  onDrop: (item: Item) => void;
  /** Given while the queue is stopped: has it go on. */
  onResume?: () => void;
}

/** What was typed while somebody was at work and has not reached them yet. */
export function QueueList<Item extends QueuedMessage>({
  items,
  onPush,
  onEdit,
  onDrop,
  onResume,
}: QueueListProps<Item>) {
  if (items.length === 0) return null;
  return (
    <div className="queue">
      <ul aria-label={tx('排队的消息')}>
        {items.map((item) => {
          const ModeIcon = item.steers ? CornerDownRight : Clock;
          return (
            <li key={item.id} className="queued">
              <ModeIcon size={14} className="queued-icon" aria-hidden />
              <span className="queued-text" title={item.text}>
                {item.text}
              </span>
              {item.attached > 0 && (
                <small>
                  <Paperclip size={12} aria-hidden />
                  {item.attached}
                </small>
              )}
              {item.steers && item.push !== 'none' && <small>{tx('下一步就送达')}</small>}
              {!item.steers && item.push !== 'none' && (
                <button
                  type="button"
                  className="dial queued-push"
                  title={tx('不等这一轮结束，下一步就告诉它')}
                  disabled={item.push === 'busy'}
                  onClick={() => onPush(item)}
                >
                  <CornerDownRight size={13} aria-hidden />
                  {tx('插话')}
                </button>
              )}
              <IconButton label={tx('撤回来修改')} onClick={() => onEdit(item)}>
                <Pencil size={13} aria-hidden />
              </IconButton>
              <IconButton label={tx('不发了')} onClick={() => onDrop(item)}>
                <X size={14} aria-hidden />
              </IconButton>
            </li>
          );
        })}
      </ul>
      {onResume && (
        <div className="queued">
          <Pause size={14} className="queued-icon" aria-hidden />
          <span className="queued-text">{tx('队列已暂停')}</span>
          <button type="button" className="dial queued-push" onClick={onResume}>
            {tx('继续发送')}
          </button>
        </div>
      )}
    </div>
  );
}
