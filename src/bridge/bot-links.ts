/*
 * Spreads three incoming `botc:` channels over the linked computers: each message names its link,
 * and `linkOf` finds or makes the record whose subscribers get it. A bridge adds its handlers to
 * that same record and sends its requests with the link's id. The listeners are attached as soon
 * as `makeBotLinks` runs, so a state that arrives before anybody asks for the bridge is already
 * there when it is read.
 */
import type { BotFrame } from '@lumivane/core/bots';
import type { BotLinks, Ipc, LinkBridge } from '@lumivane/core/capabilities';
import type { LinkInfo, LinkState } from '@lumivane/core/channels';
import { resultOf, sendOnly } from './bots.ts';
import { subscribe } from './subscribe.ts';
import { Subscribers } from './subscribers.ts';

interface Link {
  state?: LinkState;
  events: Subscribers<[event: unknown]>;
  states: Subscribers<[state: LinkState]>;
  frames: Subscribers<[frame: BotFrame]>;
  bridge?: LinkBridge;
}

const unknownState: LinkState = { online: false, connecting: true, revoked: false, error: null, reset: 0 };

function makeBridge(ipc: Ipc, id: string, link: Link): LinkBridge {
  return {
    rpc: (method, params) => resultOf(ipc.invoke('botc:rpc', { link: id, method, params })),
    on: link.events.add,
    onState: link.states.add,
    onFrame: link.frames.add,
    // A fresh copy each time, so that a caller who changes it can't alter the default that other
    // links start from.
    state: () => link.state ?? { ...unknownState },
    input: (botId, events) => sendOnly(ipc, 'botc:input', { link: id, b: botId, e: events }),
    secret: (botId, cardId, value, submit) => {
      // `submit` is sent only when it is exactly `true`; otherwise the key is absent rather than
      // false.
      const secret = { link: id, b: botId, cardId, value, ...(submit === true && { submit }) };
      return resultOf(ipc.invoke('botc:secret', secret));
    },
  };
}

/** The bot hosts of other computers, one bridge for each linked one. */
export function makeBotLinks(ipc: Ipc): BotLinks {
  const links = new Map<string, Link>();
  // Events, `list` and `bridge` may each be the first to mention an id, so whichever comes first
  // makes the record.
  const linkOf = (id: string): Link => {
    let link = links.get(id);
    if (!link) {
      link = { events: new Subscribers(), states: new Subscribers(), frames: new Subscribers() };
      links.set(id, link);
    }
    return link;
  };

  ipc.on('botc:event', (_event, message: { link: string; ev: unknown }) => {
    linkOf(message.link).events.tell('botc:event', message.ev);
  });
  ipc.on('botc:state', (_event, message: { link: string; state: LinkState }) => {
    const link = linkOf(message.link);
    link.state = message.state;
    link.states.tell('botc:state', message.state);
  });
  ipc.on('botc:frame', (_event, message: { link: string; f: BotFrame }, jpeg: Uint8Array) => {
    linkOf(message.link).frames.tell('botc:frame', { ...message.f, jpeg });
    // Sent after the handlers were told, also when the link has no handler, since the sender
    // learns of the frame's arrival by this alone.
    sendOnly(ipc, 'botc:frame-ack', { link: message.link, b: message.f.botId, n: message.f.n });
  });

  return {
    async list() {
      const infos = (await ipc.invoke('botc:list')) as LinkInfo[];
      // Fills in a state only where none is known: one that came by `botc:state` while the list
      // was on its way is kept.
      for (const info of infos) linkOf(info.id).state ??= info.state;
      return infos;
    },
    onChanged: (handler) => subscribe(ipc, { 'botc:changed': () => handler() }),
    bridge(id) {
      const link = linkOf(id);
      // Made once for each id, so repeated calls give the same frozen object.
      link.bridge ??= Object.freeze(makeBridge(ipc, id, link));
      return link.bridge;
    },
    addrs: (host) => ipc.invoke('botc:addrs', host) as Promise<string[]>,
    pair: (addr, code) => ipc.invoke('botc:pair', { addr, code }) as Promise<LinkInfo>,
    forget: (id) => ipc.invoke('botc:forget', id) as Promise<void>,
    wake: () => sendOnly(ipc, 'botc:wake'),
  };
}
