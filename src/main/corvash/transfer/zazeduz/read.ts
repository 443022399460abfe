/*
 * Turns the rows of a stored transcript into history items and counts what it leaves out. The rows
 * are walked once, in order, and each role has its own reader. The readers share the list of
 * items, the counters and a map from the model's call ids to the ids given here. Calls fill that
 * map and results look themselves up in it, so a result finds its call only if the call came
 * earlier. The turns are counted from the finished items.
 */
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { emptyDropped, type HistoryItem, type HistoryRead, str } from '../../history/index.ts';

interface ZazeduzChat {
  /** The engine's messages, unchecked. */
  transcript?: readonly unknown[];
  project?: string;
}

/**
 * Content may be a plain string or a list of blocks. Anything else gives no blocks, and list
 * entries that are no records are skipped.
 */
function blocksOf({ content }: JsonRecord): JsonRecord[] {
  if (typeof content === 'string') return [{ type: 'text', text: content }];
  return Array.isArray(content) ? content.filter(isRecord) : [];
}

const textsOf = (row: JsonRecord): string[] =>
  blocksOf(row).flatMap((block) => (block.type === 'text' ? str(block.text) : []));

export function zazeduzHistory({ transcript = [], project: cwd }: ZazeduzChat): HistoryRead {
  const items: HistoryItem[] = [];
  const dropped = emptyDropped();
  /** The id of the latest call under each of the model's ids. Some models number their calls anew in every reply. */
  const callIds = new Map<string, string>();

  function add(item: HistoryItem, { timestamp: at }: JsonRecord): void {
    // Blank words are dropped here, so the readers may add without checking. A call or a result
    // stays even if it is empty, because the two belong together.
    const isBlank = (item.kind === 'user' || item.kind === 'assistant') && !item.text.trim();
    if (!isBlank) items.push(typeof at === 'number' && at > 0 ? { ...item, at } : item);
  }

  function readUser(row: JsonRecord): void {
    const { nudge, relay, summary, auto } = isRecord(row.lumivane) ? row.lumivane : ({} as JsonRecord);
    if (nudge || relay) {
      dropped.reminders++;
      return;
    }
    const texts = textsOf(row);
    // A summary rides in front of the first message that the compaction kept, and that one is still the user's own.
    const summarized = summary
      ? texts.splice(0, isRecord(summary) && summary.text === texts[0] ? 1 : texts.length)
      : [];
    // `splice` has moved the summary out of `texts`, which now holds only the user's words: from
    // "so far" and "go on", with "so far" as the summary, come two items. If the summary took all
    // the texts, the second item is blank and is dropped.
    add({ kind: 'user', text: summarized.join('\n'), tag: 'summary' }, row);
    add({ kind: 'user', text: texts.join('\n'), ...(Boolean(auto) && { tag: 'auto' }) }, row);
  }

  function callOf(givenId: string, block: JsonRecord): HistoryItem {
    // A repeated id gets the number of items so far as its suffix: a second `call_0` after four
    // items becomes `call_0-4`. The map then points the model's id to the new one, so the results
    // that follow go to the latest call.
    const id = callIds.has(givenId) ? `${givenId}-${items.length}` : givenId;
    callIds.set(givenId, id);
    const tool = str(block.name) || 'tool';
    const input = isRecord(block.arguments) ? block.arguments : {};
    // Only a `bash` call with a string as its command becomes a shell call. Any other keeps its
    // raw input.
    if (tool !== 'bash' || typeof input.command !== 'string') return { kind: 'call', id, tool, input };
    return { kind: 'call', id, tool, shell: { command: input.command, ...(cwd && { cwd }) } };
  }

  function readReply(row: JsonRecord): void {
    for (const block of blocksOf(row)) {
      if (block.type === 'thinking') dropped.thinking++;
      else if (block.type === 'text') add({ kind: 'assistant', text: str(block.text) }, row);
      else if (block.type === 'toolCall' && typeof block.id === 'string') add(callOf(block.id, block), row);
    }
  }

  function readResult(row: JsonRecord): void {
    // A result without a known call would refer to nothing, so it is only counted.
    const id = typeof row.toolCallId === 'string' ? callIds.get(row.toolCallId) : undefined;
    if (id === undefined) {
      dropped.orphanResults++;
      return;
    }
    dropped.imagesDropped += blocksOf(row).filter(({ type }) => type === 'image').length;
    add({ kind: 'result', id, text: textsOf(row).join('\n'), ...(row.isError === true && { isError: true }) }, row);
  }

  for (const row of transcript) {
    if (!isRecord(row)) dropped.unknownRows++;
    else if (row.role === 'system') dropped.injected++;
    else if (row.role === 'user') readUser(row);
    else if (row.role === 'assistant') readReply(row);
    else if (row.role === 'toolResult') readResult(row);
    else dropped.unknownRows++;
  }
  const said = items.filter((item) => item.kind === 'user');
  // Summaries are no turns. If there are fewer turns than user items, at least one summary was
  // found, which marks the session as compacted.
  const turns = said.filter(({ tag }) => tag !== 'summary').length;
  const compacted = turns < said.length && { compactedSession: true as const };
  return { items, dropped, meta: { ...(cwd && { cwd }), turns, ...compacted } };
}
