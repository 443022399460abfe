import { type BarMap, barAt, barStartTick, type Params } from '@lumivane/core/music';
import type { RecordSettings } from '../state/index.ts';

type StartArgs = Params<'record.start'>['args'];

const FOUR_BARS = 15_360;

/** From the bar that holds a tick, as far as the song goes. */
export function fourBarsFrom(tick: number, map: BarMap | null): [number, number] {
  if (!map) return [tick, tick + FOUR_BARS];
  const bar = Math.min(barAt(map, Math.max(0, tick)).bar, map.totalBars);
  return [barStartTick(map, bar), barStartTick(map, Math.min(bar + 4, map.totalBars + 1))];
}

interface TransportNow {
  playing: boolean;
  playheadTick: number;
  loop: [number, number] | null;
  loopOn: boolean;
  fourBarsFrom: (tick: number) => [number, number];
}

/** How a recording begins, from the settings and what the song does now. */
export function recordStartArgs(settings: RecordSettings, now: TransportNow): StartArgs {
  const { midiMode, countIn, preRoll, punch, punchRange, loopRec } = settings;
  const { loop, loopOn } = now;
  const isRegion = loop !== null && loop[1] > loop[0];
  if (now.playing) return { midiMode, ...(loopRec && loopOn && isRegion && { loopTicks: loop }) };
  return {
    countInBars: countIn,
    preRollBars: preRoll,
    midiMode,
    ...(punch === 'range' && punchRange && { punchTicks: punchRange }),
    ...(loopRec && { loopTicks: isRegion ? loop : now.fourBarsFrom(now.playheadTick) }),
  };
}
