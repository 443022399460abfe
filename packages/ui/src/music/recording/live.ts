import type { InputLevel, TrackKind, TrackRow } from '@lumivane/core/music';

export interface LiveTrack {
  trackId: string;
  kind: TrackKind;
  /** Ticks and peaks by turns: the waveform so far. */
  env: number[];
}

interface LiveSession {
  startTick: number;
  /** The playhead at the last report of levels, and as it is drawn. */
  lastTick: number;
  headTick: number;
  /** The playhead's last jump, as it counts them. */
  jumpGen: number | null;
  tracks: Map<string, LiveTrack>;
}

/** The recording under way, for what draws it many times a second. */
export const liveRecording = {
  session: null as LiveSession | null,
  levels: null as readonly InputLevel[] | null,
  /** In the page's milliseconds, as all times here. */
  levelsAt: 0,
  clipAt: new Map<string, number>(),
  /** When a key was last played into a track. */
  playedAt: new Map<string, number>(),
};

const listeners = new Set<() => void>();

export function onLiveRecording(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function tellLive(): void {
  for (const listener of listeners) listener();
}

/** What comes in on a track's channels. */
export function inputOf(levels: readonly InputLevel[], { record }: TrackRow): { peak: number; clipped: boolean } {
  const named = levels.some(({ device }) => device !== undefined && device === record?.inputDevice);
  const channels = record?.inputChannels ?? [];
  const own = levels.filter(
    ({ device, channel }) =>
      (!named || device === record?.inputDevice) && (channels.length === 0 ? channel < 2 : channels.includes(channel)),
  );
  return { peak: Math.max(0, ...own.map(({ peak }) => peak)), clipped: own.some(({ clipped }) => clipped) };
}
