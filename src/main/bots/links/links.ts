/*
 * Connects this computer to the bots of the computers it is paired with. Each pairing in the link
 * file gets a watcher client that hears of waiting cards and raises notifications; each page load
 * gets further clients, made on its first request to a computer, whose events, states and frames
 * go to its window. Requests run through ask, which loads the pairings, checks the window and the
 * page load, and turns failures into replies. Forgetting or replacing a pairing changes the file
 * first and then closes its clients of both kinds.
 */
import { randomBytes } from 'node:crypto';
import { type BotClient, createBotClient, type WsLike } from '@lumivane/ai/bots/wire';
import {
  BOT_SOCKET_PATH,
  type BotId,
  type HostEvent,
  type HostSnapshot,
  type InputEvent,
  MAX_INPUT_EVENTS,
  type RpcErrorCode,
} from '@lumivane/core/bots';
import type { BotLinkRequests, BotReply, LinkInfo, LinkState } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createHostFinder, type HostLink } from '@lumivane/core/remote';
import { type AppWindow, KeychainRefused, type Sender, showNotification } from '@lumivane/runtime';
import { WebSocket } from 'ws';
import { sendTo } from '../../channels/index.ts';
import { pairedWithItself } from '../../remote/index.ts';
import { realWindows } from '../../window-list/index.ts';
import { type FrameFlow, frameFlow } from '../frame-flow.ts';
import { machineName } from '../store/index.ts';
import { base64 } from './base64.ts';
import type { Link, LinkFile } from './link-file.ts';

const LARGEST_MESSAGE = 64 * 1024 * 1024;
const HANDSHAKE_MS = 10_000;
const log = (tag: string, ...values: unknown[]) => console.warn('[bot-link]', tag, ...values);

const connecting: LinkState = { online: false, connecting: true, revoked: false, error: null, reset: 0 };

const refuse = (code: RpcErrorCode, message: string): BotReply => ({ ok: false, error: { code, message } });

/** A failure as its code and message. Nothing is passed on that contains the value which was to be sent. */
function failureOf(error: unknown, secret?: string): BotReply {
  const text = error instanceof Error ? error.message : String(error);
  if (secret && text.includes(secret)) return refuse('internal', '');
  // "not-found: link" gives the code not-found and the message link. Text without a lower-case
  // prefix of this form, such as "TypeError: x", becomes internal with the whole text as its
  // message.
  const [, code, message = ''] = /^([a-z-]+): ?(.*)$/s.exec(text) ?? [];
  return code ? { ok: false, error: { code, message } } : refuse('internal', text);
}

interface PageClient {
  client: BotClient;
  flow: FrameFlow;
}

/** The clients of one load of a page, by link. */
interface PageClients {
  load: number;
  byLink: Map<string, PageClient>;
}

type Handler<Channel extends keyof BotLinkRequests> = (
  sender: Sender,
  ...args: Parameters<BotLinkRequests[Channel]>
) => Promise<ReturnType<BotLinkRequests[Channel]>>;

export interface LinksPorts {
  file: LinkFile;
  /** A notification was clicked. */
  open(place: { botId: BotId; chatId: string }): void;
}

/**
 * This computer as a client of others' bots. Each window has a line of its own to every computer that it shows, since
 * hosts keep apart what each line follows; one more line only hears of cards that wait.
 */
export function createBotLinks({ file, open }: LinksPorts) {
  const watchers = new Map<string, BotClient>();
  const pages = new Map<number, PageClients>();
  const finder = createHostFinder({
    send: (url, request, timeout) =>
      fetch(url, { ...request, cache: 'no-store', redirect: 'error', signal: AbortSignal.timeout(timeout) }),
    now: Date.now,
    randomBytes: (count) => new Uint8Array(randomBytes(count)),
  });

  // Reads what the file has cached, which is empty until a first read has succeeded; ask and pair
  // therefore await links() before they look anything up.
  const linkOf = (id: string): Link | undefined => file.known().find((link) => link.id === id);

  const changed = () => {
    for (const window of realWindows()) sendTo(window, 'botc:changed');
  };

  async function keepAddresses(id: string, next: HostLink): Promise<void> {
    const { lan, ts, pub, last } = next;
    const link = linkOf(id);
    // An unchanged set of addresses is not saved, so that a plain reconnect does not encrypt and
    // write the file again.
    if (!link || JSON.stringify([link.lan, link.ts, link.pub, link.last]) === JSON.stringify([lan, ts, pub, last]))
      return;
    // The edit maps over the list as it is when its turn comes, so a pairing forgotten in the
    // meantime is not brought back. A failed save is only logged and does not stop the connection.
    await file
      .change((links) => links.map((one) => (one.id === id ? { ...one, lan, ts, pub, last } : one)))
      // It is found again the same way next time.
      .catch((error) => log('addresses', String(error).slice(0, 200)));
  }

  function clientFor(made: Link): BotClient {
    // Shared by the two callbacks below: url sets it to the address just found, and authFrame logs
    // in for that same address. Until one is found it is the address stored last.
    let base = made.last;
    const current = () => linkOf(made.id) ?? made;
    return createBotClient({
      key: made.rv,
      authFrame: () => finder.botLogin(base, current()),
      async url() {
        // Looked up anew for each attempt, so a forgotten pairing gives null and its client gets
        // no address.
        const link = linkOf(made.id);
        const found = link ? await finder.resolveHost(link) : null;
        if (!found) return null;
        if ('revoked' in found) {
          log('revoked', made.name);
          return found;
        }
        await keepAddresses(made.id, found.next);
        base = found.url;
        return base.replace(/^http/, 'ws') + BOT_SOCKET_PATH;
      },
      socket: (address) =>
        new WebSocket(address, {
          maxPayload: LARGEST_MESSAGE,
          handshakeTimeout: HANDSHAKE_MS,
        }) as unknown as WsLike,
      base64,
      log,
    });
  }

  function notify(link: Link, botId: BotId, chatId: string, name = 'Bot'): void {
    if (process.env.KQ_USER_DATA || realWindows().some((window) => window.isFocused())) return;
    const body = `${tx('需要你')} · ${link.name}`;
    showNotification({ title: name, body, onClick: () => open({ botId, chatId }) }).catch((error) =>
      log('notify', String(error)),
    );
  }

  /** Follows the cards of a computer, so that its bots are heard while no window shows them. */
  function watch(link: Link): void {
    // links() calls this for each pairing on every read, so a pairing that is already followed
    // must be left alone.
    if (watchers.has(link.id)) return;
    const client = clientFor(link);
    const names = new Map<BotId, string>();
    let isFollowing = false;
    let reset = 0;
    watchers.set(link.id, client);

    async function follow(): Promise<void> {
      // Set before the first await, so that further online states do not start a second setup
      // while this one runs.
      isFollowing = true;
      try {
        const about = { name: `desktop-${process.platform}:main`, kind: 'client' };
        const caps = ['bots-v1', 'remote-v1', 'cards-v2'];
        await client.rpc('host.hello', { proto: 1, client: { ...about, caps } });
        // The snapshot comes before the subscription, which asks for events since the snapshot's
        // seq; what happens between the two calls is then not missed.
        const { bots, seq } = (await client.rpc('host.snapshot')) as HostSnapshot;
        for (const { bot } of bots) names.set(bot.id, bot.name);
        await client.rpc('host.subscribe', { since: seq, chats: [], deltas: false });
      } catch (error) {
        // Nothing retries on its own: clearing the flag lets the next state that is online start
        // over.
        isFollowing = false;
        log('watch', link.name, String(error).slice(0, 200));
      }
    }

    client.onState((state) => {
      changed();
      // A reset count that has risen, say from 0 to 1, while online makes follow run again
      // although isFollowing is still true. Coming back online with the same count does not.
      const isNew = state.reset > reset;
      reset = state.reset;
      if (state.online && (!isFollowing || isNew)) void follow();
    });
    client.on((event) => {
      // Card events carry only the bot's id, so names are kept up to date here. For an id without
      // a name, undefined reaches notify and its default, Bot, becomes the title.
      if (event.t === 'bot') names.set(event.bot.id, event.bot.name);
      if (event.t !== 'event' || event.ev.t !== 'card') return;
      const { card, chatId } = event.ev;
      if (card.status === 'pending') notify(link, event.botId, chatId, names.get(event.botId));
    });
  }

  /** Reads the pairings, and follows those that are not followed yet. */
  async function links(): Promise<Link[]> {
    try {
      const all = await file.list();
      for (const link of all) watch(link);
      return all;
    } catch (error) {
      log('load', String(error).slice(0, 200));
      // A refusing keychain gets a message that tells the person to unlock it; other errors pass
      // through as they are.
      if (error instanceof KeychainRefused)
        throw new Error(tx('系统钥匙串现在打不开，暂时连不上配对过的电脑。解锁钥匙串后再试。'));
      throw error;
    }
  }

  function closePage(page: number): void {
    for (const { client, flow } of pages.get(page)?.byLink.values() ?? []) {
      // The flow and the client are separate resources, and closing a page has to end both before
      // its entry is dropped.
      flow.dispose();
      client.close();
    }
    pages.delete(page);
  }

  /** The clients of a page; those of its earlier load end. Null for a load that is over. */
  function clientsOf({ page, load }: Sender, window: AppWindow): PageClients | null {
    const known = pages.get(page);
    // Loads of a page are compared by number. With load 3 known, a late request from load 2 gets
    // null, load 3 shares the existing clients, and load 4 closes them and starts with none.
    if (known && known.load > load) return null;
    if (known?.load === load) return known;
    // The closed listener is added only when the page has no entry yet, so reloading does not pile
    // up listeners on one window.
    if (known) closePage(page);
    else window.on('closed', () => closePage(page));
    const made: PageClients = { load, byLink: new Map() };
    pages.set(page, made);
    return made;
  }

  function connect(window: AppWindow, { id: link, ...rest }: Link): PageClient {
    const client = clientFor({ id: link, ...rest });
    // The JPEG bytes are passed apart from the frame's other fields. The page answers through
    // botc:frame-ack, which reaches this same flow by way of pageClient.
    const flow = frameFlow(({ jpeg, ...f }) => sendTo(window, 'botc:frame', { link, f }, jpeg));
    let shown = '';
    client.on((ev: HostEvent) => sendTo(window, 'botc:event', { link, ev }));
    client.onFrame(flow.push);
    client.onState((state) => {
      sendTo(window, 'botc:state', { link, state });
      // Only these three fields decide whether lists are told to refresh; a change of error or
      // reset alone sends just botc:state. The first state differs from the empty text and so is
      // announced.
      const now = JSON.stringify([state.online, state.connecting, state.revoked]);
      if (now !== shown) sendTo(window, 'botc:changed');
      shown = now;
    });
    return { client, flow };
  }

  const isRealWindow = (window: AppWindow | null): window is AppWindow =>
    window !== null && !window.isDestroyed() && window.role === 'library';

  /** Lets the window's own line to that computer answer. */
  async function ask(sender: Sender, id: string, request: (client: BotClient) => Promise<unknown>, secret?: string) {
    const { window } = sender;
    if (!isRealWindow(window)) return refuse('invalid', 'not for this window');
    try {
      await links();
      const link = linkOf(id);
      if (!link) return refuse('not-found', 'link');
      const clients = clientsOf(sender, window);
      if (!clients) return refuse('invalid', 'the page has navigated away');
      // There is no await between finding the page's clients and storing this one, so two requests
      // at the same time cannot open two lines to one computer.
      const own = clients.byLink.get(id) ?? connect(window, link);
      clients.byLink.set(id, own);
      return { ok: true, result: await request(own.client) } satisfies BotReply;
    } catch (error) {
      // The secret goes along so that an error text which repeats it is dropped and not sent to
      // the page.
      return failureOf(error, secret);
    }
  }

  // Never makes a client. For a page load that is over, or a link not yet asked for, it gives
  // undefined, and input and acknowledgements are then dropped silently.
  const pageClient = ({ page, load }: Sender, link: unknown): PageClient | undefined => {
    const clients = pages.get(page);
    return clients?.load === load ? clients.byLink.get(String(link)) : undefined;
  };

  function stateFor(sender: Sender, id: string): LinkState {
    const own = pageClient(sender, id)?.client.state();
    const watcher = watchers.get(id)?.state();
    // The page's own line comes first. A watcher stands in with reset 0, since its count belongs
    // to another connection, and without either the link shows as connecting.
    return own ?? (watcher ? { ...watcher, reset: 0 } : connecting);
  }

  function unwatch(id: string): void {
    watchers.get(id)?.close();
    watchers.delete(id);
    for (const { byLink } of pages.values()) {
      byLink.get(id)?.flow.dispose();
      byLink.get(id)?.client.close();
      // The entry must go along with the client, or ask would hand the closed one to the next
      // request.
      byLink.delete(id);
    }
  }

  const list: Handler<'botc:list'> = async (sender) =>
    (await links()).map(({ id, name }): LinkInfo => ({ id, name, state: stateFor(sender, id) }));

  const pair: Handler<'botc:pair'> = async (sender, { addr, code }) => {
    // Before the other computer gives a code away for nothing.
    await links();
    const host = await finder.pairHost(
      Array.isArray(addr) ? addr.map(String) : String(addr ?? ''),
      String(code ?? ''),
      {
        name: machineName(),
        kind: 'computer',
      },
    );
    // Tested before the file is changed, so pairing with itself stores nothing.
    if (pairedWithItself(host.hostId, host.d)) throw new Error(`invalid: ${tx('这就是这台电脑')}`);
    // The id is new, eight hex digits, even when the same computer is paired again; its older
    // clients hang on the old id and have to be closed separately.
    const link: Link = { ...host, id: randomBytes(4).toString('hex'), added: Date.now() };
    const isSame = (other: Link) => other.hostId === link.hostId;
    // Collected before the change, because afterwards known() no longer holds the replaced
    // pairings and their ids would be lost.
    const replaced = file.known().filter(isSame);
    await file.change((all) => [...all.filter((other) => !isSame(other)), link]);
    for (const { id } of replaced) unwatch(id);
    watch(link);
    changed();
    return { id: link.id, name: link.name, state: stateFor(sender, link.id) };
  };

  const forget: Handler<'botc:forget'> = async (_, id) => {
    // Saved first: if the keychain or the disk refuses, this rejects and the connections stay as
    // they were.
    await file.change((all) => all.filter((link) => link.id !== id));
    unwatch(id);
    changed();
  };

  // Watchers and page clients together, so that wake and close reach both kinds.
  const clients = () => [
    ...watchers.values(),
    ...[...pages.values()].flatMap(({ byLink }) => [...byLink.values()].map(({ client }) => client)),
  ];

  // On this way failureOf is not given the secret and could not hold back an error that repeats
  // it, so library windows are sent to botc:secret. Other windows go on to ask, which refuses
  // them.
  const rpc: Handler<'botc:rpc'> = async (sender, { link, method, params }) =>
    method === 'cards.secret' && isRealWindow(sender.window)
      ? refuse('invalid', 'use botc:secret')
      : ask(sender, link, (client) => client.rpc(method, params));

  const secret: Handler<'botc:secret'> = async (sender, { link, b, cardId, value, submit }) =>
    ask(sender, link, (client) => client.secret(b, cardId, value, submit === true), value);

  const input: Handler<'botc:input'> = async (sender, { link, b, e }) => {
    if (!Array.isArray(e) || typeof b !== 'string') return;
    // Cut to the limit before filtering, so entries that are not records count towards it too.
    const events = e.slice(0, MAX_INPUT_EVENTS).filter(isRecord) as unknown as InputEvent[];
    pageClient(sender, link)?.client.input(b, events);
  };

  const acknowledge: Handler<'botc:frame-ack'> = async (sender, { link, b, n }) =>
    pageClient(sender, link)?.flow.ack(b, n);

  return {
    follow: () => void links().catch(() => {}),
    list,
    pair,
    forget,
    rpc,
    secret,
    input,
    acknowledge,
    wake(): void {
      for (const client of clients()) client.wake();
    },
    close(): void {
      for (const client of clients()) client.close();
    },
  };
}

export type BotLinks = ReturnType<typeof createBotLinks>;
