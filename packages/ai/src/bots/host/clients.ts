import {
  type BotFrame,
  type BotId,
  type ClientInfo,
  type HostEvent,
  type HostEventBody,
  LOCAL_DEVICE,
} from '@lumivane/core/bots';
import type { BotPorts } from '../ports/index.ts';

export interface Subscription {
  since: number;
  /** Whose lines it wants. */
  chats: string[];
  deltas: boolean;
}

export interface HostClient {
  id: string;
  /** `LOCAL_DEVICE`, or "remote:" and the paired device's id. */
  device: string;
  send(event: HostEvent): void;
  frame?(frame: BotFrame): void;
  /** Opens a value that the client sealed with its device's key. */
  unseal?(botId: BotId, cardId: string, sealed: string): Promise<string | null>;
  info?: ClientInfo;
  sub?: Subscription;
  /** Whether a person is at it, as far as it says. */
  active?: boolean;
}

export interface EventScope {
  botId?: BotId;
  chatId?: string;
  kind: 'state' | 'card' | 'chat' | 'delta';
}

/** How many events a client may miss before it has to read everything anew. */
const KEPT_EVENTS = 2000;

/** Cards that older clients can't show. */
const isNewCard = (event: HostEventBody): boolean =>
  event.t === 'event' && event.ev.t === 'card' && ['secret', 'draft'].includes(event.ev.card.kind);

function maySee(client: HostClient, event: HostEventBody, scope: EventScope): boolean {
  if (scope.kind === 'state') return true;
  const { sub, info } = client;
  if (!sub || (isNewCard(event) && !info?.caps.includes('cards-v2'))) return false;
  const lists = sub.chats.includes(scope.chatId ?? '');
  return scope.kind === 'card' || (lists && (scope.kind === 'chat' || sub.deltas));
}

/** The attached clients, and the numbered events that they get. */
export interface Clients {
  attach(client: HostClient): () => void;
  get(id: string): HostClient | undefined;
  /** The number of the last event. */
  seq(): number;
  push(event: HostEventBody, scope: EventScope): void;
  /** Sends what the client has missed. True when that can't be told, so that it has to begin anew. */
  subscribe(client: HostClient, sub: Subscription): boolean;
  /** A person has this chat before them. */
  isWatched(chatId: string): boolean;
  /** A person is at this computer, or at a device that shows its bots. */
  isAnybodyThere(): boolean;
}

export function createClients(ports: Pick<BotPorts, 'log' | 'presence'>): Clients {
  const clients = new Map<string, HostClient>();
  const kept: { event: HostEvent; scope: EventScope }[] = [];
  let last = 0;

  function send(client: HostClient, event: HostEvent): void {
    try {
      client.send(event);
    } catch (error) {
      ports.log('bot-send', client.id, String(error).slice(0, 200));
    }
  }

  return {
    attach(client) {
      clients.set(client.id, client);
      return () => {
        if (clients.get(client.id) === client) clients.delete(client.id);
      };
    },
    get: (id) => clients.get(id),
    seq: () => last,
    push(body, scope) {
      const event: HostEvent = { ...body, seq: scope.kind === 'delta' ? 0 : ++last };
      if (scope.kind !== 'delta') {
        kept.push({ event, scope });
        if (kept.length > KEPT_EVENTS) kept.shift();
      }
      for (const client of [...clients.values()]) if (maySee(client, body, scope)) send(client, event);
    },
    subscribe(client, sub) {
      client.sub = sub;
      const oldest = kept[0]?.event.seq ?? last + 1;
      for (const { event, scope } of [...kept])
        if (event.seq > sub.since && maySee(client, event, scope)) send(client, event);
      return sub.since < oldest - 1 || sub.since > last;
    },
    isWatched: (chatId) =>
      [...clients.values()].some(
        ({ sub, device, active }) =>
          sub?.chats.includes(chatId) && (device === LOCAL_DEVICE ? ports.presence.online() : active !== false),
      ),
    isAnybodyThere: () =>
      ports.presence.online() ||
      [...clients.values()].some(({ device, active }) => device !== LOCAL_DEVICE && active === true),
  };
}
