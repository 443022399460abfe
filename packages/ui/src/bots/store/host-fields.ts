import { isOpenCard } from '@lumivane/ai/bots/lines';
import {
  type BotChat,
  type BotEvent,
  type BotId,
  type BotListEntry,
  type BotRoutine,
  GROUP_OWNER,
  type HostEvent,
  type HostSnapshot,
  type HostStatus,
  type PendingCard,
  type ScreenState,
} from '@lumivane/core/bots';

/** What one computer says about its bots. */
export interface HostFields {
  status: HostStatus;
  /** Rises whenever the rules have changed. */
  rulesRev: number;
  bots: Record<BotId, BotListEntry>;
  chats: Record<string, BotChat>;
  routines: Record<string, BotRoutine>;
  /** By bot, once it has used one. */
  screens: Record<BotId, ScreenState>;
  /** The cards that wait for the owner, the oldest first. */
  pending: PendingCard[];
}

export const noFields: HostFields = {
  status: 'ok',
  rulesRev: 0,
  bots: {},
  chats: {},
  routines: {},
  screens: {},
  pending: [],
};

const byId = <Item extends { id: string }>(items: Item[]): Record<string, Item> =>
  Object.fromEntries(items.map((item) => [item.id, item]));

export const fieldsOf = (snapshot: HostSnapshot, { rulesRev }: HostFields): HostFields => ({
  status: snapshot.host,
  rulesRev,
  bots: Object.fromEntries(snapshot.bots.map((entry) => [entry.bot.id, entry])),
  chats: byId(snapshot.chats),
  routines: byId(snapshot.routines),
  screens: Object.fromEntries((snapshot.screens ?? []).map((screen) => [screen.botId, screen])),
  pending: snapshot.pending,
});

const without = <Value>(record: Record<string, Value>, key: string): Record<string, Value> => {
  const { [key]: _, ...rest } = record;
  return rest;
};

/** The cards that wait, after a line of a chat. */
export function updatePendingCards(list: PendingCard[], botId: BotId, line: BotEvent): PendingCard[] {
  if (line.t === 'card') {
    const rest = list.filter(({ card }) => card.id !== line.card.id);
    if (isOpenCard(line.card)) return [...rest, { botId, chatId: line.chatId, card: line.card }];
    return rest.length < list.length ? rest : list;
  }
  const found = line.t === 'card_update' && list.find(({ card }) => card.id === line.cardId);
  if (!found) return list;
  const { id, kind } = found.card;
  const card = { ...found.card, ...line.patch, id, kind } as PendingCard['card'];
  return isOpenCard(card)
    ? list.map((one) => (one === found ? { ...one, card } : one))
    : list.filter((one) => one !== found);
}

/** The same after an event. What has not changed stays the same object. */
export function reduceHost(fields: HostFields, event: HostEvent): HostFields {
  const { bots, chats, routines, screens, pending } = fields;
  switch (event.t) {
    case 'event': {
      const next = updatePendingCards(pending, event.botId, event.ev);
      return next === pending ? fields : { ...fields, pending: next };
    }
    case 'bot': {
      const { bot, mine, state, handover } = event;
      const config = event.config ?? bots[bot.id]?.config;
      const entry = { bot, mine, state, ...(config && { config }), ...(handover && { handover }) };
      return { ...fields, bots: { ...bots, [bot.id]: entry } };
    }
    case 'bot.removed': {
      const others = <Item extends { botId: string }>(record: Record<string, Item>) =>
        Object.fromEntries(Object.entries(record).filter(([, { botId }]) => botId !== event.id));
      return {
        ...fields,
        bots: without(bots, event.id),
        chats: others(chats),
        routines: others(routines),
        screens: without(screens, event.id),
        pending: pending.filter(({ botId }) => botId !== event.id),
      };
    }
    case 'chat':
      return { ...fields, chats: { ...chats, [event.chat.id]: event.chat } };
    case 'chat.removed':
      return {
        ...fields,
        chats: without(chats, event.chatId),
        pending: pending.filter(({ chatId }) => chatId !== event.chatId),
      };
    case 'routine':
      return { ...fields, routines: { ...routines, [event.routine.id]: event.routine } };
    case 'routine.removed':
      return { ...fields, routines: without(routines, event.id) };
    case 'screen':
      return { ...fields, screens: { ...screens, [event.state.botId]: event.state } };
    case 'rules':
      return { ...fields, rulesRev: fields.rulesRev + 1 };
    case 'host':
      return { ...fields, status: event.state };
    default:
      return fields;
  }
}

type Merged = Pick<HostFields, 'bots' | 'chats' | 'routines' | 'screens' | 'pending'> & {
  /** By bot, the computer through which it is reached. */
  via: Record<BotId, string>;
};

/** Who runs a bot knows most of it, then who gave it away and can take it back. */
const closeness = ({ mine, handover }: BotListEntry): number => (mine ? 2 : Number(handover === 'given'));

/**
 * All computers' bots as one list. Computers that share a library know the same bots; each bot then belongs to the one
 * that runs it. Parts that have not changed since the last call stay the same objects, so that nothing is drawn anew.
 */
export function createMerging(): (hosts: readonly (readonly [key: string, fields: HostFields])[]) => Merged {
  const kept = new Map<string, { from: unknown[]; value: unknown }>();
  function once<Value>(name: string, from: unknown[], make: () => Value): Value {
    const known = kept.get(name);
    const isSame = known?.from.length === from.length && from.every((part, index) => part === known.from[index]);
    if (isSame) return known!.value as Value;
    const value = make();
    kept.set(name, { from, value });
    return value;
  }

  return (hosts) => {
    const parts = <Part>(pick: (fields: HostFields) => Part) => hosts.map(([, fields]) => pick(fields));
    const keys = hosts.map(([key]) => key);
    const bots = parts((fields) => fields.bots);
    const owners = once('owners', [...keys, ...bots], () => {
      const found = new Map<BotId, { key: string; entry: BotListEntry }>();
      for (const [key, fields] of hosts)
        for (const [id, entry] of Object.entries(fields.bots))
          if (!found.has(id) || closeness(entry) > closeness(found.get(id)!.entry)) found.set(id, { key, entry });
      const list = [...found];
      return {
        bots: Object.fromEntries(list.map(([id, { entry }]) => [id, entry])),
        via: Object.fromEntries(list.map(([id, { key }]) => [id, key])),
      };
    });
    // A state change alone moves no bot to another computer.
    const via = once('via', [JSON.stringify(owners.via)], () => owners.via);
    const isFrom = (key: string) => (item: { botId: string }) =>
      item.botId === GROUP_OWNER || (via[item.botId] ?? key) === key;
    const merged = <Item extends { botId: string }>(name: string, pick: (fields: HostFields) => Record<string, Item>) =>
      once(name, [via, ...parts(pick)], () =>
        Object.fromEntries(
          hosts.flatMap(([key, fields]) => Object.entries(pick(fields)).filter(([, item]) => isFrom(key)(item))),
        ),
      );
    return {
      via,
      bots: owners.bots,
      chats: merged('chats', (fields) => fields.chats),
      routines: merged('routines', (fields) => fields.routines),
      screens: merged('screens', (fields) => fields.screens),
      pending: once('pending', [via, ...parts((fields) => fields.pending)], () =>
        hosts.flatMap(([key, fields]) => fields.pending.filter(isFrom(key))),
      ),
    };
  };
}
