/*
 * Keeps the bots store in step with this computer's bot host and those of paired computers. A
 * greeting takes a snapshot of a host, after which its events are folded into that host's fields,
 * and publish merges the fields of all hosts into the lists of the store. Open chats have views of
 * their own: a tail of lines is loaded, and later lines and live text are added to it. Events that
 * arrive during a greeting are queued and replayed after the snapshot, and sequence numbers keep
 * numbered ones from being applied twice.
 */
import { addLiveText, reduceChatEvents } from '@lumivane/ai/bots/lines';
import { type BotCard, type BotEvent, type BotMessage, GROUP_OWNER, type HostEvent } from '@lumivane/core/bots';
import type { LinkState } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { useBotsHere } from '../presence.ts';
import { createMerging, fieldsOf, type HostFields, noFields, reduceHost } from './host-fields.ts';
import { reportPresence } from './report-presence.ts';
import { askBots, askHost, type BotBridge, botErrorText, type Host, hostOfChat, hosts } from './requests.ts';
import { followViewers, forgetScreen, renewWatches, showFrame } from './screens.ts';
import { botsState, type ChatView, type HostView, LOCAL_HOST, useBotsStore } from './store.ts';

const FIRST_LINES = 300;
/** At most what one answer holds. */
const MOST_LINES = 2000;

/**
 * It remembers its last results to return unchanged parts as the same objects, so every publish
 * must go through this one instance.
 */
const merge = createMerging();

let publishing: ReturnType<typeof setTimeout> | undefined;

/** Shows what the computers say as one list. */
function publish(): void {
  // A publish that is still waiting would show nothing more than this one, so it is dropped.
  clearTimeout(publishing);
  publishing = undefined;
  // The first host whose status is not ok decides the status shown for all.
  const stopped = [...hosts.values()].find(({ fields }) => fields.status !== 'ok');
  useBotsStore.setState({
    status: stopped?.fields.status ?? 'ok',
    rulesRev: Object.fromEntries([...hosts].map(([key, { fields }]) => [key, fields.rulesRev])),
    ...merge([...hosts].map(([key, { fields }]) => [key, fields])),
  });
}

/** So long may the lists wait: what is said in a chat shows first. */
const LISTS_MS = 100;

/** Whether an event only tells how a known bot or chat stands now. */
const isNewsOfKnown = ({ bots, chats }: HostFields, event: HostEvent): boolean =>
  (event.t === 'bot' && event.bot.id in bots) || (event.t === 'chat' && event.chat.id in chats);

const newHostView = (name: string): HostView => ({
  name,
  id: '',
  online: false,
  revoked: false,
  error: null,
  caps: [],
  me: { device: '', client: '' },
});

/**
 * Works for a host without a view too: the defaults fill whatever neither the old view nor the
 * change gives.
 */
const changeHost = ({ key }: Host, change: Partial<HostView>): void =>
  useBotsStore.setState(({ hosts: all }) => ({
    hosts: { ...all, [key]: { ...newHostView(''), ...all[key], ...change } },
  }));

/**
 * Copies the list first, since reduceChatEvents works on the array it is given and that may be the
 * one in the store.
 */
function folded(lines: readonly BotEvent[], onto: readonly BotMessage[] = []): BotMessage[] {
  const messages = [...onto];
  for (const line of lines) reduceChatEvents(messages, line);
  return messages;
}

/**
 * Does nothing once the view is closed, so late answers and events cannot bring it back.
 */
function changeView(chatId: string, change: (view: ChatView) => ChatView): void {
  const view = botsState().views[chatId];
  if (view) useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: change(view) } }));
}

function addLine(chatId: string, line: BotEvent): void {
  changeView(chatId, (view) => {
    // A line may come both by event and in a loaded tail. With 41 as the last line, another 41 is
    // ignored and 42 is added.
    if (line.seq <= (view.lines.at(-1)?.seq ?? 0)) return view;
    return { ...view, lines: [...view.lines, line], messages: folded([line], view.messages) };
  });
}

/** How long a host is quiet once it has opened another library. */
const SETTLED = 300;

/** No event names the chats, cards and routines of a library that the host opens. */
function noteLibrary(host: Host, event: HostEvent): void {
  // A bot that is neither known nor marked fresh hints that the host has opened another library.
  const isUnknown = event.t === 'bot' && !event.fresh && !(event.bot.id in host.fields.bots);
  // While a renewal waits, any event puts it off: a removal at 0 ms and an event at 200 ms lead to
  // a greeting at 500 ms.
  if (!isUnknown && event.t !== 'bot.removed' && !host.renewal) return;
  clearTimeout(host.renewal);
  host.renewal = setTimeout(() => {
    host.renewal = undefined;
    // The host may have been left, or met anew under the same key, while the timer ran.
    if (hosts.get(host.key) === host) void greet(host);
  }, SETTLED);
}

function apply(host: Host, event: HostEvent): void {
  // Must come before the fields change, or a bot that was unknown would already be found among
  // them.
  noteLibrary(host, event);
  const fields = reduceHost(host.fields, event);
  if (fields !== host.fields) {
    // Judged by the old fields: once the new ones are in place, each added bot or chat would look
    // known.
    const canWait = isNewsOfKnown(host.fields, event);
    host.fields = fields;
    // A waiting timer is not restarted, so steady news still shows about every 100 ms instead of
    // being put off again and again.
    if (canWait) publishing ??= setTimeout(publish, LISTS_MS);
    else publish();
  }
  switch (event.t) {
    case 'event':
      // Computers that share a library may both report a chat; only the one through which it is
      // reached may add to the view.
      if (hostOfChat(event.ev.chatId) === host.key) addLine(event.ev.chatId, event.ev);
      break;
    case 'delta':
      if (hostOfChat(event.chatId) !== host.key) break;
      changeView(event.chatId, (view) => {
        // Live text changes only the messages. The array is copied so that the one in the store
        // stays as it was.
        const messages = [...view.messages];
        addLiveText(messages, event.text, event.at, event.drop);
        return { ...view, messages };
      });
      break;
    case 'bot':
      useBotsHere.setState({ here: true });
      break;
    case 'bot.removed':
      // The removal has been published by now, so a bot still in the merged list is known through
      // another computer and keeps its screen and selection.
      if (event.id in botsState().bots) break;
      forgetScreen(event.id);
      useBotsStore.setState(({ bot }) => ({ bot: bot === event.id ? null : bot }));
      break;
    case 'chat.removed':
      if (event.botId === GROUP_OWNER)
        useBotsStore.setState(({ bot, open }) => ({ bot: open[GROUP_OWNER] === event.chatId ? null : bot }));
      break;
    case 'screen':
      followViewers(event.state.botId);
      break;
    case 'memory':
      if (host.key === (botsState().via[event.memory.botId] ?? LOCAL_HOST))
        useBotsStore.setState(({ memory }) => ({ memory: { ...memory, [event.memory.botId]: event.memory } }));
      break;
  }
}

/** Counts the views of each chat. */
const viewed = new Map<string, number>();

function receive(host: Host, event: HostEvent): void {
  // During a greeting the fields are about to be replaced, so events wait until the snapshot is
  // in.
  if (host.early) {
    host.early.push(event);
    return;
  }
  // Events numbered 0 stand outside the count and are applied each time. With 7 applied, another 7
  // is skipped and 8 goes through.
  if (event.seq !== 0 && event.seq <= host.applied) return;
  apply(host, event);
  if (event.seq !== 0) host.applied = event.seq;
}

async function subscribe(host: Host): Promise<void> {
  const chats = [...viewed.keys()].filter((chatId) => hostOfChat(chatId) === host.key);
  // Sends the full list of viewed chats of this host, so it is called again both when a view opens
  // and when one closes.
  const answer = await askHost(host.key, 'host.subscribe', { since: host.applied, chats, deltas: true });
  // Another computer's line says so itself, since it also breaks between two requests.
  if (answer.reset && host.key === LOCAL_HOST) void greet(host);
}

async function loadView(chatId: string): Promise<void> {
  const { events, more } = await askBots('chats.tail', { chatId, limit: FIRST_LINES });
  // The last view of the chat may have closed during the request.
  if (!viewed.has(chatId)) return;
  const last = events.at(-1) ?? { seq: 0, at: 0 };
  // After a power cut the host gives the numbers of its last lines anew.
  const newer = (botsState().views[chatId]?.lines ?? []).filter(({ seq, at }) => seq > last.seq && at >= last.at);
  // Lines that came in while the tail was on its way follow it: with a tail ending at 40, a newer
  // 41 already in the view is kept.
  const lines = [...events, ...newer];
  useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: { lines, messages: folded(lines), more } } }));
}

/** Those that views have asked for may have changed while nothing was heard. */
function renewMemories(key: string): void {
  const { memory, via } = botsState();
  for (const botId of Object.keys(memory))
    if ((via[botId] ?? LOCAL_HOST) === key)
      askHost(key, 'memory.get', { botId }).then(
        (loaded) => useBotsStore.setState(({ memory: all }) => ({ memory: { ...all, [botId]: loaded } })),
        () => {},
      );
}

async function hello(host: Host): Promise<void> {
  const { key } = host;
  const isHere = key === LOCAL_HOST;
  // Serves as the queue and also as the mark of this greeting: a later one puts its own array in
  // place, which the comparisons below notice.
  const early: HostEvent[] = [];
  host.early = early;
  try {
    const own = useAppStore.getState().platform?.viaRemote ? 'remote' : 'window';
    const kind = isHere ? own : 'client';
    const answer = await askHost(key, 'host.hello', { proto: 1, client: { name: kind, kind, caps: ['cards-v2'] } });
    const snapshot = await askHost(key, 'host.snapshot');
    if (hosts.get(key) !== host) return;
    // A later greeting knows more.
    if (host.early !== early) return host.greeting;
    // Replayed events up to this number are already in the snapshot, and receive skips them.
    host.applied = snapshot.seq;
    host.fields = fieldsOf(snapshot, host.fields);
    publish();
    const { host: computer, you: device, client, caps } = answer;
    changeHost(host, { ...computer, online: true, error: null, caps, me: { device, client } });
    if (isHere) useBotsStore.setState({ ready: true, error: null });
    reportPresence(key);
    if (snapshot.bots.length > 0) useBotsHere.setState({ here: true });
  } finally {
    // Runs after a failure too, so queued events are not lost. Only the newest greeting empties
    // its queue, and early must be null first, or receive would push each event back onto the
    // array being looped over.
    if (host.early === early) {
      host.early = null;
      for (const event of early) receive(host, event);
    }
  }
  renewWatches(key);
  renewMemories(key);
  // Subscribing comes before the tails are loaded, so that lines written in between arrive as
  // events, which loadView keeps.
  await subscribe(host);
  await Promise.all([...viewed.keys()].filter((chatId) => hostOfChat(chatId) === key).map(loadView));
}

/** Begins anew with a computer; a failure shows with it. */
function greet(host: Host): Promise<void> {
  // The promise resolves even on failure, with the error in the store. Clearing the greeting lets
  // connectBots or a link that comes back try again, unless a later greeting has taken its place.
  const attempt = hello(host).catch((error) => {
    if (host.greeting === attempt) host.greeting = undefined;
    if (hosts.get(host.key) !== host) return;
    if (host.key === LOCAL_HOST) useBotsStore.setState({ error: botErrorText(error) });
    else changeHost(host, { error: botErrorText(error) });
  });
  host.greeting = attempt;
  return attempt;
}

function meet(key: string, name: string, bridge: BotBridge): Host {
  const host: Host = { key, bridge, fields: noFields, applied: 0, early: null, reset: 0, stop() {} };
  const stops = [bridge.on((event) => receive(host, event as HostEvent)), bridge.onFrame?.(showFrame)];
  host.stop = () => {
    for (const stop of stops) stop?.();
  };
  hosts.set(key, host);
  changeHost(host, { name });
  return host;
}

/**
 * Publishing after the host is deleted takes its bots and chats out of the merged lists.
 */
function leave(host: Host): void {
  host.stop();
  hosts.delete(host.key);
  useBotsStore.setState(({ hosts: { [host.key]: _, ...others } }) => ({ hosts: others }));
  publish();
}

function linkChanged(host: Host, { online, revoked, error, reset }: LinkState): void {
  const away = revoked ? tx('那台电脑已经取消了配对') : error && tx('连不上那台电脑');
  changeHost(host, { online, revoked, error: online ? null : away || null });
  if (!online) return;
  // A changed count means that the connection began anew, so state must be fetched again;
  // otherwise only the screen watches need renewing.
  if (reset !== host.reset || !host.greeting) {
    host.reset = reset;
    void greet(host);
  } else renewWatches(host.key);
}

/** Meets the computers that this one is paired with, and leaves those that it no longer is. */
async function meetOthers(): Promise<void> {
  const { platform } = useAppStore.getState();
  const links = platform?.viaRemote ? undefined : platform?.botLinks;
  if (!links) return;
  try {
    const known = await links.list();
    useBotsStore.setState({ linksError: null });
    for (const host of [...hosts.values()])
      if (host.key !== LOCAL_HOST && !known.some(({ id }) => id === host.key)) leave(host);
    // Computers already met keep their host and its greeting; a second host would listen twice.
    const others = known.filter(({ id }) => !hosts.has(id));
    await Promise.all(
      others.map(({ id, name }) => {
        const bridge = links.bridge(id);
        const host = meet(id, name, bridge);
        // Starts from the link's present count, so that only a change after this calls for another
        // greeting.
        host.reset = bridge.state().reset;
        // leave calls a single stop, which must therefore end the link listener as well as the
        // event listeners.
        const stopListening = host.stop;
        const stop = bridge.onState((state) => linkChanged(host, state));
        host.stop = () => {
          stopListening();
          stop();
        };
        return greet(host);
      }),
    );
  } catch (error) {
    useBotsStore.setState({ linksError: botErrorText(error) });
  }
}

let meeting: Promise<void> | undefined;

/** Resolves once the paired computers have answered, or could not be reached. Tries again where they were not known. */
export function connectOthers(): Promise<void> {
  // Registered on the first call only, while meeting is still unset; a retry after an error must
  // not add a second listener.
  if (!meeting) useAppStore.getState().platform?.botLinks?.onChanged(() => void meetOthers());
  if (!meeting || botsState().linksError) meeting = meetOthers();
  return meeting;
}

/** Meets the bots of this computer once; `anew` after a change of library. */
export function connectBots(anew = false): Promise<void> {
  const bots = useAppStore.getState().platform?.bots;
  if (!bots) return Promise.resolve();
  void connectOthers();
  const host = hosts.get(LOCAL_HOST) ?? meet(LOCAL_HOST, '', bots);
  // A greeting that is under way or done is shared; a failed one has been cleared and is made
  // again.
  return (!anew && host.greeting) || greet(host);
}

/** A view begins to show a chat; gives the function that ends it. */
export function viewChat(chatId: string): () => void {
  const follow = async () => {
    const host = hosts.get(hostOfChat(chatId));
    if (host) await subscribe(host);
  };
  // Several views may show one chat. The first loads it, and the last to close drops it.
  const count = viewed.get(chatId) ?? 0;
  viewed.set(chatId, count + 1);
  if (count === 0) {
    const view: ChatView = { lines: [], messages: [], more: false, loading: true };
    useBotsStore.setState(({ views }) => ({ views: { ...views, [chatId]: view } }));
    const begin = async () => {
      await connectBots();
      // The view may have closed while the host was being greeted; loadView checks the same for
      // itself.
      if (viewed.has(chatId)) await follow();
      await loadView(chatId);
    };
    begin().catch((error) => useAppStore.getState().showToast(botErrorText(error)));
  }
  let ended = false;
  return () => {
    // A second call must not count down again, or it would end a view that someone else still
    // holds.
    if (ended) return;
    ended = true;
    const left = (viewed.get(chatId) ?? 1) - 1;
    if (left > 0) {
      viewed.set(chatId, left);
      return;
    }
    viewed.delete(chatId);
    useBotsStore.setState(({ views: { [chatId]: _, ...views } }) => ({ views }));
    // Subscribes again without this chat; a failure matters to nobody, as the view is gone.
    follow().catch(() => {});
  };
}

/** Lengthens a view backwards, at least to the line `upTo` where one is given. It is put together but once. */
export async function loadOlder(chatId: string, upTo?: number): Promise<void> {
  const view = botsState().views[chatId];
  let { more = false } = view ?? {};
  let before = view?.lines[0]?.seq;
  const older: BotEvent[][] = [];
  // Without upTo one round is enough. With the first line at 5000 and upTo 1200, answers that
  // begin at 3000 and then 1000 end the loop after two rounds.
  while (more && before !== undefined && (older.length === 0 || (upTo !== undefined && before > upTo))) {
    const limit = upTo === undefined ? FIRST_LINES : MOST_LINES;
    const answer = await askBots('chats.tail', { chatId, before, limit });
    older.unshift(answer.events);
    more = answer.more;
    // An empty answer leaves this undefined, which ends the loop whatever more says.
    before = answer.events[0]?.seq;
  }
  if (older.length === 0) return;
  changeView(chatId, (now) => {
    // The view is read afresh, since lines may have been added during the requests; older lines
    // that it holds by now are left out.
    const lines = [...older.flat().filter(({ seq }) => seq < (now.lines[0]?.seq ?? 0)), ...now.lines];
    return { lines, messages: folded(lines), more };
  });
}

/** The message that holds a line, by its place in the view, which then reaches back as far. */
export async function findLine(chatId: string, seq: number): Promise<number> {
  if ((botsState().views[chatId]?.lines[0]?.seq ?? 0) > seq) await loadOlder(chatId, seq);
  const lines = botsState().views[chatId]?.lines ?? [];
  // Folding stops at the sought line, which leaves its message last: three messages give place 2,
  // and an empty view gives -1.
  return folded(lines.filter((line) => line.seq <= seq)).length - 1;
}

export type BotPatch = Partial<Pick<BotCard, 'name' | 'label' | 'instructions' | 'avatar'>>;
