// The tool cards of the main thread, from their start to their end.
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type CodexChange, cleanOutput, diffFromChange } from '../../output/index.ts';
import { textOf } from '../../streams/index.ts';
import { entriesOf, type FieldCheck, isGiven } from './fields.ts';
import { imageFailure, toolOf } from './tool-items.ts';

/**
 * Cards are closed but never removed from the map, so a late end or a question about changes still
 * finds them.
 */
interface Card {
  type: string;
  name: string;
  isOpen: boolean;
  changes?: CodexChange[];
}

const SUB_AGENT = 'subAgentActivity';

export type Cards = ReturnType<typeof createCards>;

export function createCards(check: FieldCheck) {
  const cards = new Map<string, Card>();
  const open = () => [...cards].filter(([, { isOpen }]) => isOpen);

  // An item that toolOf does not know gives neither a card nor an event. A failed check only
  // reports the drift, and the card is still drawn.
  function start(id: string, item: JsonRecord): KvEvent[] {
    const tool = toolOf(item);
    if (!tool) return [];
    const card: Card = { type: textOf(item.type), name: tool.name, isOpen: true };
    if (card.type === 'commandExecution') {
      check(typeof item.command === 'string', 'commandExecution.command');
    } else if (card.type === 'fileChange') {
      check(Array.isArray(item.changes), 'fileChange.changes');
      // A list is set even when the item has none, because updateChanges takes later changes only
      // for a card that already holds a list.
      card.changes = entriesOf(item.changes);
    } else if (card.type === 'mcpToolCall') check(textOf(item.server) && textOf(item.tool), 'mcpToolCall.server/tool');
    cards.set(id, card);
    return [{ type: 'tool_start', id, name: tool.name, args: tool.args, ...tool.edited }];
  }

  // The changes of the finished item come first. If it brings none, those kept from the start or
  // the last patch update are used.
  function diffOf(id: string, item: JsonRecord): string {
    const own: CodexChange[] = entriesOf(item.changes);
    const changes = own.length > 0 ? own : (cards.get(id)?.changes ?? []);
    return changes.map(diffFromChange).filter(Boolean).join('\n');
  }

  // Works without a start as well: with no card on record it gives the tool_start itself, so the
  // end has something to belong to. With a card, even a closed one, it gives no second start.
  function end(id: string, item: JsonRecord): KvEvent[] {
    const tool = toolOf(item);
    if (!tool) return [];
    const { name, args, isError, edited } = tool;
    const { type, status, failure, durationMs: ms, exitCode } = item;
    const card = cards.get(id);
    if (card) card.isOpen = false;
    const declined = status === 'declined';
    // A declined call is not asked for media, and below it gets no diff either, since its changes
    // were not made.
    const [output, media] = [tool.output(), declined ? [] : tool.media()];
    const diff = type === 'fileChange' && !declined && diffOf(id, item);
    const detail = declined ? tx('已拒绝') : type === 'imageGeneration' && isGiven(failure) && imageFailure(failure);
    const events: KvEvent[] = card ? [] : [{ type: 'tool_start', id, name, args, ...edited }];
    if (diff) events.push({ type: 'tool_result', id, name, diff });
    events.push({
      type: 'tool_end',
      id,
      name,
      isError,
      ...edited,
      ...(typeof ms === 'number' && { ms }),
      ...(detail && { detail }),
      ...(output && { output }),
      ...(type === 'commandExecution' && typeof exitCode === 'number' && { exitCode }),
      ...(media.length > 0 && { media }),
    });
    return events;
  }

  /** Ends an open card without a word from its tool; with `detail` as unfinished. */
  function close(id: string, detail?: string): KvEvent[] {
    // A card that has ended or was never started gives nothing, so closing twice is harmless.
    const card = cards.get(id);
    if (!card?.isOpen) return [];
    card.isOpen = false;
    const ended: KvEvent = { type: 'tool_end', id, name: card.name, isError: !!detail, ...(detail && { detail }) };
    if (card.type !== SUB_AGENT) return [ended];
    // The state of the sub-agent goes out before the end of the card that it is nested in.
    return [{ type: 'sub', parent: id, ev: { type: 'state', running: false } }, ended];
  }

  return {
    start,
    end,
    close,
    // The list of open cards is built in full before the first one closes, so changing isOpen on
    // the way skips none.
    closeAll: (detail: string): KvEvent[] => open().flatMap(([id]) => close(id, detail)),
    startSubAgent(id: string, description: string): KvEvent {
      cards.set(id, { type: SUB_AGENT, name: 'task', isOpen: true });
      return { type: 'tool_start', id, name: 'task', args: { description } };
    },
    /** Only a preview: a secret that is split over two pieces is caught in the final output. */
    output({ itemId, delta }: JsonRecord): KvEvent[] {
      const [id, text] = [textOf(itemId), cleanOutput(textOf(delta))];
      check(id && typeof delta === 'string', 'outputDelta.itemId/delta');
      // Text for an unknown item is dropped, as is a piece that is empty after cleaning. A closed
      // card still takes output.
      return text && cards.has(id) ? [{ type: 'tool_out', id, text }] : [];
    },
    updateChanges({ itemId, changes }: JsonRecord): KvEvent[] {
      const card = cards.get(textOf(itemId));
      if (card?.changes && Array.isArray(changes)) card.changes = entriesOf(changes);
      return [];
    },
    changes: (id: string): CodexChange[] | undefined => cards.get(id)?.changes,
    // Filters by the item type and not by the card's name, so only commandExecution items count.
    openCommands: (): string[] => open().flatMap(([id, { type }]) => (type === 'commandExecution' ? [id] : [])),
  };
}
