// A sub-agent has a card in the main thread, and what its own thread tells is folded into that card.
import type { KvEvent, KvSubEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { redactOutput } from '../../secrets/index.ts';
import { recordOf, textOf } from '../../streams/index.ts';
import type { Cards } from './cards.ts';
import { toolOf } from './tool-items.ts';

/**
 * Turns what a sub-agent's thread reports into events under that agent's card. `activity` has to
 * see the start first: it files the thread in `agents`, where `feed` looks up the card before it
 * hands the notification to `childEvents`. An item can arrive in pieces, at its start and at its
 * end, so `streamed` and `shownTools` remember what is already out.
 */
export function createSubAgents(cards: Cards, describe: (error: unknown) => string) {
  /** By their threads. */
  const agents = new Map<string, { card: string; name: string }>();
  const streamed = new Set<string>();
  const shownTools = new Set<string>();

  /** Codex reports the start and the end of a sub-agent as two items. */
  function activity(id: string, item: JsonRecord, isComplete: boolean): KvEvent[] {
    const thread = textOf(item.agentThreadId);
    const agent = agents.get(thread);
    // An end without a known start closes nothing. The entry stays in `agents` afterwards, so a
    // second start of the same thread opens no second card.
    if (item.kind === 'completed') return isComplete && agent ? cards.close(agent.card) : [];
    if (isComplete || !thread || agent) return [];
    // The last non-empty part of the path is the name: "team/scout/" gives "scout". An empty path
    // falls back to the first eight characters of the thread's id.
    const name = textOf(item.agentPath).split('/').findLast(Boolean) ?? thread.slice(0, 8);
    const kind = textOf(item.model);
    agents.set(thread, { card: id, name });
    return [
      cards.startSubAgent(id, name),
      { type: 'sub', parent: id, ev: { type: 'state', running: true, ...(kind && { kind }) } },
    ];
  }

  const said = (text: string): KvSubEvent[] => (text ? [{ type: 'delta', text: redactOutput(text) }] : []);

  function childItem(item: JsonRecord, isComplete: boolean): KvSubEvent[] {
    const id = textOf(item.id);
    if (!id || item.type === 'collabAgentToolCall') return [];
    // The whole text is a fallback for a message of which no delta came; after deltas it would
    // stand there twice.
    if (item.type === 'agentMessage')
      return isComplete && !streamed.has(id) && item.delivery !== 'async' ? said(textOf(item.text)) : [];
    const tool = toolOf(item);
    if (!tool) return [];
    const { name, args, isError, edited } = tool;
    const start: KvSubEvent = { type: 'tool_start', id, name, args, ...edited };
    // `delete` tells whether the start was shown. A tool that is first heard of at its end gets
    // both events here, so no `tool_end` stands alone.
    if (isComplete)
      return [...(shownTools.delete(id) ? [] : [start]), { type: 'tool_end', id, name, isError, ...edited }];
    shownTools.add(id);
    return [start];
  }

  function childEvents(method: string, params: JsonRecord): KvSubEvent[] {
    switch (method) {
      case 'item/agentMessage/delta':
        // An empty delta must not mark the message, or its whole text would be held back at the
        // end with nothing shown before.
        if (textOf(params.delta)) streamed.add(textOf(params.itemId));
        return said(textOf(params.delta));
      case 'item/started':
      case 'item/completed':
        return childItem(recordOf(params.item), method === 'item/completed');
      case 'turn/completed': {
        const { status, error } = recordOf(params.turn);
        return status === 'failed' ? [{ type: 'error', message: describe(error) }] : [];
      }
      default:
        return [];
    }
  }

  return {
    activity,
    /** A thread that has no card here is not shown. */
    feed(thread: string, method: string, params: JsonRecord): KvEvent[] {
      const parent = agents.get(thread)?.card;
      return parent ? childEvents(method, params).map((ev) => ({ type: 'sub', parent, ev })) : [];
    },
    nameOf: (thread: string): string | undefined => agents.get(thread)?.name,
  };
}
