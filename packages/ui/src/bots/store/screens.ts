import type { BotFrame, BotId, BotListEntry, InputEvent, ScreenState } from '@lumivane/core/bots';
import { askBots, type BotBridge, bridgeTo } from './requests.ts';
import { type BotsFields, botsState, hostOf, LOCAL_HOST } from './store.ts';

export interface FrameWish {
  fps: number;
  maxWidth: number;
  quality: number;
}

interface Viewer {
  wish: FrameWish;
  show(frame: BotFrame): void;
}

const viewers = new Map<BotId, Set<Viewer>>();
/** What the host was asked for, by bot. */
const watched = new Map<BotId, string>();
const newest = new Map<BotId, BotFrame>();
const fetching = new Map<BotId, Promise<BotFrame | null>>();
let listening = false;

const bridge = (botId: BotId): BotBridge | undefined => bridgeTo(botsState().via[botId] ?? LOCAL_HOST);

export const isAwake = (state: ScreenState | undefined): boolean =>
  state?.status === 'live' || state?.status === 'starting';

export const mayHaveScreen = (bots: BotsFields, { bot, mine, config }: BotListEntry): boolean =>
  mine && hostOf(bots, bot.id)?.caps.includes('screens-v1') === true && config?.tools.screen !== false;

/** Whether a person holds the screen here. Another window of this computer is not here, a phone that comes back is. */
export function isHeldHere(bots: BotsFields, state: ScreenState | undefined): boolean {
  const holder = state?.holder ?? 'bot';
  const me = state && hostOf(bots, state.botId)?.me;
  if (!me || holder === 'bot') return false;
  return holder.client === me.client || (me.device.startsWith('remote:') && holder.device === me.device);
}

function keep(frame: BotFrame): void {
  if (frame.at < (newest.get(frame.botId)?.at ?? 0)) return;
  newest.set(frame.botId, frame);
}

export function showFrame(frame: BotFrame): void {
  keep(frame);
  for (const viewer of viewers.get(frame.botId) ?? []) viewer.show(frame);
}

function listen(): void {
  if (listening) return;
  listening = true;
  document.addEventListener('visibilitychange', () => {
    for (const botId of viewers.keys()) followViewers(botId);
  });
}

/** The best that any of the views wants, or nothing. */
function wishFor(botId: BotId): FrameWish | undefined {
  const wishes = [...(viewers.get(botId) ?? [])].map(({ wish }) => wish);
  const isWanted =
    wishes.length > 0 && !document.hidden && bridge(botId)?.onFrame && isAwake(botsState().screens[botId]);
  if (!isWanted) return undefined;
  const most = (key: keyof FrameWish) => Math.max(...wishes.map((wish) => wish[key]));
  return { fps: most('fps'), maxWidth: most('maxWidth'), quality: most('quality') };
}

/** Has the host send frames for exactly as long as somebody looks. */
export function followViewers(botId: BotId): void {
  const wish = wishFor(botId);
  const key = wish && JSON.stringify(wish);
  if (key === watched.get(botId)) return;
  if (!wish || !key) {
    watched.delete(botId);
    askBots('screen.unwatch', { botId }).catch(() => {});
    return;
  }
  watched.set(botId, key);
  askBots('screen.watch', { botId, ...wish }).catch(() => watched.get(botId) === key && watched.delete(botId));
}

/** A computer may have forgotten what it was asked for. */
export function renewWatches(host: string): void {
  for (const botId of viewers.keys()) {
    if ((botsState().via[botId] ?? LOCAL_HOST) !== host) continue;
    watched.delete(botId);
    followViewers(botId);
  }
}

/** Live frames of a bot's screen while it is awake, until the answered function is called. */
export function viewScreen(botId: BotId, wish: FrameWish, show: (frame: BotFrame) => void): () => void {
  listen();
  const viewer = { wish, show };
  const others = viewers.get(botId) ?? new Set();
  viewers.set(botId, others.add(viewer));
  followViewers(botId);
  return () => {
    others.delete(viewer);
    // A view that is only drawn anew asks again at once.
    queueMicrotask(() => followViewers(botId));
  };
}

export const newestFrame = (botId: BotId): BotFrame | undefined => newest.get(botId);

/** The picture that the host keeps of a screen, also of one that sleeps. */
export function lastFrame(botId: BotId): Promise<BotFrame | null> {
  const known = () => newest.get(botId) ?? null;
  const request =
    fetching.get(botId) ??
    askBots('screen.last', { botId }).then(
      (shot) => {
        if (shot && shot.at > (known()?.at ?? 0)) keep({ botId, n: 0, ...shot, jpeg: new Uint8Array(shot.jpeg) });
        return known();
      },
      () => known(),
    );
  fetching.set(botId, request);
  return request.finally(() => fetching.delete(botId));
}

/** Reaches the screen only while it is held here. */
export const sendInput = (botId: BotId, ...events: InputEvent[]): void => bridge(botId)?.input?.(botId, events);

/** Phones see a screen, but have no hands there. */
export const canUseScreens = (): boolean => bridgeTo(LOCAL_HOST)?.input !== undefined;

/** Fills in what a bot must not see; absent on phones. */
export const secretFor = (botId: BotId): BotBridge['secret'] => bridge(botId)?.secret;

export function forgetScreen(botId: BotId): void {
  newest.delete(botId);
  watched.delete(botId);
}
