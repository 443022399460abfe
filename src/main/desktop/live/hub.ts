import type { LiveScreen, LiveSub } from './screenshots.ts';
import type { ScreenPerm, ScreenStream } from './streamer.ts';

/** Gives each watcher to the streamer while that can serve, and to the screenshots otherwise. */
export function createLiveHub(shots: LiveScreen, stream: ScreenStream | null) {
  const subs = new Map<number, LiveSub>();
  let isStopped = false;

  function route(id: number, sub: LiveSub): void {
    const [to, from] = stream?.usable() ? [stream, shots] : [shots, stream];
    from?.drop(id);
    to.set(id, sub);
  }

  function reroute(): void {
    for (const [id, sub] of subs) route(id, sub);
  }

  return {
    set(id: number, sub: LiveSub): void {
      if (isStopped) return;
      subs.set(id, sub);
      route(id, sub);
    },
    drop(id: number): void {
      subs.delete(id);
      shots.drop(id);
      stream?.drop(id);
    },
    /** The stream has begun or ceased to serve. */
    reroute,
    async kick(granted?: ScreenPerm): Promise<void> {
      await stream?.kick(granted);
      shots.kick();
      reroute();
    },
    /** Ends both sources for good. */
    stop(): void {
      isStopped = true;
      subs.clear();
      shots.stop();
      stream?.stop();
    },
    via: () => (stream?.usable() ? 'stream' : 'shots'),
    size: () => subs.size,
  };
}
