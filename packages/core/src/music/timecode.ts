/** Frame rates of film and video. Those of NTSC run 0.1 % slower than they are called. */
export const FRAME_RATES = {
  '23.976': { count: 24, ntsc: true },
  '24': { count: 24 },
  '25': { count: 25 },
  '29.97': { count: 30, ntsc: true },
  '29.97df': { count: 30, ntsc: true, drop: true },
  '30': { count: 30 },
} as const satisfies Record<string, { count: number; ntsc?: boolean; drop?: boolean }>;

export type FrameRate = keyof typeof FRAME_RATES;

/** Only 29.97 leaves out numbers to keep to the clock. */
export function frameRateOf(fps: number, dropFrame = false): FrameRate | undefined {
  const name = `${fps}${dropFrame ? 'df' : ''}`;
  return Object.hasOwn(FRAME_RATES, name) ? (name as FrameRate) : undefined;
}

/** The frame that a timecode such as `01:00:00:00` names; null when there is no such time. */
export function frameOfTimecode(text: string, rate: FrameRate): number | null {
  const found = /^([01]\d|2[0-3]):([0-5]\d):([0-5]\d)[:;](\d\d)$/.exec(text);
  if (!found) return null;
  const [hours, minutes, seconds, frames] = found.slice(1).map(Number) as [number, number, number, number];
  const { count, drop = false }: { count: number; drop?: boolean } = FRAME_RATES[rate];
  const isDropped = drop && frames < 2 && seconds === 0 && minutes % 10 !== 0;
  if (frames >= count || isDropped) return null;
  const minute = hours * 60 + minutes;
  return (minute * 60 + seconds) * count + frames - (drop ? 2 * (minute - Math.floor(minute / 10)) : 0);
}
