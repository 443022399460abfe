/*
 * Shows where a chat stands as a small label with a longer tooltip. The status picks the basic
 * wording and icon from a table, and then at most one condition puts live details in, since each
 * of them applies to a different status.
 */
import { tx } from '@lumivane/core/i18n';
import { CircleAlert, Hand, Hourglass, LoaderCircle, MessageCircleQuestionMark } from 'lucide-react';
import type { Icon } from '../../../frame/app/index.ts';
import type { RowStatus } from '../../chat/index.ts';
import { shortSpan } from '../../composer/index.ts';
import type { RowState } from './statuses.ts';

/**
 * Functions, so that `tx` runs at each render and not once at module load.
 */
const LOOKS: Record<RowStatus, () => [label: string, tooltip: string, icon?: Icon]> = {
  approval: () => [tx('待批准'), tx('有一个操作在等你批准'), Hand],
  input: () => [tx('待回答'), tx('有一个问题在等你回答'), MessageCircleQuestionMark],
  working: () => [tx('进行中'), tx('这一轮还在进行')],
  quota: () => [tx('额度用完'), tx('模型的额度用完了'), Hourglass],
  failed: () => [tx('出错了'), tx('上一轮没能完成'), CircleAlert],
  'done-unread': () => [tx('做完了'), tx('做完了，你还没看')],
};

export function ChatStatusChip({ state, ago, now }: { state: RowState; ago?: string; now: number }) {
  const { status, subs, resetsAt = 0 } = state;
  let [label, tooltip, StatusIcon] = LOOKS[status]();
  if (status === 'done-unread' && ago) tooltip += ` · ${ago}`;
  if (status === 'working' && subs) tooltip = tx('等 {n} 个子任务', { n: subs });
  // Without a reset time `resetsAt` is 0, and a time that has passed is not above `now`: both keep
  // the plain label.
  if (status === 'quota' && resetsAt > now) label = tx('{time}后恢复', { time: shortSpan(resetsAt - now) });
  return (
    <span className={`chat-status ${status}`} title={tooltip}>
      {status === 'working' && <LoaderCircle size={14} className="spin" aria-hidden />}
      {status === 'done-unread' && <i />}
      {StatusIcon && <StatusIcon size={12} aria-hidden />}
      {label}
    </span>
  );
}
