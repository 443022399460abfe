/*
 * Draws a stretch of tool calls, either as rows or folded under one summary line. `rowsOf` groups
 * neighbouring calls, and `render` picks the view of a single call and adds its decided approval
 * cards. The same test, `staysInView`, keeps a call out of shared rows, out of the summary and on
 * show while the rest is folded, so a change to it affects all three. Views registered in the
 * thread slots come before the built-in cards.
 */
import { tx } from '@lumivane/core/i18n';
import { Layers } from 'lucide-react';
import { memo, type ReactNode, useState } from 'react';
import { ErrorBoundary } from '../../../kit/controls/index.ts';
import type { ApprovalCard, ToolCall } from '../../chat/index.ts';
import { CallDecision, DecidedCard, isQuestion } from '../cards/DecidedCard.tsx';
import { Caret } from '../marks.tsx';
import { openChatBrowser, openChatFile } from '../open.ts';
import { shallowEqual } from '../panel/shallow-equal.ts';
import { joinRoot } from '../paths.ts';
import { useChatPlace } from '../place.ts';
import { useThreadSlots } from '../slots.ts';
import { actionKindOf, toolLabel } from '../tools/kinds.ts';
import { toolGroupLabel } from '../tools/labels.ts';
import { TodoList, todosOf } from '../tools/TodoList.tsx';
import { countFailed, ToolChip, type ToolChipOptions, ToolRunGroup } from '../tools/ToolChip.tsx';
import { WorkflowCard } from '../tools/WorkflowCard.tsx';
import { SubagentCard } from './SubagentCard.tsx';

/** A finished stretch of more rows than this starts folded into one line. */
const MOST_OPEN_ROWS = 6;

interface ProcessProps {
  calls: ToolCall[];
  /**
   * The cards of the whole message; each call picks out its own by id.
   */
  cards?: ApprovalCard[];
  /** Id of the call that wrote the message's latest to-do list. */
  latestTodos?: string;
  /**
   * `MessageBody` sets this just for the last segment of a message that is being written, so
   * earlier stretches get false while the message goes on.
   */
  live: boolean;
}

/** A call that resumes a run has no card of its own: the run's first one goes on. */
const cardOf = ({ name, sub, wf }: ToolCall) => (name === 'workflow' ? wf && WorkflowCard : sub && SubagentCard);

/**
 * Differently named tools of one action kind get the same key and can share a row. A tool without
 * a kind, or of kind `note`, is keyed by its own name.
 */
const foldKey = ({ name }: ToolCall): string => {
  const kind = actionKindOf(name);
  return kind && kind !== 'note' ? kind : name;
};

/** Neighbouring calls of one kind share a row. */
function rowsOf(calls: ToolCall[], standsAlone: (call: ToolCall) => boolean): ToolCall[][] {
  const rows: ToolCall[][] = [];
  for (const call of calls) {
    const row = rows.at(-1);
    // Checking the row's first call is enough, since a row grows only by calls with the same key,
    // and a call that stands alone is never joined. Keys read, read, search, read give three rows,
    // because only the row before is looked at.
    if (row && foldKey(row[0]!) === foldKey(call) && !standsAlone(row[0]!) && !standsAlone(call)) row.push(call);
    else rows.push([call]);
  }
  return rows;
}

/**
 * Groups over the whole list and not just neighbours: read, search, read gives two labels, in the
 * order in which the kinds first appear.
 */
const summaryOf = (calls: ToolCall[]): string =>
  [...Map.groupBy(calls, foldKey).values()]
    .map((group) => toolGroupLabel(actionKindOf(group[0]!.name), group, true))
    .join(' · ');

/** What an MCP server asked during its call, and not whether the call may run. */
const isServers = ({ tool }: ApprovalCard) => tool.endsWith('__elicitation');

function ProcessRows({ calls, cards = [], latestTodos, live }: ProcessProps) {
  const { sessionKey, collection, root } = useChatPlace();
  const views = useThreadSlots((slots) => slots.tools);
  // What was watched while it ran does not fold away under the reader's eyes.
  const [watched] = useState(live);
  const [open, setOpen] = useState(false);
  // Without a root there is no `onOpenPath`, as paths are joined to the root before they are
  // opened.
  const options: ToolChipOptions = {
    root,
    onOpenPath: root ? (path) => openChatFile(sessionKey, joinRoot(root, path)) : undefined,
    onOpenBrowser: () => openChatBrowser(sessionKey),
  };

  const cardsOf = (call: ToolCall) => cards.filter((card) => card.call === call.id);
  // Undefined where nothing is registered and the call has no `wf` or `sub` record to show;
  // `render` then goes on to the to-do list or the plain chip.
  const viewOf = (call: ToolCall) => views.get(call.name)?.component ?? cardOf(call);
  const hasOwnView = (call: ToolCall) => call.id === latestTodos || viewOf(call) !== undefined;
  const staysInView = (call: ToolCall) =>
    hasOwnView(call) ||
    call.status === 'run' ||
    call.withheld === 'draft' ||
    cardsOf(call).some((card) => card.status === 'deny' || isQuestion(card));

  const render = (call: ToolCall): ReactNode => {
    const own = cardsOf(call);
    const View = viewOf(call);
    // Waiting cards are not drawn here, but they make this list shorter than `own`, which marks
    // the chip as waiting: of two cards with one undecided, 1 < 2.
    const decided = own.filter(({ status }) => status !== 'wait');
    // The last decision on whether the call may run goes inside its chip, and the other decided
    // cards follow below. A call with a view of its own has no chip to carry it, so there all
    // decided cards go below.
    const verdict = hasOwnView(call) ? undefined : decided.findLast((card) => !isQuestion(card) && !isServers(card));
    return (
      <div key={call.id}>
        {View ? (
          <ErrorBoundary label={toolLabel(call.name)}>
            <View call={call} collection={collection} sessionKey={sessionKey} />
          </ErrorBoundary>
        ) : call.id === latestTodos ? (
          <TodoList todos={todosOf(call)} />
        ) : (
          <ToolChip
            call={call}
            options={options}
            waiting={call.waits || decided.length < own.length}
            extra={verdict && <CallDecision card={verdict} />}
          />
        )}
        {decided.map((card) => card !== verdict && <DecidedCard key={card.id} card={card} />)}
      </div>
    );
  };

  // A row would count them among what was done.
  const wasNotDone = ({ name, status, withheld }: ToolCall) =>
    withheld !== undefined || (status === 'err' && /^(?:write|edit)_file$/.test(name));
  // The limit for folding is compared with rows and not calls: twenty neighbouring reads that can
  // share a row count as one.
  const rows = rowsOf(calls, (call) => staysInView(call) || wasNotDone(call));
  const renderRows = () =>
    rows.map((row) =>
      row.length === 1 ? (
        render(row[0]!)
      ) : (
        <ToolRunGroup key={row[0]!.id} kind={actionKindOf(row[0]!.name)} calls={row} render={render} />
      ),
    );
  // The calls that the summary line stands for. Those that stay in view are left out, since they
  // are drawn below the closed line anyway.
  const folded = calls.filter((call) => !staysInView(call));
  const succeeded = folded.filter(({ status }) => status === 'ok');
  // Seven rows with at least one successful call among the foldable ones are folded; six are not.
  // Without a success the summary would be empty, so the rows are shown as they are.
  if (watched || live || rows.length <= MOST_OPEN_ROWS || succeeded.length === 0) return renderRows();

  // Counted apart, because the summary names only calls with status `ok`.
  const failed = countFailed(folded);
  return (
    <>
      <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Layers size={14} aria-hidden />
        <span className="chip-detail">{summaryOf(succeeded)}</span>
        {failed > 0 && <span className="chip-failed">{tx('{n} 步出错', { n: failed })}</span>}
        <Caret />
      </button>
      {open ? <div className="chip-nested">{renderRows()}</div> : calls.filter(staysInView).map(render)}
    </>
  );
}

/** The calls that ran between two stretches of text. */
export const Process = memo(
  ProcessRows,
  ({ calls, ...before }, { calls: now, ...after }) => shallowEqual(calls, now) && shallowEqual(before, after),
);
