/*
 * Keeps the latest levels of every strip and hands them out as they should look at any later
 * moment. Frames from the engine pass through `feed`, which raises the stored channels; `read`
 * works out their decay without storing it, so how often one draws has no effect on the levels.
 * The kind of meter comes from the strip, the song or the view, in that order. `metersFor` ties
 * one such store to the open project and its events, and replaces it when another project is asked
 * for.
 */
import { METER_KINDS, type MeterKind, type MetersEvent, type MixerState, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { float32 } from '@lumivane/tessik-client/live';
import { musicClient, withLevels } from '../../session/index.ts';
import { useMixerView } from '../../state/index.ts';
import { decayMeter, type MeterState, raiseMeter, restingMeter, setLoudness } from './ballistics.ts';

type Pair = [left: MeterState, right: MeterState];

/**
 * Holds for the time of the last frame, not for now.
 */
interface StripState {
  channels: Pair;
  clipped: boolean;
  reductionDb: number | null;
}

export interface StripMeter {
  kind: MeterKind | null;
  left: MeterState;
  right: MeterState;
  clipped: boolean;
  /** What a dynamics effect takes away; null without one. */
  reductionDb: number | null;
}

const validKind = (kind: unknown): MeterKind | null =>
  METER_KINDS.includes(kind as MeterKind) ? (kind as MeterKind) : null;

/** The levels of all strips, each on the kind of meter that it is shown on. */
export class StripMeters {
  private readonly states = new Map<string, StripState>();
  private readonly listeners = new Set<() => void>();
  private readonly now: () => number;
  private strips: readonly string[] = [];
  /**
   * No layout is known yet, so frames are dropped until one brings its list of strips.
   */
  private layout = -1;
  /** A strip's own kind, else the song's. */
  private kinds: (strip: string) => MeterKind | null = () => null;
  private viewKind: MeterKind | null = null;

  constructor(now: () => number) {
    this.now = now;
  }

  kindOf = (strip: string): MeterKind | null => this.kinds(strip) ?? this.viewKind;

  setKinds(mixer: MixerState): void {
    const { strips = {}, defaultMeter } = mixer;
    // A name that is no known kind counts as none, and the next source is asked.
    this.kinds = (strip) => validKind(strips[strip]?.meter) ?? validKind(defaultMeter);
    this.tell();
  }

  setViewKind(kind: MeterKind | null): void {
    this.viewKind = kind;
    this.tell();
  }

  /** Takes a frame: four values of each strip, then three more. */
  feed({ layout, strips, kinds, extra, tMs }: MetersEvent, values: Float32Array): void {
    // The list is taken over only with a new layout number. Strips that stay keep their levels and
    // their clip mark.
    if (strips && layout !== this.layout) {
      this.layout = layout;
      this.strips = strips;
      for (const id of this.states.keys()) if (!strips.includes(id)) this.states.delete(id);
    }
    // Without the matching list the values could not be told apart by strip.
    if (layout !== this.layout) return;
    const count = this.strips.length;
    for (const [index, strip] of this.strips.entries()) {
      const at = 4 * index;
      // The strip at index 1 has values 4 to 7: two peaks, then two mean levels. A frame that is
      // too short ends at the first strip that is not whole.
      if (at + 3 >= values.length) break;
      const before = this.states.get(strip);
      const kind = this.kindOf(strip);
      const raise = (side: 0 | 1) =>
        raiseMeter(
          kind,
          before?.channels[side] ?? restingMeter(tMs),
          { peak: values[at + side], rms: values[at + 2 + side] },
          tMs,
        );
      // Both sides start from the state before this frame, or from rest for a strip seen for the
      // first time.
      const channels: Pair = [raise(0), raise(1)];
      // Only the engine can weigh the frequencies as an ear does.
      if (kind === 'lufs' && kinds?.[index] === kind && extra === 3)
        for (const side of [0, 1] as const) setLoudness(channels[side], values[4 * count + 3 * index + side]);
      // The extra values follow those of all strips. With two strips they start at 8, and the
      // reduction of the second one is at 8 + 3 + 2 = 13.
      const reduction = extra === 3 ? values[4 * count + 3 * index + 2] : Number.NaN;
      this.states.set(strip, {
        channels,
        clipped: before?.clipped === true || values[at] >= 1 || values[at + 1] >= 1,
        reductionDb: Number.isFinite(reduction) ? reduction : null,
      });
    }
    this.tell();
  }

  read(strip: string, at = this.now()): StripMeter {
    const kind = this.kindOf(strip);
    const { channels, clipped = false, reductionDb = null } = this.states.get(strip) ?? {};
    // A strip that has had no frame yet is shown at rest.
    const seen = (side: 0 | 1) => (channels ? decayMeter(kind, channels[side], at) : restingMeter(at));
    return { kind, left: seen(0), right: seen(1), clipped, reductionDb };
  }

  resetClip(strip: string): void {
    const state = this.states.get(strip);
    // Changes the stored state in place, and the next frame carries the mark on from there.
    if (state) state.clipped = false;
    this.tell();
  }

  /** Another engine counts time anew. */
  reset(): void {
    // Old times would make no sense against a new clock, so levels and clip marks go together.
    this.states.clear();
    this.layout = -1;
    this.tell();
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  private tell(): void {
    // Goes through a copy, so that listeners may come and go while they are being told.
    for (const listener of [...this.listeners]) listener();
  }
}

let current: { project: ProjectClient; meters: StripMeters; end(): void } | null = null;

/** The meters of the open project. Asking for those of another one ends the former. */
export function metersFor(project: ProjectClient): StripMeters {
  if (current?.project === project) return current.meters;
  // Ended before the new one subscribes, so only one store at a time is fed.
  current?.end();
  const client = musicClient();
  // `read` compares this time with the `tMs` of the frames, so both have to come from the same
  // clock.
  const meters = new StripMeters(client.clock.engineNow);
  let shown = '';
  const followKinds = () => {
    const mixer = project.mirror.getRow('project', PROJECT_ROW)?.mixer ?? {};
    const { defaultMeter = null, strips = {} } = mixer;
    // Holds nothing but the choice of meters, so that other changes in the row, such as a fader,
    // do not tell the listeners.
    const key = JSON.stringify([defaultMeter, Object.entries(strips).map(([id, { meter = null }]) => [id, meter])]);
    if (key === shown) return;
    shown = key;
    meters.setKinds(mixer);
  };
  followKinds();
  meters.setViewKind(useMixerView.getState().meterKind);
  const ends = [
    client.onEvent((event, bin) => {
      // Frames of other projects and events without binary values are passed over.
      if (event.ev !== 'meters' || event.project !== project.handle || !bin) return;
      meters.feed(event, float32(bin));
    }),
    project.mirror.subscribeRow('project', PROJECT_ROW, followKinds),
    project.onStatus((status) => status === 'offline' && meters.reset()),
    useMixerView.subscribe(({ meterKind }, before) => {
      if (meterKind !== before.meterKind) meters.setViewKind(meterKind);
    }),
  ];
  withLevels.add(project);
  client.call('host.subscribe', { project: project.handle, topics: ['meters'] }).catch(() => {});
  const end = () => {
    for (const one of ends) one();
  };
  current = { project, meters, end };
  return meters;
}
