import type { FlowPattern as Pattern, Texts } from '@lumivane/core/music';

/** How far syllables leave the grid, in ticks but for `swing`, the share by which every second slot comes late. */
export interface Groove {
  swing: number;
  pocket: number;
  jitter: number;
  /** By which stressed syllables come late. */
  drag: number;
}

export interface FlowPattern extends Pattern {
  groove: Partial<Groove>;
}

const STRESS: Record<string, number> = { x: 0, r: 0, m: 1, X: 2, R: 2 };

/** Reads bars of `.` for silence, `x`, `m` and `X` for syllables by their stress, `r` and `R` for rolls, `,` for breaths. */
function pattern(
  id: string,
  name: Texts,
  bars: string[],
  { grid = '16th', ...groove }: Partial<Groove> & Partial<Pick<FlowPattern, 'grid'>> = {},
): FlowPattern {
  const cells = bars.map((bar) => [...bar.matchAll(/([.xmXrR])(,?)/g)]);
  const slots = cells.map((bar) =>
    bar.flatMap(([, letter], slot) =>
      letter === '.' ? [] : [{ slot, stress: STRESS[letter], roll: letter.toLowerCase() === 'r' }],
    ),
  );
  return {
    id,
    name,
    grid,
    cycleBars: bars.length,
    slotsPerBar: cells[0].length,
    syllablesPerCycle: slots.flat().reduce((sum, { roll }) => sum + (roll ? 2 : 1), 0),
    slots,
    breath: cells.map((bar) => bar.flatMap(([, , comma], slot) => (comma ? [slot] : []))),
    groove,
  };
}

export const FLOW_PATTERNS: readonly FlowPattern[] = [
  pattern('eighths', { zh: '平稳八分', en: 'Steady eighths' }, ['X.x.m.x.X.x.m.x.', 'X.x.m.x.X.x.X,...']),
  pattern('sixteenths', { zh: '连续十六分', en: 'Running sixteenths' }, ['XxxxmxxxXxxxmxx.', 'XxxxmxxxXxmxX,...']),
  pattern('push', { zh: '抢拍', en: 'Ahead of the beat' }, ['X.xx..xX..xx.xX.', '..xx..xX..xxX,...']),
  pattern('offbeat', { zh: '反拍切分', en: 'Off the beat' }, ['..X.x.X...X.x.X.', '..X.x.X.x.X,.....'], { pocket: 12 }),
  pattern('laidback', { zh: '松弛拖拍', en: 'Laid back' }, ['X..xm.x.X..xm.x.', 'X..xm.x.X,.......'], {
    swing: 0.4,
    pocket: 30,
  }),
  pattern('answer', { zh: '一问一答', en: 'Call and answer' }, ['XxmxX,...........', '........XxmxxxX,.']),
  pattern('rolls', { zh: '滚音装饰', en: 'With rolls' }, ['X.xxm.r.X.xxm.r.', 'X.xxR.xxX.x.X,...']),
  pattern('triplets', { zh: '三连音', en: 'Triplets' }, ['XxxmxxXxxmxx', 'XxxmxxX,.....'], { grid: 'triplet' }),
  pattern('triplet-gallop', { zh: '三连音跳跃', en: 'Galloping triplets' }, ['X.xm.xX.xm.x', 'X.xmxxX,.....'], {
    grid: 'triplet',
  }),
];
