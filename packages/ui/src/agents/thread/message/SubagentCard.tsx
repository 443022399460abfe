/*
 * Shows a call that was handed to a subagent as one line with its state, tags, token count and
 * number of steps, which opens to the subagent's own text and calls. The steps are drawn by
 * `MessageBody`, which can lead back to this card through `Process`, so cards nest as deeply as
 * the subagents do. The state is worked out from the call's status and its `sub` record together,
 * as either can say that the work still goes on.
 */
import { tx } from '@lumivane/core/i18n';
import { Bot, Check, X } from 'lucide-react';
import { useState } from 'react';
import { isHubChat, useSession } from '../../chat/index.ts';
import { Caret, Spinner } from '../marks.tsx';
import { compactNumber } from '../numbers.ts';
import { useOpeners } from '../open.ts';
import { agentBridge } from '../place.ts';
import type { ToolViewProps } from '../slots.ts';
import { toolLabel } from '../tools/kinds.ts';
import { StopLink } from '../tools/StopLink.tsx';
import { MessageBody } from './MessageBody.tsx';
import { totalInput, usageDetailLines } from './usage.ts';

/**
 * A kind without a translation is shown under its own name. The card leaves the tag out for
 * `general`.
 */
const kindTag = (kind: string): string => (kind === 'explore' ? tx('探索') : kind === 'plan' ? tx('规划') : kind);

/** A task that was handed to a subagent, with the steps that it took. */
export function SubagentCard({ call, sessionKey }: ToolViewProps) {
  const [open, setOpen] = useState(false);
  // A shell's subagents are stopped together, from the bar of background tasks.
  const stopsAlone = !useSession(sessionKey, isHubChat);
  const { id, name, status, detail, sub } = call;
  // The defaults let the card draw a call without a `sub` record: it has no steps, and its state
  // comes from the status alone.
  const { tools = [], text = '', kind, bg, usage, error, stopped, copy } = sub ?? {};
  // The call itself can be over while its subagent still runs; either one keeps the spinner
  // turning.
  const running = status === 'run' || sub?.running === true;
  // Running outranks an error, and an error or a stop outranks the status: a stopped subagent
  // whose call ended with `ok` gets the cross.
  const state = running ? 'run' : error || stopped ? 'err' : status;
  // The latest step stands below the closed card only. Once open, the card lists it among the
  // nested steps.
  const step = running && !open ? tools.at(-1) : undefined;
  // If no opener is registered, or it declines by returning false, the steps open inside the card.
  // This never closes them; the button at the head does.
  const showSteps = () => useOpeners.getState().tasks?.(sessionKey, { task: id }) || setOpen(true);
  return (
    <div className="subagent" data-status={state} data-task={id}>
      <div className="chip-line">
        <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
          {running ? <Spinner /> : state === 'ok' ? <Check size={14} aria-hidden /> : <X size={14} aria-hidden />}
          <Bot size={14} aria-hidden />
          <span className="chip-detail">{detail || toolLabel(name)}</span>
          {kind && kind !== 'general' && <span className="chat-tag">{kindTag(kind)}</span>}
          {bg && <span className="chat-tag">{tx('后台')}</span>}
          {stopped && <span className="chat-tag">{tx('已停止')}</span>}
          {usage && !running && (
            <span className="chip-timing" title={usageDetailLines(usage).join('\n')}>
              {compactNumber(totalInput(usage) + usage.output)}
            </span>
          )}
          {tools.length > 0 && <span className="chip-timing">{tx('{n} 步', { n: tools.length })}</span>}
          <Caret />
        </button>
        <button type="button" className="chat-link" onClick={showSteps}>
          {tx('看过程')}
        </button>
        {sub?.running && stopsAlone && <StopLink stop={() => agentBridge()?.stopSub(sessionKey, id)} />}
      </div>
      {step && (
        <div className="subagent-step">
          {toolLabel(step.name)} {step.detail}
        </div>
      )}
      {open && (
        <div className="chip-nested">
          <MessageBody message={{ text, tools }} live={running} />
        </div>
      )}
      {error && <div className="chip-failed subagent-error">{error}</div>}
      {copy && !running && (
        <div className="subagent-error">{tx('它要是改过文件，改动在工作副本 {root}，分支 {branch}', { ...copy })}</div>
      )}
    </div>
  );
}
