/*
 * Translates events of the agent loop and of subagents into chat lines, which go out through the
 * given emit. A tool call gets a line with status "run" when it starts and another with the same
 * id when it ends, whose status outcomeOf takes from the run's drafted and blocked sets before it
 * looks at the error flag. Subagent text is gathered per parent call and shown only at certain
 * events.
 */
import type { AgentEvent as LoopEvent } from '@earendil-works/pi-agent-core';
import type { BotTodo, BotWidget, FileCard, NewBotLine, SubEvent, ToolLine } from '@lumivane/core/bots';
import { type AssistantMessage, textOf } from '../../messages/index.ts';
import { approvalTarget } from '../cards/index.ts';
import type { SubText } from '../ports/index.ts';
import { isCurrent, type RunContext } from './context.ts';

type Emit = (line: NewBotLine) => void;

interface ShownDetails {
  todos?: BotTodo[];
  widget?: BotWidget;
  card?: FileCard;
}

export interface EndedCall {
  id: string;
  name: string;
  isError: boolean;
  result: { details?: unknown } | undefined;
}

/**
 * The order matters: a drafted call shows as "ok" with the draft mark even if its result is an
 * error, and a blocked one as "blocked" rather than "err".
 */
function outcomeOf({ drafted, blocked }: RunContext, id: string, isError: boolean): Pick<ToolLine, 'status' | 'draft'> {
  if (drafted.has(id)) return { status: 'ok', draft: true };
  if (blocked.has(id)) return { status: 'blocked' };
  return { status: isError ? 'err' : 'ok' };
}

export function showCall(context: RunContext, emit: Emit, call: EndedCall): void {
  const { id, name, isError, result } = call;
  const action = context.facts.get(id);
  // The target is left out when it would only repeat the tool's name.
  const detail = action && approvalTarget(action);
  emit({ t: 'tool', id, name, ...outcomeOf(context, id, isError), ...(detail && detail !== name && { detail }) });
  const { todos, widget, card } = (result?.details ?? {}) as ShownDetails;
  if (todos) emit({ t: 'todos', todos });
  if (widget && !isError) emit({ t: 'widget', call: id, widget });
  if (card && !isError) emit({ t: 'card', card });
}

/** Shows what the agent does as lines of its chat. */
export const onAgentEvent =
  (context: RunContext, emit: Emit) =>
  (event: LoopEvent): void => {
    if (event.type === 'message_end' && event.message.role === 'assistant') {
      const reply = event.message as AssistantMessage;
      const text = textOf(reply);
      if (text.trim() && !context.loop.withdraws(reply)) emit({ t: 'text', text });
    } else if (event.type === 'tool_execution_start')
      emit({ t: 'tool', id: event.toolCallId, name: event.toolName, status: 'run' });
    else if (event.type === 'tool_execution_end')
      showCall(context, emit, {
        id: event.toolCallId,
        name: event.toolName,
        isError: event.isError,
        result: event.result,
      });
  };

/** Shows a subagent below the call that started it. Its words come in whole pieces, not as they stream. */
export function onSubEvent(context: RunContext, emit: Emit) {
  // Text not yet shown, by the id of the parent call, so that parallel subagents don't mix.
  const subText = new Map<string, string>();

  return (parent: string, event: SubEvent | SubText): void => {
    if (!isCurrent(context)) return;
    context.active();
    const show = (ev: SubEvent) => emit({ t: 'sub', parent, ev });
    function flush(): void {
      const text = subText.get(parent);
      subText.delete(parent);
      if (text) show({ t: 'text', text });
    }
    if (event.t === 'delta') {
      const before = subText.get(parent) ?? '';
      // drop takes back that many characters from the end first: "abcdef" with drop 2 and text "X"
      // becomes "abcdX". Without the lower bound, a drop of 8 would give slice(0, -2) and wrongly
      // keep "abcd".
      subText.set(parent, before.slice(0, Math.max(0, before.length - (event.drop ?? 0))) + event.text);
      return;
    }
    const startsTool = event.t === 'tool' && event.status === 'run';
    // Gathered words go out before the event that ends them, so they stand above the tool, error
    // or final state they preceded.
    if (startsTool || event.t === 'error' || (event.t === 'state' && !event.running)) flush();
    const hasEnded = event.t === 'tool' && event.status !== 'run';
    show(hasEnded ? { ...event, ...outcomeOf(context, event.id, event.status === 'err') } : event);
  };
}
