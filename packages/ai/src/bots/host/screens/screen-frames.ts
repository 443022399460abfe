/*
 * Streams the frames of bots' screens to the clients that asked for them. A wish is kept per
 * client and bot whether or not the screen is live, so its stream can start later: watchScreen
 * starts one at once on a live screen, and followScreen starts or stops it as the screen's state
 * changes. What ties the two sides together is the iterator stored on the watch, since pumpFrames
 * goes on only while its own iterator is the one stored there.
 */
import type { BotId, ScreenState } from '@lumivane/core/bots';
import type { BotScreen, FrameWish } from '../../ports/index.ts';
import type { HostClient } from '../clients.ts';
import type { Engine } from '../engine.ts';

interface Watch {
  wish: FrameWish;
  /** While it runs. */
  frames?: ReturnType<BotScreen['frames']> extends AsyncIterable<infer Frame> ? AsyncIterator<Frame> : never;
}

/** The screens that one client watches. Its frames are counted across all of them. */
interface Watcher {
  watches: Map<BotId, Watch>;
  sent: number;
}

export type Watchers = Map<HostClient, Watcher>;

function stopFrames(watch: Watch | undefined): void {
  const { frames } = watch ?? {};
  if (!watch || !frames) return;
  // Cleared before return() is called, so that the pump drops a frame that was already on its way.
  watch.frames = undefined;
  frames.return?.().catch(() => {});
}

async function pumpFrames({ ports }: Engine, client: HostClient, watcher: Watcher, watch: Watch, screen: BotScreen) {
  if (watch.frames || !client.frame) return;
  const frames = screen.frames(watch.wish)[Symbol.asyncIterator]();
  watch.frames = frames;
  try {
    for (;;) {
      const { done, value } = await frames.next();
      if (done || watch.frames !== frames) break;
      const { at, w, h, jpeg } = value;
      try {
        // The number goes up even when the send throws, and the inner catch keeps one failed send
        // from ending the stream.
        client.frame({ botId: screen.botId, n: ++watcher.sent, at, w, h, jpeg });
      } catch (error) {
        ports.log('bot-frame', client.id, String(error).slice(0, 200));
      }
    }
  } catch (error) {
    ports.log('bot-frames', client.id, String(error).slice(0, 200));
  }
  if (watch.frames === frames) watch.frames = undefined;
}

/** From now on the client gets the bot's screen whenever that is awake. */
export function watchScreen(
  host: Engine,
  client: HostClient,
  botId: BotId,
  wish: FrameWish,
  screen: BotScreen | null,
): void {
  const watcher = host.screens.watchers.get(client) ?? { watches: new Map(), sent: 0 };
  host.screens.watchers.set(client, watcher);
  const old = watcher.watches.get(botId);
  // The same wish again leaves a running stream alone. The comparison is of JSON text, so the
  // order of keys counts too.
  if (old?.frames && JSON.stringify(old.wish) === JSON.stringify(wish)) return;
  stopFrames(old);
  const watch: Watch = { wish };
  watcher.watches.set(botId, watch);
  if (screen?.state().status === 'live') void pumpFrames(host, client, watcher, watch, screen);
}

export function unwatchScreen({ screens }: Engine, client: HostClient, botId: BotId): void {
  const watches = screens.watchers.get(client)?.watches;
  stopFrames(watches?.get(botId));
  watches?.delete(botId);
}

/** The client is gone. */
export function stopWatching({ screens }: Engine, client: HostClient): void {
  for (const watch of screens.watchers.get(client)?.watches.values() ?? []) stopFrames(watch);
  screens.watchers.delete(client);
}

/** Streams begin and end with the screen that they show. */
export function followScreen(host: Engine, { botId, status }: ScreenState, screen: BotScreen | null): void {
  for (const [client, watcher] of host.screens.watchers) {
    const watch = watcher.watches.get(botId);
    if (!watch) continue;
    // A repeated live state starts no second stream, because pumpFrames returns when one runs.
    if (status === 'live' && screen) void pumpFrames(host, client, watcher, watch, screen);
    else if (status !== 'starting') stopFrames(watch);
  }
}
