import {
  type BotChatCard,
  type BotId,
  LOCAL_DEVICE,
  MAX_INPUT_EVENTS,
  type PendingCard,
  parseInputEvent,
  type RunId,
  type ScreenState,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { BotScreen, ScreenProvider } from '../../ports/index.ts';
import { emitLine } from '../chats/chat-log.ts';
import type { HostClient } from '../clients.ts';
import { type BotEntry, type Engine, isHeld, type VaultState } from '../engine.ts';
import { armExpiry } from '../expiry.ts';
import { workChanged } from '../status.ts';
import { followScreen, type Watchers } from './screen-frames.ts';

/** A person who does nothing on a screen for so long has left it. */
const IDLE = 15 * 60_000;
/** How long a run waits while another one uses the bot's screen. */
const LEASE_WAIT = 2 * 60_000;

/** What a host knows of its bots' screens. */
export interface ScreenDesk {
  states: Map<BotId, ScreenState>;
  /** The last state that clients were told, as JSON. */
  told: Map<BotId, string>;
  watchers: Watchers;
  /** While a person holds a screen: when they last did something there, and what ends the watch over that. */
  held: Map<BotId, { usedAt: number; cancel(): void }>;
  leases: Map<RunId, { botId: BotId; release(): void }>;
  /** Runs that wait for the screen of a bot. */
  waits: Map<RunId, BotId>;
  /** Called with the next change of any screen. */
  changed: Set<() => void>;
}

export const createScreenDesk = (): ScreenDesk => ({
  states: new Map(),
  told: new Map(),
  watchers: new Map(),
  held: new Map(),
  leases: new Map(),
  waits: new Map(),
  changed: new Set(),
});

export const screensOf = ({ ports }: Engine): ScreenProvider | undefined => ports.computer({ kind: 'local' }).screens;

const isScreenCard = ({ kind }: BotChatCard): boolean => kind === 'computer' || kind === 'secret';

export const screenCards = (library: VaultState, botId: BotId, ...statuses: string[]): PendingCard[] =>
  [...library.cards.values()].filter(
    (pending) => pending.botId === botId && isScreenCard(pending.card) && statuses.includes(pending.card.status),
  );

const patchCard = ({ card, botId, chatId }: PendingCard, library: VaultState, status: 'human' | 'pending') =>
  emitLine(library, botId, chatId, { t: 'card_update', runId: card.runId, cardId: card.id, patch: { status } });

/** While a person has the screen its cards don't expire. */
async function holdCards(library: VaultState, botId: BotId): Promise<void> {
  for (const pending of screenCards(library, botId, 'pending')) {
    const { id, runId = '' } = pending.card;
    if (library.answering.has(id)) continue;
    await patchCard(pending, library, 'human');
    library.timers.get(runId)?.();
    library.timers.delete(runId);
    await library.rt
      .keep(runId, id)
      .catch((error) => library.host.ports.log('bot-screen-keep', runId, String(error).slice(0, 300)));
  }
}

async function rearmCard(library: VaultState, runId: RunId, cardId: string): Promise<void> {
  try {
    await library.rt.rearm(runId, cardId);
    await armExpiry(library, runId);
  } catch (error) {
    library.host.ports.log('bot-screen-rearm', runId, String(error).slice(0, 300));
  }
}

/** The cards of a screen that a person has given back wait again. Answers their chats. */
export async function rearmScreenCards(library: VaultState, botId: BotId): Promise<Set<string>> {
  const chats = new Set<string>();
  for (const pending of screenCards(library, botId, 'human')) {
    const { id, runId = '' } = pending.card;
    if (library.answering.has(id) || library.runs.get(runId)?.status !== 'paused') continue;
    await patchCard(pending, library, 'pending');
    await rearmCard(library, runId, id);
    chats.add(pending.chatId);
  }
  return chats;
}

/** Counts 15 minutes from the last thing that a person did on the screen. */
function watchIdle(host: Engine, botId: BotId): void {
  const { held } = host.screens;
  const { clock, log } = host.ports;
  held.get(botId)?.cancel();
  const usedAt = held.get(botId)?.usedAt ?? clock.now();
  const cancel = clock.after(Math.min(IDLE, Math.max(1000, usedAt + IDLE - clock.now())), () => {
    const now = held.get(botId);
    if (!now) return;
    if (clock.now() - now.usedAt >= IDLE) {
      now.usedAt = clock.now();
      handBackIdle(host, botId).catch((error) => log('bot-screen-idle', botId, String(error).slice(0, 300)));
    }
    watchIdle(host, botId);
  });
  held.set(botId, { usedAt, cancel });
}

function noteUse(host: Engine, botId: BotId): void {
  const held = host.screens.held.get(botId);
  if (held) held.usedAt = host.ports.clock.now();
  else watchIdle(host, botId);
}

async function handBackIdle(host: Engine, botId: BotId): Promise<void> {
  const library = host.current;
  const screen = screensOf(host)?.get(botId);
  if (!library?.bots.get(botId)?.mine || !screen || screen.control.holder() === 'bot') return;
  await screen.control.release();
  const chats = await rearmScreenCards(library, botId);
  const user = library.runs.get(screen.state().busy ?? '');
  const primary = library.bots.get(botId)?.config?.primaryChat;
  const other = user?.chatId ?? (primary && library.chats.has(primary) ? primary : undefined);
  if (chats.size === 0 && other) chats.add(other);
  for (const chatId of chats)
    await emitLine(library, botId, chatId, {
      t: 'line',
      icon: 'screen',
      text: tx('15 分钟没有操作，屏幕交还给了 Bot'),
    });
}

function endLease({ screens }: Engine, runId: RunId): void {
  const lease = screens.leases.get(runId);
  screens.leases.delete(runId);
  lease?.release();
}

/** Cards after whose answer a run goes on where it was. */
const NEEDS_SCREEN: ReadonlySet<string> = new Set(['approval', 'computer', 'secret']);

/** A run has stopped working. One that waits for its owner over a step there keeps the screen, until that sleeps. */
export function leaveScreen(library: VaultState, runId: RunId, isPaused: boolean): void {
  const isWaiting = ({ card }: PendingCard) => card.runId === runId && NEEDS_SCREEN.has(card.kind);
  if (!isPaused || !library.cards.values().some(isWaiting)) endLease(library.host, runId);
}

/** Resolves once no person holds the screen. A call that was stopped meanwhile must not change what they have left there. */
async function untilFree(
  { screens: { changed } }: Engine,
  { control }: BotScreen,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  while (control.holder() !== 'bot') {
    const next = Promise.withResolvers<void>();
    changed.add(next.resolve);
    signal?.addEventListener('abort', () => next.resolve(), { once: true });
    await next.promise;
    signal?.throwIfAborted();
  }
}

/** The bot's screen, awake, and for this run alone. */
export async function useScreen(
  library: VaultState,
  botId: BotId,
  runId: RunId,
  signal?: AbortSignal,
): Promise<BotScreen> {
  const { host } = library;
  const { leases, waits } = host.screens;
  const provider = screensOf(host);
  if (!provider) throw new Error('No screens here');
  const screen = await provider.open(botId);
  if (leases.has(runId)) {
    await untilFree(host, screen, signal);
    return screen;
  }
  const { busy } = screen.state();
  if (busy && busy !== runId) {
    waits.set(runId, botId);
    workChanged(library, botId);
  }
  try {
    const release = await screen.lease(runId, LEASE_WAIT);
    // It may have been cancelled meanwhile.
    if (library.rt.running().includes(runId)) leases.set(runId, { botId, release });
    else release();
  } finally {
    if (waits.delete(runId)) workChanged(library, botId);
  }
  await untilFree(host, screen, signal);
  return screen;
}

/** The bot is no longer one of this computer's. */
export function closeScreen(host: Engine, botId: BotId): void {
  for (const [runId, lease] of host.screens.leases) if (lease.botId === botId) endLease(host, runId);
  screensOf(host)
    ?.close(botId)
    .catch((error) => host.ports.log('bot-screen-close', botId, String(error).slice(0, 300)));
}

/** A screen has changed, or is met for the first time. */
export function onScreenState(host: Engine, state: ScreenState): void {
  const { botId, status, holder } = state;
  const { states, told, held, leases, changed } = host.screens;
  states.set(botId, state);
  for (const tell of changed) tell();
  changed.clear();
  if (holder === 'bot') {
    held.get(botId)?.cancel();
    held.delete(botId);
  } else if (!held.has(botId)) watchIdle(host, botId);
  followScreen(host, state, screensOf(host)?.get(botId) ?? null);

  const library = host.current;
  if (status === 'asleep' || status === 'error')
    for (const [runId, lease] of leases)
      if (lease.botId === botId && !library?.rt.running().includes(runId)) endLease(host, runId);

  const text = JSON.stringify(state);
  if (!library?.active || !library.bots.has(botId) || told.get(botId) === text) return;
  told.set(botId, text);
  host.clients.push({ t: 'screen', state }, { botId, kind: 'state' });
  workChanged(library, botId);
}

/** The screens as they stand when a library is opened: a person may have held one when the application ended. */
export async function meetScreens(library: VaultState): Promise<void> {
  const { host, bots } = library;
  host.screens.told.clear();
  for (const state of screensOf(host)?.states() ?? []) onScreenState(host, state);
  for (const botId of bots.keys()) if (isHeld(host, botId)) await holdCards(library, botId);
  for (const { run } of await library.rt.open({ status: ['paused'] }))
    if (run.pause?.kept !== undefined && !isHeld(host, run.botId)) await rearmCard(library, run.id, run.pause.cardId);
}

/** Gives the screen to the client's person, once the bot has ended what it is doing there. */
export async function takeOver(
  library: VaultState,
  { id, device, info }: HostClient,
  { bot }: BotEntry,
  screen: BotScreen,
): Promise<void> {
  const name = info?.name === info?.kind ? undefined : info?.name;
  await screen.control.take({ device, client: id, ...(name && { name }) });
  library.host.screens.held.get(bot.id)?.cancel();
  library.host.screens.held.delete(bot.id);
  watchIdle(library.host, bot.id);
  await holdCards(library, bot.id);
}

/** Whether what this client does reaches the screen. A phone that comes back has another client's id. */
const isHolder = ({ id, device }: HostClient, { control }: BotScreen): boolean => {
  const holder = control.holder();
  return holder !== 'bot' && (holder.client === id || (device !== LOCAL_DEVICE && holder.device === device));
};

/** With its card answered the bot goes on there, so whoever answers it gives the screen back. */
export async function finishTakeOver(library: VaultState, client: HostClient, { botId, card }: PendingCard) {
  const screen = isScreenCard(card) ? screensOf(library.host)?.get(botId) : null;
  if (screen && isHolder(client, screen)) await screen.control.release();
}

/** What waits on a screen that nobody holds any more can be answered again. */
export async function settleScreenCards(library: VaultState, botId: BotId): Promise<void> {
  const screen = screenCards(library, botId, 'human').length > 0 && screensOf(library.host)?.get(botId);
  if (screen && screen.control.holder() === 'bot') await rearmScreenCards(library, botId);
}

export function screenInput(host: Engine, clientId: string, botId: BotId, events: unknown): void {
  const client = host.clients.get(clientId);
  const screen = host.current?.bots.get(botId)?.mine ? screensOf(host)?.get(botId) : null;
  if (!client || !screen || !Array.isArray(events) || !isHolder(client, screen)) return;
  const holder = screen.control.holder();
  if (holder === 'bot') return;
  let isUsed = false;
  for (const event of events.slice(0, MAX_INPUT_EVENTS).map(parseInputEvent)) {
    if (!event) continue;
    isUsed = true;
    try {
      screen.control.input(holder.client, event);
    } catch (error) {
      host.ports.log('bot-screen-input', botId, String(error).slice(0, 200));
    }
  }
  if (isUsed) noteUse(host, botId);
}
