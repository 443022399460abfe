/** Something that paints itself when its content changed. */
export interface Layer {
  /** Names the group that is invalidated together, such as `arrange`. */
  group: string;
  paint(): void;
}

const layers = new Set<Layer>();
const stale = new Set<Layer>();
const callbacks = new Set<(now: number) => void>();
const players = new Set<object>();
let frame = 0;

function run(now: number): void {
  frame = 0;
  for (const callback of [...callbacks]) callback(now);
  for (const layer of [...stale]) {
    stale.delete(layer);
    if (layers.has(layer)) layer.paint();
  }
  if (players.size > 0 || stale.size > 0) request();
}

function request(): void {
  if (frame === 0) frame = requestAnimationFrame(run);
}

/** The one frame loop of all music canvases. It rests unless something plays or is to be painted. */
export const musicFrames = {
  request,
  /** Called in every frame before the layers are painted. */
  onFrame(callback: (now: number) => void): () => void {
    callbacks.add(callback);
    request();
    return () => void callbacks.delete(callback);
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
  invalidateGroup(group: string): void {
    for (const layer of layers) if (layer.group === group) stale.add(layer);
    request();
  },
  /** While anybody plays, frames follow each other without being asked for. */
  setPlaying(owner: object, playing: boolean): void {
    if (playing) players.add(owner);
    else players.delete(owner);
    if (playing) request();
  },
};
