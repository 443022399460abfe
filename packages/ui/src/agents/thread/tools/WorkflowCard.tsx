/*
 * Draws the state of a workflow run that a tool call carries: a head with its totals, then a row
 * for each phase with the agents in it, then errors, log lines and the script. The card keeps
 * nothing of the run itself; only what the reader has unfolded is state here. Stopping and
 * resuming go out by the run's id, and the card changes when a new state comes in with the call.
 */
import type { EntryStatus, WorkflowEntry, WorkflowState } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Check, CircleDashed, CirclePause, Workflow, X } from 'lucide-react';
import { memo, useState } from 'react';
import { resumeWorkflowRun } from '../../chat/index.ts';
import { ExactText } from '../ExactText.tsx';
import { Caret, Spinner } from '../marks.tsx';
import { compactNumber, fmtDuration } from '../numbers.ts';
import { agentBridge } from '../place.ts';
import type { ToolViewProps } from '../slots.ts';
import { StopLink } from './StopLink.tsx';
import { workflowProgress } from './workflow-progress.ts';
import './workflow.css';

/**
 * While a run is at work, a folded card shows only this many of its latest log lines.
 */
const SHOWN_LOG_LINES = 3;

const stateLabel = (state: EntryStatus): string =>
  ({
    queued: tx('排队中'),
    running: tx('运行中'),
    done: tx('已完成'),
    failed: tx('失败'),
    stopped: tx('已停止'),
    interrupted: tx('已中断'),
  })[state];

/**
 * Has no entry for running, which StateMark draws as a spinner.
 */
const ICONS = { queued: CircleDashed, done: Check, failed: X, stopped: CirclePause, interrupted: CirclePause };

function StateMark({ state }: { state: EntryStatus | WorkflowState }) {
  // A state without an icon falls back to the dashed circle instead of breaking the render.
  const Icon = state === 'running' ? Spinner : (ICONS[state] ?? CircleDashed);
  return (
    <span className="workflow-mark" data-state={state} role="img" aria-label={stateLabel(state)}>
      <Icon size={14} aria-hidden />
    </span>
  );
}

/**
 * Rendered again only when its entry is another object, so an entry has to be replaced, not
 * changed in place, for news to show.
 */
const Entry = memo(({ entry: { label, status, reason, files, branch, tokens } }: { entry: WorkflowEntry }) => (
  <li>
    <div className="chip-head">
      <StateMark state={status} />
      <span className="chip-detail" title={label}>
        {label}
      </span>
      {branch && <span className="chat-tag">{branch}</span>}
      {files.length > 0 && (
        <span className="chip-timing" title={files.join('\n')}>
          {tx('{n} 个文件', { n: files.length })}
        </span>
      )}
      {tokens > 0 && <span className="chip-timing">{compactNumber(tokens)}</span>}
    </div>
    {reason && <div className="workflow-reason chip-failed">{reason}</div>}
  </li>
));

function Phase({ name, entries }: { name: string; entries: WorkflowEntry[] }) {
  // Has three values: undefined until the first click, then true or false. That first click opens
  // the full list, since the negation of undefined is true; the next one hides all entries, even
  // those shown at the start.
  const [open, setOpen] = useState<boolean>();
  const count = (...states: EntryStatus[]) => entries.filter(({ status }) => states.includes(status)).length;
  // Width of a part of the bar: 3 done of 8 give 37.5%. The fallback to 1 makes an empty phase 0%
  // instead of a division by zero.
  const share = (...states: EntryStatus[]) => ({ width: `${(100 * count(...states)) / (entries.length || 1)}%` });
  // Until the reader decides, it shows what is at work, what went wrong and what has left a working copy behind.
  const shown =
    open === undefined
      ? entries.filter(
          ({ status, branch }) => status === 'running' || status === 'failed' || (status === 'interrupted' && branch),
        )
      : open
        ? entries
        : [];
  return (
    <div className="workflow-phase">
      <button
        type="button"
        className="chip-head"
        disabled={entries.length === 0}
        aria-expanded={open === true}
        onClick={() => setOpen(!open)}
      >
        <Caret />
        <span className="chip-detail">{name || tx('未分阶段')}</span>
        <span className="workflow-bar" aria-hidden>
          <i style={share('done')} />
          <i className="failed" style={share('failed')} />
        </span>
        <span className="chip-timing">{entries.length > 0 ? `${count('done')}/${entries.length}` : '–'}</span>
      </button>
      <ul>
        {shown.map((entry) => (
          <Entry key={entry.id} entry={entry} />
        ))}
      </ul>
    </div>
  );
}

/** A Ruzov Azir run: its phases with their agents, and on demand its script. */
export function WorkflowCard({ call: { wf }, sessionKey }: ToolViewProps) {
  const [open, setOpen] = useState(false);
  // Has to stay below useState, as hooks must run in the same order on every render, with or
  // without a run.
  if (!wf) return null;
  // A run without a count of attempts is taken as the first. Its duration is shown only then; a
  // later attempt shows none.
  const { run, title, state, entries, tokens, logs, scriptErrors, script, startedAt, endedAt, attempts = 1 } = wf;
  const running = state === 'running';
  const failed = entries.filter(({ status }) => status === 'failed').length;
  // A run without known phases puts its entries under one empty name, the same that an entry
  // without a phase falls back to, so they still appear. With no entries either, no phase is
  // drawn.
  const phases = workflowProgress(wf).phases?.map(({ name }) => name) ?? (entries.length > 0 ? [''] : []);
  // With five lines, an open card shows all five, a folded one the last three while running and
  // none once it has ended.
  const lines = open ? logs : running ? logs.slice(-SHOWN_LOG_LINES) : [];
  return (
    <section className="workflow" data-state={state} data-task={run} aria-label={`Ruzov Azir: ${title}`}>
      <div className="chip-line">
        <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
          <StateMark state={state} />
          <Workflow size={14} aria-hidden />
          <span className="chip-detail">{title}</span>
          <span className="chat-tag">{stateLabel(state)}</span>
          <Caret />
        </button>
        {failed > 0 && <span className="chip-failed">{tx('{n} 个出错', { n: failed })}</span>}
        {tokens > 0 && <span className="chip-timing">{tx('{n} token', { n: compactNumber(tokens) })}</span>}
        {attempts === 1 && startedAt && endedAt && (
          <span className="chip-timing">{fmtDuration(endedAt - startedAt)}</span>
        )}
        {run && running && <StopLink stop={() => agentBridge()?.workflowStop(run)} />}
        {run && !running && (state !== 'done' || failed > 0) && (
          <button
            type="button"
            className="chat-link"
            title={tx('已完成的 agent 不会重做')}
            onClick={() => void resumeWorkflowRun(sessionKey, run)}
          >
            {tx('继续')}
          </button>
        )}
      </div>
      {phases.map((name) => (
        <Phase key={name} name={name} entries={entries.filter(({ phase = '' }) => phase === name)} />
      ))}
      {scriptErrors.length > 0 && <div className="workflow-lines chip-failed">{scriptErrors.join('\n')}</div>}
      {lines.length > 0 && <div className="workflow-lines">{lines.join('\n')}</div>}
      {open && script && (
        <pre className="workflow-script">
          <ExactText text={script} />
        </pre>
      )}
    </section>
  );
}
