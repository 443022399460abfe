/*
 * Shows the progress or failure of the clone that fills the chat's project folder. It reads the
 * job from the shared clone store and hands the buttons' work back to that store's functions,
 * whose changes then redraw it.
 */
import '../coding.css';
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle, TriangleAlert } from 'lucide-react';
import { useSession } from '../../chat/index.ts';
import type { ChatViewProps } from '../../chat-places/index.ts';
import { attempt } from '../../composer/index.ts';
import { dropClone, retryClone, useCloneStore } from './clones.ts';

export default function CloneBanner({ sessionKey }: ChatViewProps) {
  const project = useSession(sessionKey, (session) => session.project);
  const job = useCloneStore((clones) => clones[project ?? '']);
  // A finished or canceled job is taken out of the store, which is what makes the banner go.
  if (!job) return null;
  // Other phases count as running, including `start`, where the percentage is still 0.
  const failed = job.phase === 'failed';
  return (
    <div className={failed ? 'clone-banner failed' : 'clone-banner'} role="status">
      {failed ? <TriangleAlert size={15} aria-hidden /> : <LoaderCircle size={15} className="spin" aria-hidden />}
      <span>
        {failed ? tx('克隆 {name} 失败', { name: job.name }) : tx('正在克隆仓库 · {n}%', { n: job.percent })}
        {job.error && <small>{job.error}</small>}
      </span>
      {failed && (
        <button type="button" className="btn s" onClick={() => void retryClone(job.path)}>
          {tx('重试')}
        </button>
      )}
      <button type="button" className="btn s" onClick={() => void attempt(() => dropClone(job))}>
        {failed ? tx('移除项目') : tx('取消')}
      </button>
    </div>
  );
}
