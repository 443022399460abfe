/*
 * Draws one task as a card whose head carries its state, title and time, with a stop button, facts
 * and workflow phases around it. The kind of task picks a body from BODIES, and only kinds with a
 * body get a head that unfolds. The body is mounted only while the card is open, so a background
 * command is asked for its output only then. Wording and the stop action come from tasks.ts.
 */
import { tx } from '@lumivane/core/i18n';
import { AlarmClock, Circle, CircleCheck, CircleSlash, CircleX, Square } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { useSession } from '../../chat/index.ts';
import {
  agentBridge,
  Caret,
  CommandOutput,
  MessageBody,
  type PanelTask,
  type WorkflowPhase as Phase,
  Spinner,
} from '../../thread/index.ts';
import { taskFacts, taskStopAction, taskTime } from './tasks.ts';
import './tasks.css';

const OUTPUT_LINES = 200;
/**
 * 'running' is dealt with before this lookup. A state with no entry, such as 'stopped', gets the
 * slashed circle.
 */
const ICONS = { done: CircleCheck, failed: CircleX, queued: Circle };

interface TaskProps {
  chatKey: string;
  task: PanelTask;
}

/**
 * Takes any string, and reads an unknown state as stopped. The names are built on each call, so
 * they follow the current language.
 */
function stateName(state: string): string {
  const names = { queued: tx('排队中'), running: tx('进行中'), done: tx('已完成'), failed: tx('失败') };
  return names[state as keyof typeof names] ?? tx('已停止');
}

export function StateIcon({ state, kind }: { state: string; kind?: PanelTask['kind'] }) {
  // A running timer is only waiting for its next time, so it gets a clock where others get a
  // spinner.
  if (state === 'running') return kind === 'timer' ? <AlarmClock size={14} aria-hidden /> : <Spinner />;
  const Icon = ICONS[state as keyof typeof ICONS] ?? CircleSlash;
  return <Icon className={`task-${state}`} size={14} aria-hidden />;
}

export function StopButton({ chatKey, task }: TaskProps) {
  const stop = taskStopAction(chatKey, task);
  // Draws nothing when the task has no stop action.
  return (
    stop && (
      <IconButton label={tx('停止')} className="task-stop" onClick={stop}>
        <Square size={10} fill="currentColor" aria-hidden />
      </IconButton>
    )
  );
}

function BackgroundOutput({ chatKey, task: { id, title, state } }: TaskProps) {
  const [text, setText] = useState<string>();
  const running = state === 'running';
  useEffect(() => {
    // Turned off on cleanup, so that an answer which arrives after the card was closed or the task
    // changed is dropped.
    let wanted = true;
    // A failed request is ignored and leaves the last output on show; while the command runs, the
    // next second brings another try.
    const ask = () =>
      agentBridge()
        ?.bgOutput(chatKey, id, OUTPUT_LINES)
        .then((output) => wanted && setText(output))
        .catch(() => {});
    // Asks at once instead of after the first second. As `running` is a dependency, the end of the
    // command starts the effect afresh, and this single call fetches the final output.
    void ask();
    const timer = running ? setInterval(ask, 1000) : undefined;
    return () => {
      wanted = false;
      clearInterval(timer);
    };
  }, [chatKey, id, running]);
  // Until the first answer the output counts as running, even for a command that has ended, so
  // that it doesn't look empty.
  return (
    <div className="task-output">
      <code>$ {title}</code>
      <CommandOutput text={text ?? ''} running={running || text === undefined} />
    </div>
  );
}

function SubagentSteps({ chatKey, task: { id, state } }: TaskProps) {
  // The task's id is that of the tool call that started the subagent; the steps are stored on that
  // call.
  const sub = useSession(
    chatKey,
    ({ messages }) => messages.flatMap(({ tools }) => tools).findLast((call) => call.id === id)?.sub,
  );
  if (!sub?.text && !sub?.error && !sub?.tools.length) return <p className="task-facts">{tx('没有输出')}</p>;
  return (
    <div className="task-steps">
      <MessageBody message={{ text: sub?.text ?? '', tools: sub?.tools ?? [] }} live={state === 'running'} />
      {sub?.error && <p className="task-failed">{sub.error}</p>}
    </div>
  );
}

/**
 * The bar's width is done / total, so 3 of 4 gives 75%; a total of 0 gives 0% instead of a
 * division by zero. A phase without agents can't be unfolded.
 */
function WorkflowPhase({ phase: { name, done, total, agents } }: { phase: Phase }) {
  const [open, setOpen] = useState(false);
  return (
    <div className="task-phase">
      <button type="button" aria-expanded={open} disabled={agents.length === 0} onClick={() => setOpen(!open)}>
        <Caret />
        <span>{name || tx('未分阶段')}</span>
        <small>
          {done}/{total}
        </small>
      </button>
      <span className="pane-bar">
        <span style={{ width: `${total > 0 ? (done / total) * 100 : 0}%` }} />
      </span>
      {open &&
        agents.map((agent, index) => (
          <p key={index}>
            <StateIcon state={agent.state} />
            <span title={agent.name}>{agent.name}</span>
            <small>{stateName(agent.state)}</small>
          </p>
        ))}
    </div>
  );
}

/**
 * Workflows have no body to unfold because their phases are part of the card itself.
 */
const BODIES = { command: BackgroundOutput, subagent: SubagentSteps, workflow: undefined, timer: undefined };

/** A new `asked` opens the card, scrolls to it and lets it flash. */
export function TaskCard({ chatKey, task, now, asked }: TaskProps & { now: number; asked?: number }) {
  const [open, setOpen] = useState(false);
  const card = useRef<HTMLElement>(null);
  useEffect(() => {
    // Only a request for this card sets `asked`. A further request brings another number, which
    // runs the effect again even if the card is already open.
    if (asked === undefined) return;
    setOpen(true);
    card.current?.scrollIntoView({ block: 'nearest' });
    // With a single keyframe the shadow grows from the card's own to the accent ring at 30%, about
    // 420 ms, and fades back over the rest.
    card.current?.animate([{ boxShadow: '0 0 0 2px var(--accent)', offset: 0.3 }], 1400);
  }, [asked]);

  const { id, kind, title, summary, detail, phases, next } = task;
  const Body = BODIES[kind];
  // A workflow without a summary shows no line, not even its detail. Below, the line gives way to
  // the open body and is cut at 400 characters.
  const line = summary || (kind === 'workflow' ? undefined : detail);
  const facts = taskFacts(task).join(' · ');
  const head = (
    <>
      <StateIcon {...task} />
      <strong title={title}>{title}</strong>
      <small>{taskTime(task, now)}</small>
      {Body && <Caret />}
    </>
  );
  return (
    <article ref={card} className="task-card" data-task={id} data-kind={kind}>
      <header>
        {Body ? (
          <button type="button" className="task-head" aria-expanded={open} onClick={() => setOpen(!open)}>
            {head}
          </button>
        ) : (
          <div className="task-head">{head}</div>
        )}
        <StopButton chatKey={chatKey} task={task} />
      </header>
      {line && !(open && Body) && <p className="task-line">{line.slice(0, 400)}</p>}
      {facts && <p className="task-facts">{facts}</p>}
      {phases?.map((phase) => (
        <WorkflowPhase key={phase.name} phase={phase} />
      ))}
      {next && <p className="task-facts">{tx('接下来：{x}', { x: next })}</p>}
      {open && Body && <Body chatKey={chatKey} task={task} />}
    </article>
  );
}
