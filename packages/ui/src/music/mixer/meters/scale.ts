import type { MeterKind } from '@lumivane/core/music';

/** What a meter shows, in dBFS. */
export interface MeterScale {
  top: number;
  bottom: number;
  ticks: { db: number; label: string }[];
  /** From here up the bar has the hot colour, and from `over` the warning one. */
  hot: number;
  over: number;
}

type Mark = number | [label: string, db: number];

const signed = (mark: number) => (mark > 0 ? `+${mark}` : String(mark));

/** Marks are numbers `offset` above their level in dBFS, unless they name it. */
function scale(range: [bottom: number, top: number], [hot, over]: [number, number], offset: number, marks: Mark[]) {
  const ticks = marks.map((mark) =>
    typeof mark === 'number' ? { db: mark + offset, label: signed(mark) } : { label: mark[0], db: mark[1] },
  );
  return { top: range[1], bottom: range[0], hot, over, ticks };
}

/** A K-system meter: 0 lies its headroom below full scale. */
const kSystem = (headroom: number) =>
  scale([-headroom - 40, 0], [-headroom, -headroom + 4], -headroom, [headroom, 8, 4, 0, -4, -10, -20, -30, -40]);

const BBC: Mark[] = [7, 6, 5, 4, 3, 2, 1].map((mark) => [String(mark), -18 + (mark - 4) * 4]);

const SCALES: Partial<Record<MeterKind, MeterScale>> = {
  vu: scale([-38, -15], [-18, -15], -18, [3, 0, -3, -5, -7, -10, -20]),
  ppm_din: scale([-59, -4], [-9, -4], -9, [5, 0, -5, -10, -20, -30, -40, -50]),
  ppm_bbc: scale([-30, -6], [-10, -6], 0, BBC),
  ppm_nordic: scale([-54, -9], [-18, -9], -18, [9, 6, ['TEST', -18], -6, -12, -18, -24, -30, -36]),
  ppm_ebu: scale([-30, -6], [-18, -9], -18, [12, 8, 4, ['TEST', -18], -4, -8, -12]),
  lufs: scale([-60, 0], [-14, -9], 0, [0, -9, -14, -18, -23, -30, -40, -60]),
  k12: kSystem(12),
  k14: kSystem(14),
  k20: kSystem(20),
};

const PEAK = scale([-60, 0], [-6, -0.1], 0, [0, -3, -6, -12, -18, -24, -36, -48, -60]);

export const meterScale = (kind: MeterKind | null | undefined): MeterScale => (kind && SCALES[kind]) || PEAK;

/** From 0 at the bottom to 1 at the top. */
export const levelPosition = ({ top, bottom }: MeterScale, db: number): number =>
  Math.min(1, Math.max(0, (db - bottom) / (top - bottom)));
