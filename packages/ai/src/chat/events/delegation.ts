/*
 * Folds the progress of subagents and workflow runs into the tool calls that started them. An
 * event finds its call by id among the messages, and a pure function returns a new subagent or
 * card, leaving the old one unchanged. Reports of finished work, and the end of a run, also ask
 * through `next` for a further step. The handlers are `anyTime` ones, since such work may outlast
 * the turn that began it.
 */
import type { SubEvent, WorkflowEvent, WorkflowStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { addUsage } from '../../metrics/index.ts';
import { withToolCall } from '../messages.ts';
import { applyToolOutput, startedCall } from '../tool-calls.ts';
import type { ChatMessage, SubagentProgress, ToolCall, WorkflowCard } from '../types.ts';
import type { EventKinds } from './kinds.ts';

/**
 * Older lines fall out first: the 31st pushes out the first.
 */
const KEPT_LOG_LINES = 30;

export const interruptedText = (): string => tx('被中断了，没有做完');

/** The subagent as it stays when nothing more will come for its calls. */
export const endedSub = (sub: SubagentProgress): SubagentProgress => ({
  ...sub,
  running: false,
  tools: sub.tools.map((call): ToolCall => (call.status === 'run' ? { ...call, status: 'err' } : call)),
});

/**
 * Returns the same object when a `tool_end` names an unknown call; otherwise a changed copy.
 */
function applySubEvent(sub: SubagentProgress, event: SubEvent): SubagentProgress {
  const { text = '', tools } = sub;
  switch (event.type) {
    case 'delta':
      return { ...sub, text: text + event.text };
    case 'retract':
      return { ...sub, text: text.slice(0, Math.max(0, text.length - event.text)) };
    case 'tool_start':
      // `at` records how much text stood before the call, which gives its place within the
      // subagent's report.
      return { ...sub, tools: [...tools, { ...startedCall(event.id, event.name, event.args), at: text.length }] };
    case 'tool_end': {
      // Takes the latest call if an id occurs more than once.
      const index = tools.findLastIndex(({ id }) => id === event.id);
      const call = tools[index];
      if (!call) return sub;
      // The reported path is the whole one, and so tells a working copy's file from the project's.
      const { isError, ms, detail = call.detail, path = call.path } = event;
      const ended: ToolCall = { ...applyToolOutput(call, event), status: isError ? 'err' : 'ok', ms, detail, path };
      return { ...sub, tools: tools.with(index, ended) };
    }
    case 'usage':
      return { ...sub, usage: addUsage(sub.usage, event.usage) };
    case 'error':
      return { ...sub, error: event.message };
    case 'state': {
      const { running, kind = sub.kind, bg = sub.bg, stopped, copy } = event;
      // Calls still running are marked as failed here, as no `tool_end` will close them.
      if (!running) return endedSub({ ...sub, kind, bg, stopped, copy });
      // One that is continued writes on below its last report.
      return { ...sub, running, kind, bg, stopped, copy, error: undefined, text: text && `${text}\n\n` };
    }
  }
}

/**
 * Overwrites the running totals with the summary's own, while title, script, logs and start time
 * stay.
 */
export function withSummary(card: WorkflowCard, summary: WorkflowStatus): WorkflowCard {
  const { state, entries, tokens, scriptErrors, attempts, endedAt } = summary;
  return { ...card, state, entries, tokens, scriptErrors, attempts, endedAt };
}

function withEvent(card: WorkflowCard, event: WorkflowEvent): WorkflowCard {
  switch (event.type) {
    case 'start': {
      // Logs are not among these, so they carry over from one attempt to the next, as does the
      // first `startedAt`.
      const { title, script, at } = event;
      // Every attempt tells of its agents anew.
      const fresh = { entries: [], scriptErrors: [], tokens: 0, phase: undefined, endedAt: undefined };
      return { ...card, ...fresh, state: 'running', title, script, startedAt: card.startedAt ?? at };
    }
    case 'phase':
      return { ...card, phase: event.title };
    case 'log':
      return { ...card, logs: [...card.logs, event.message].slice(-KEPT_LOG_LINES) };
    case 'entry': {
      const index = card.entries.findIndex(({ id }) => id === event.entry.id);
      // An entry that is reported again replaces its former state in place, so the order of the
      // agents holds.
      const entries = index < 0 ? [...card.entries, event.entry] : card.entries.with(index, event.entry);
      // Summed anew each time, because an entry comes repeatedly: 100 and then 250 tokens for one
      // id count as 250, not 350.
      return { ...card, entries, tokens: entries.reduce((sum, { tokens }) => sum + tokens, 0) };
    }
    case 'finish':
      return withSummary(card, event.summary);
  }
}

/** A resumed run goes on with the card of its first attempt. */
function withRunEvent(messages: ChatMessage[], parent: string, run: string, event: WorkflowEvent): ChatMessage[] {
  // The run's id wins over `parent`, which may name another call when the run is resumed. On the
  // first event no card has this run yet, so `parent` decides.
  const bound = messages.flatMap(({ tools }) => tools).find(({ wf }) => wf?.run === run);
  return withToolCall(messages, bound?.id ?? parent, (call) => {
    const title = call.detail ?? 'Ruzov Azir';
    // Any event may be the first to arrive, so a missing card is made here and not just on
    // `start`.
    const card = call.wf ?? { title, state: 'running', entries: [], scriptErrors: [], logs: [], tokens: 0 };
    return { ...call, wf: withEvent({ ...card, run }, event) };
  });
}

/** Subagents and workflow runs. */
export const delegationKinds: EventKinds = {
  sub: {
    // The subagent is created on its first event, whichever that is, and has no `running` until a
    // `state` event sets it.
    anyTime: ({ messages }, { parent, ev }) => ({
      messages: withToolCall(messages, parent, (call) => ({
        ...call,
        sub: applySubEvent(call.sub ?? { tools: [] }, ev),
      })),
    }),
  },
  sub_done: { anyTime: (_, report) => ({ next: { do: 'deliver', report } }) },
  bg_done: { anyTime: (_, report) => ({ next: { do: 'deliver', report } }) },
  wf: {
    // A `finish` does two things: it writes the summary into the card and passes the same summary
    // on with `endRun`.
    anyTime: ({ messages }, { parent, run, ev }) => ({
      messages: withRunEvent(messages, parent, run, ev),
      ...(ev.type === 'finish' && { next: { do: 'endRun', run, summary: ev.summary } }),
    }),
  },
};
