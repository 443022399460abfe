import type { ProjectClient } from '@lumivane/tessik-client/client';

/** While a song plays its playhead moves by itself, and what else follows it may come so much later. */
const FOLLOW_MS = 50;

/** Something that paints itself when its content changed. */
export interface Layer {
  /** Names the group that is invalidated together, such as `arrange`. */
  group: string;
  paint(): void;
}

const layers = new Set<Layer>();
const stale = new Set<Layer>();
const callbacks = new Set<(now: number) => void>();
let frame = 0;
let looking = false;

function look(now: number): void {
  for (const callback of [...callbacks]) callback(now);
}

function run(now: number): void {
  frame = 0;
  look(now);
  for (const layer of [...stale]) {
    stale.delete(layer);
    if (layers.has(layer)) layer.paint();
  }
  if (stale.size > 0) request();
}

function request(): void {
  if (frame === 0) frame = requestAnimationFrame(run);
}

/** Lets all see where the playhead is. The browser makes a frame of it only if something changes. */
function lookSoon(): void {
  if (document.hidden) request();
  if (frame !== 0 || looking) return;
  looking = true;
  queueMicrotask(() => {
    looking = false;
    look(performance.now());
  });
}

/** The one frame loop of all music canvases. It rests until somebody asks for a frame, as the playhead's reports do. */
export const musicFrames = {
  request,
  /** Called in every frame before the layers are painted, and when the playhead has moved. */
  onFrame(callback: (now: number) => void): () => void {
    callbacks.add(callback);
    request();
    return () => void callbacks.delete(callback);
  },
  /** Calls when the playhead starts, stops or moves, and a few times each second while it runs. */
  follow(playhead: ProjectClient['playhead']): () => void {
    let shown = { playing: false, jumpGen: -1, sample: 0, tick: 0, at: 0 };
    return playhead.subscribe(() => {
      const { playing = false, jumpGen = -1, sample = 0, tick = 0 } = playhead.latest ?? {};
      const at = performance.now();
      // The engine goes on to report of one that stands.
      const isKnown = playing ? at - shown.at < FOLLOW_MS : sample === shown.sample && tick === shown.tick;
      if (playing === shown.playing && jumpGen === shown.jumpGen && isKnown) return;
      shown = { playing, jumpGen, sample, tick, at };
      lookSoon();
    });
  },
  add(layer: Layer): () => void {
    layers.add(layer);
    stale.add(layer);
    request();
    return () => {
      layers.delete(layer);
      stale.delete(layer);
    };
  },
  invalidate(...changed: Layer[]): void {
    for (const layer of changed) stale.add(layer);
    request();
  },
  invalidateGroup(group: string, except: readonly Layer[] = []): void {
    for (const layer of layers) if (layer.group === group && !except.includes(layer)) stale.add(layer);
    request();
  },
};
