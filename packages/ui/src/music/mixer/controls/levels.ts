import { clamp } from '../../state/index.ts';

/** What faders and sends reach, in dB. The lowest is silence. */
export const LEVEL = { min: -200, max: 12 };
/** At or below this nothing is heard. */
const SILENT_DB = -144;
/** Where a step leads from silence. */
const FIRST_STEP_DB = -60;

/** The way of a fader: most of it for the levels that are mixed with. */
const CURVE: readonly (readonly [position: number, db: number])[] = [
  [0, SILENT_DB],
  [0.04, -60],
  [0.16, -40],
  [0.38, -20],
  [0.56, -10],
  [0.76, 0],
  [0.88, 6],
  [1, 12],
];

function along(from: 0 | 1, value: number): number {
  const to = from === 0 ? 1 : 0;
  const next = CURVE.findIndex((point) => point[from] >= value);
  if (next <= 0) return CURVE.at(next)![to];
  const before = CURVE[next - 1];
  const after = CURVE[next];
  const share = (value - before[from]) / (after[from] - before[from]);
  return before[to] + (after[to] - before[to]) * share;
}

export const positionOfDb = (db: number): number => clamp(along(1, db), 0, 1);

export function dbOfPosition(position: number): number {
  const db = along(0, clamp(position, 0, 1));
  return db <= SILENT_DB ? LEVEL.min : db;
}

export const formatDb = (db: number): string => {
  if (db <= SILENT_DB) return '−∞';
  const rounded = Math.round(db * 10) / 10;
  return rounded < 0 ? `−${Math.abs(rounded).toFixed(1)}` : `${rounded > 0 ? '+' : ''}${rounded.toFixed(1)}`;
};

/** A level as somebody types it; undefined when it is none. */
export function readDb(text: string): number | undefined {
  const typed = text
    .trim()
    .replace(/\s*dB$/i, '')
    .replace('−', '-')
    .replace(',', '.');
  if (/^-(∞|inf)/i.test(typed)) return LEVEL.min;
  const db = Number(typed);
  return typed === '' || !Number.isFinite(db) ? undefined : clamp(db, LEVEL.min, LEVEL.max);
}

export function steppedDb(db: number, step: number): number {
  const next = db <= SILENT_DB ? FIRST_STEP_DB + step : db + step;
  return Math.round(clamp(next, LEVEL.min, LEVEL.max) * 10) / 10;
}

const SMALL: Record<string, number> = { ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1 };
const LARGE: Record<string, number> = { PageUp: 1, PageDown: -1 };

interface KeyPress {
  key: string;
  shiftKey: boolean;
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
}

/** How far a key moves a slider, of its small and large steps; 0 for any other key. */
export function keyStep(
  { key, shiftKey, altKey, ctrlKey, metaKey }: KeyPress,
  { small, large }: { small: number; large: number },
): number {
  if (altKey || ctrlKey || metaKey) return 0;
  if (key in LARGE) return LARGE[key] * large;
  return (SMALL[key] ?? 0) * (shiftKey ? large : small);
}
