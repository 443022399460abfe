import type { BarMap, Issue, TimelineView } from '@lumivane/core/music';
import { barStartTick } from '@lumivane/core/music';
import { create } from 'zustand';
import { clamp, KEYS } from './dimensions.ts';
import { loadRollPrefs, type RollPrefs, rollViews, saveRollPrefs } from './stored.ts';

export interface PianoRollState extends RollPrefs {
  tool: 'pointer' | 'pencil' | 'eraser';
  pxPerTick: number;
  originTick: number;
  /** Of the note area, without keys and ruler. */
  width: number;
  height: number;
  keyH: number;
  scrollY: number;
  /** The track whose clip was chosen; without one the selected track shows. */
  rollTrack: string | null;
  /** A clip that the roll is to show whole as soon as it can. */
  fitClip: string | null;
  caps: { lint: boolean; audition: boolean; split: boolean };
  narrow: boolean;
  laneAuto: boolean;
  selCount: number;
  selRev: number;
  /** Of the next drawn note. */
  defDur: number;
  defVel: number;
  tip: { id: string; issues: Issue[]; rect: { x: number; y: number; width: number; height: number } } | null;
  lyric: { id: string } | null;
  quantHover: boolean;
  capturing: boolean;
}

export const usePianoRoll = create<PianoRollState>()(() => ({
  ...loadRollPrefs(),
  tool: 'pointer',
  pxPerTick: 0.08,
  originTick: 0,
  width: 0,
  height: 0,
  keyH: KEYS.height,
  scrollY: 55 * KEYS.height,
  rollTrack: null,
  fitClip: null,
  caps: { lint: false, audition: false, split: false },
  narrow: false,
  laneAuto: false,
  selCount: 0,
  selRev: 0,
  defDur: 960,
  defVel: 100,
  tip: null,
  lyric: null,
  quantHover: false,
  capturing: false,
}));

export function setRollPrefs(prefs: Partial<RollPrefs>): void {
  usePianoRoll.setState(prefs);
  saveRollPrefs(prefs);
}

let viewWasSaved = false;

/** Whether the open project's roll was seen here before; a new one is fitted to its notes. */
export const rollViewWasSaved = (): boolean => viewWasSaved;

/** Shows the roll as the project left it; tells whether it was seen here before. */
export function loadRollView(project: string): boolean {
  const saved = rollViews.load(project);
  usePianoRoll.setState({
    ...(saved ?? { pxPerTick: 0.08, originTick: 0, keyH: KEYS.height, scrollY: 55 * KEYS.height }),
    rollTrack: null,
    fitClip: null,
    tip: null,
    lyric: null,
    quantHover: false,
    selCount: 0,
  });
  viewWasSaved = saved !== undefined;
  return viewWasSaved;
}

export function saveRollView(project: string): void {
  const { pxPerTick, originTick, keyH, scrollY } = usePianoRoll.getState();
  rollViews.save(project, { pxPerTick, originTick, keyH, scrollY });
}

/** One for each pitch, and one for notes without any. */
const ROWS = 129;

/** From the whole song in half the width to a pixel for each tick. */
export function zoomLimits(map: BarMap, width: number): { min: number; max: number } {
  return { min: Math.max(width, 100) / 2 / barStartTick(map, map.totalBars + 1), max: 1 };
}

type RollView = Pick<PianoRollState, 'pxPerTick' | 'originTick' | 'keyH' | 'scrollY' | 'width' | 'height'>;

/** Zooms and scrolls, as far as there are notes to be seen. */
export function moveRollView(map: BarMap, to: Partial<RollView>, smallestKey = KEYS.min): void {
  const next = { ...usePianoRoll.getState(), ...to };
  const { width, height } = next;
  const zoom = zoomLimits(map, width);
  const pxPerTick = clamp(next.pxPerTick, zoom.min, zoom.max);
  const lastOrigin = Math.max(0, barStartTick(map, map.totalBars + 1) - width / 2 / pxPerTick);
  const keyH = clamp(Math.round(next.keyH), smallestKey, KEYS.max);
  usePianoRoll.setState({
    width,
    height,
    pxPerTick,
    originTick: clamp(next.originTick, 0, lastOrigin),
    keyH,
    scrollY: clamp(next.scrollY, 0, Math.max(0, ROWS * keyH - height)),
  });
}

/** Zooms and scrolls so that a stretch of notes fills the roll. */
export function fitRollToRange(
  map: BarMap | null,
  [first, last]: readonly [number, number],
  [lowest, highest]: readonly [number, number],
  smallestKey = KEYS.min,
): void {
  const { width, height } = usePianoRoll.getState();
  if (!map || width <= 0 || last <= first) return;
  const zoom = zoomLimits(map, width);
  const pxPerTick = clamp((width - 24) / (last - first), zoom.min, zoom.max);
  const rows = Math.max(12, highest - lowest + 5);
  const keyH = Math.round(clamp(height / rows, smallestKey, KEYS.max));
  const middle = (127 - (lowest + highest) / 2 + 0.5) * keyH;
  usePianoRoll.setState({
    pxPerTick,
    originTick: Math.max(0, first - 12 / pxPerTick),
    keyH,
    scrollY: clamp(middle - height / 2, 0, Math.max(0, ROWS * keyH - height)),
  });
}

export const rollTimeline = ({ pxPerTick, originTick, width }: PianoRollState): TimelineView => ({
  pxPerTick,
  originTick,
  width,
});
