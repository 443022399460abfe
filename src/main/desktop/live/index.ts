// The live picture of the work screen, for the pages that watch it.
import type { DesktopLiveFrame, DesktopRequests, DesktopStatus } from '@lumivane/core/channels';
import { type AppWindow, browserProcesses } from '@lumivane/runtime';
import { sendTo } from '../../channels/index.ts';
import { type Core, LIVE_OWNER } from '../core/index.ts';
import { desktopPaths, desktopPlatform } from '../paths.ts';
import { createLiveHub } from './hub.ts';
import { launchStreamer } from './launch.ts';
import { createLiveScreen } from './screenshots.ts';
import { createScreenStream } from './streamer.ts';

const BUSY_AFTER = 1000;
const MAX_FPS = 30;
const USUAL_WIDTH = 480;
/** Frames on their way to a page. */
const MOST_PENDING = 4;

/** Tells whether an agent operates other programs, or has done so a moment ago. */
function followActivity(core: Core): () => boolean {
  const open = new Map<string, number>();
  let lastEnd = 0;
  core.onActivity(({ key, kind, phase }) => {
    const call = `${key}\u0000${kind}`;
    const count = open.get(call) ?? 0;
    if (phase === 'start') open.set(call, count + 1);
    else {
      if (count > 1) open.set(call, count - 1);
      else open.delete(call);
      lastEnd = Date.now();
    }
  });
  return () => open.size > 0 || Date.now() - lastEnd < BUSY_AFTER;
}

export function createLivePicture(core: Core) {
  const ports = new Map<number, { send(frame: DesktopLiveFrame): void }>();
  const shots = createLiveScreen({
    grab: (width) => core.preview(LIVE_OWNER, width),
    busy: followActivity(core),
    hold: core.liveHold,
  });
  const stream =
    desktopPlatform() === 'darwin'
      ? createScreenStream({
          launch: (args) => launchStreamer(desktopPaths(), args),
          present: () => desktopPaths().screen !== null && core.settings().enabled,
          display: async () => (await core.quickStatus()).screen.display?.id ?? null,
          // Our windows belong to the browser that was started first.
          excludePid: async () => (await browserProcesses())[0] ?? process.pid,
          onPerm: core.setScreenLive,
          onFallback: () => hub.reroute(),
          check: core.checkScreenLive,
        })
      : null;
  const hub = createLiveHub(shots, stream);
  core.setLiveWanted(() => hub.size() > 0);

  function portOf(window: AppWindow) {
    const known = ports.get(window.id);
    if (known) return known;
    let pending = 0;
    const port = window.sendWithPort('desktop:live-port', [], () => {
      pending -= 1;
    });
    const made = {
      send(frame: DesktopLiveFrame): void {
        if (pending >= MOST_PENDING) return;
        pending += 1;
        port.postMessage(frame);
      },
    };
    ports.set(window.id, made);
    // A page that loads anew subscribes by itself again.
    void port.closed.then(() => {
      if (ports.get(window.id) !== made) return;
      ports.delete(window.id);
      hub.drop(window.id);
    });
    return made;
  }

  return {
    /** Sends a page the picture as it wishes, or ends that. */
    watch(window: AppWindow, wish: Parameters<DesktopRequests['desktop:live']>[0]): void {
      if (!wish?.on) {
        hub.drop(window.id);
        return;
      }
      const { send } = portOf(window);
      hub.set(window.id, {
        width: Number(wish.width) || USUAL_WIDTH,
        fps: Math.min(MAX_FPS, Math.max(0, Number(wish.fps) || 0)),
        send,
        state: (state) => sendTo(window, 'desktop:live-state', state),
      });
    },
    /** Lets the sources follow the work screen, and the permission that the user has given meanwhile. */
    follow: ({ screenLive }: DesktopStatus): Promise<void> =>
      hub.kick(screenLive === 'granted' && stream?.perm() === 'denied' ? 'granted' : undefined),
    stop: hub.stop,
  };
}

export type LivePicture = ReturnType<typeof createLivePicture>;
