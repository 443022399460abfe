/*
 * Shows the progress of a shell's update with its output, and offers a command to run by hand when
 * there is a fallback. Everything comes from the shared update store, looked up by shell id; the
 * buttons call the store's functions with that id. The card is absent when there is neither a job
 * nor a fallback row.
 */
import type { CatalogShell, ShellId } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useLayoutEffect, useRef } from 'react';
import { attempt } from '../composer/index.ts';
import { CopyCommandButton, TerminalButton } from './buttons.tsx';
import { jobText } from './update-texts.ts';
import { cancelUpdate, dismiss, hurryUpdate, isActive, toggleLog, useUpdates } from './updates.ts';

/** Follows new output for as long as the user stays at the bottom. */
function UpdateOutput({ text, label }: { text: string; label: string }) {
  const ref = useRef<HTMLPreElement>(null);
  // A ref, since a change of it needs no render. It starts as true, so the first output is
  // scrolled to its end.
  const follows = useRef(true);
  // A layout effect scrolls before the browser paints, so new output doesn't flash at the old
  // position.
  useLayoutEffect(() => {
    if (text && follows.current) ref.current!.scrollTop = ref.current!.scrollHeight;
  }, [text]);
  const onScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = ref.current!;
    // Up to 8 pixels from the end still count as the bottom. With a height of 500, a view of 160
    // and `scrollTop` at 335, 5 are left and following goes on; at 320, 20 are left and it stops.
    follows.current = scrollHeight - scrollTop - clientHeight <= 8;
  };
  return (
    <pre ref={ref} className="hub-output" role="log" aria-live="off" aria-label={label} onScroll={onScroll}>
      {text}
    </pre>
  );
}

/** A shell's update job, and the command for a terminal where the application can't do it. */
export function ShellUpdateCard({ shell: { id, name } }: { shell: CatalogShell }) {
  const overview = useUpdates((updates) => updates.overview);
  const { job, logOpen, fallback } = useUpdates(({ byShell }) => byShell[id]) ?? {};
  // The command waits until no job is active, so it is not offered beside a running update.
  const row = fallback && !isActive(job) ? overview?.shells.find((row) => row.id === id) : undefined;
  if (!job && !row) return null;
  // A failed update may have left no shell to tell the method by.
  const command = row && (job && row.method === 'unknown' ? job.command : row.command);
  const action = (label: string, run: (id: ShellId) => Promise<void>) => (
    <button type="button" className="btn s" onClick={() => attempt(() => run(id))}>
      {label}
    </button>
  );
  // A fallback error takes the place of the job's text. `overview` may be asserted where the
  // command is shown, because a command needs a row and the row was found in it.
  return (
    <div className="hub-hint hub-update">
      <b>{tx('更新 {name}', { name })}</b>
      {row && fallback?.err ? (
        <p className="hub-bad" role="alert">
          {fallback.err}
        </p>
      ) : (
        job && <p role="status">{jobText(job)}</p>
      )}
      {command && (
        <>
          <p>
            {tx('可以在终端里自己运行：')}
            <code>{command}</code>
          </p>
          {overview!.busy > 0 && <p className="hub-warn">{tx('有对话正在运行，等它结束后再更新')}</p>}
        </>
      )}
      {job?.out && logOpen && <UpdateOutput text={job.out} label={name} />}
      <span className="hub-actions">
        {job?.out && (
          <button type="button" className="btn s" aria-expanded={!!logOpen} onClick={() => toggleLog(id)}>
            {logOpen ? tx('收起输出') : tx('查看输出')}
          </button>
        )}
        {job?.wait === 'chat' && action(tx('不等了，现在更新'), hurryUpdate)}
        {command && <TerminalButton command={command} />}
        {command && <CopyCommandButton command={command} />}
        {isActive(job) ? action(tx('取消'), cancelUpdate) : action(tx('关闭'), dismiss)}
      </span>
    </div>
  );
}
