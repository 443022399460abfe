/*
 * Builds a conversation twice from the same history items: as messages to show and as transcript
 * rows for the engine. One pass gives the shell calls their ids, so that calls and results agree
 * on them, and a second one writes both forms side by side. Assistant blocks gather in
 * `pendingBlocks` until a call, a user item or the end closes them into a row, while the shown
 * message goes on growing until the next user item.
 */
import type { ZazeduzUiMsg } from '@lumivane/core/channels';
import type { HistoryItem, ItemOf } from '../../history/index.ts';

const SHELL_TOOL = 'bash';
const NO_TOKENS = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
const ZERO_USAGE = { ...NO_TOKENS, totalTokens: 0, cost: { ...NO_TOKENS, total: 0 } };

/** What every provider accepts. */
const safeCallId = (id: string, position: number) => id.replace(/[^\w-]/g, '_').slice(0, 64) || `call_${position}`;

/** By the source's id. */
function uniqueIds(items: readonly HistoryItem[]): Map<string, string> {
  const given = new Map<string, string>();
  const taken = new Set<string>();
  for (const [position, item] of items.entries()) {
    // A call without a shell command needs no id, since it is written as text. A source id that
    // comes again keeps the id it got first.
    if (item.kind !== 'call' || !item.shell || given.has(item.id)) continue;
    const base = safeCallId(item.id, position);
    let id = base;
    // Cleaning can make two ids equal: `a.b` becomes `a_b`, so a real `a_b` after it becomes
    // `a_b_2`. The cut at 60 leaves room for a counter of three digits within the 64 characters.
    for (let count = 2; taken.has(id); count++) id = `${base.slice(0, 60)}_${count}`;
    given.set(item.id, id);
    taken.add(id);
  }
  return given;
}

/** Providers refuse an empty text, which is all that a message of pictures would leave. */
const wordsOf = ({ text, images }: ItemOf<'user'>) =>
  text.trim() ? text : images?.length ? `[${images.length} image(s) not carried over]` : '[Empty message]';

/**
 * A new Revazez conversation from degraded items. The messages and the transcript hold the same number of user turns,
 * so that a rewind cuts both at the same place.
 */
export function zazeduzChat(items: readonly HistoryItem[], now = Date.now()) {
  const messages: ZazeduzUiMsg[] = [];
  const transcript: Record<string, unknown>[] = [];
  const ids = uniqueIds(items);
  let pendingBlocks: object[] = [];

  // The times rise by one per row. No item adds more than one row on balance, so they stay below
  // `now`: eight items at 1000 start at 992.
  const addRow = (row: object) => transcript.push({ ...row, timestamp: now - items.length + transcript.length });

  function endReply(stopReason: 'stop' | 'toolUse'): void {
    // Without this, two user items in a row would get an empty reply between them.
    if (pendingBlocks.length === 0) return;
    const origin = { api: 'lumivane-transfer', provider: 'lumivane', model: '<synthetic>' };
    addRow({ role: 'assistant', content: pendingBlocks, ...origin, usage: ZERO_USAGE, stopReason });
    pendingBlocks = [];
  }

  function answer(): ZazeduzUiMsg {
    // Several transcript rows of one reply share a single shown message, which is begun only when
    // there is something to put in it.
    if (messages.at(-1)?.role !== 'assistant') messages.push({ role: 'assistant', text: '', tools: [] });
    return messages.at(-1)!;
  }

  function addText(text: string): void {
    pendingBlocks.push({ type: 'text', text });
    answer().text += answer().text ? `\n\n${text}` : text;
  }

  function addCall({ id: sourceId, tool, shell, input = {} }: ItemOf<'call'>): void {
    const id = ids.get(sourceId);
    if (!shell || !id) {
      // A call that can't be replayed as a command stays readable, as in `[read_file]
      // {"path":"a"}`.
      addText(`[${tool}] ${JSON.stringify(input)}`);
      return;
    }
    pendingBlocks.push({ type: 'toolCall', id, name: SHELL_TOOL, arguments: { command: shell.command } });
    // The row ends with its call, together with any text before it, so that the result's row can
    // follow directly.
    endReply('toolUse');
    const { tools, text } = answer();
    // `at` is the place of the call within the shown text: after "before" it is 6, and text added
    // later doesn't move it.
    tools.push({ id, name: SHELL_TOOL, status: 'ok', detail: shell.command, at: text.length });
  }

  function addResult({ id: sourceId, text, isError }: ItemOf<'result'>): void {
    // The result of a call that became text has no id and finds no chip, so it is left out of both
    // forms.
    const chip = messages.at(-1)?.tools.findLast(({ id }) => id === ids.get(sourceId));
    if (!chip) return;
    const content = [{ type: 'text', text }];
    addRow({ role: 'toolResult', toolCallId: chip.id, toolName: SHELL_TOOL, content, isError: isError === true });
    if (isError) chip.status = 'err';
  }

  for (const item of items) {
    if (item.kind === 'assistant') addText(item.text);
    else if (item.kind === 'call') addCall(item);
    else if (item.kind === 'result') addResult(item);
    else {
      // The reply has to be closed first, or its row would land behind the user's.
      endReply('stop');
      const text = wordsOf(item);
      messages.push({ role: 'user', text, tools: [] });
      addRow({ role: 'user', content: [{ type: 'text', text }] });
    }
  }
  endReply('stop');
  return { messages, transcript, turns: messages.filter(({ role }) => role === 'user').length };
}
