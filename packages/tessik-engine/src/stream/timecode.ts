import { FRAME_RATES, type FrameRate } from '@lumivane/core/music';

/** Drop-frame timecode leaves out two numbers each minute but every tenth, and so keeps to the clock. */
function withoutDropped(frame: number): number {
  const tenMinutes = 17_982;
  const minute = 1798;
  const rest = frame % tenMinutes;
  const dropped =
    Math.floor(frame / tenMinutes) * 18 + (rest < 1800 ? 0 : 2 * (1 + Math.floor((rest - 1800) / minute)));
  return frame + dropped;
}

/** A moment as `HH:MM:SS:FF`; with `;` before the frames where some are dropped. */
export function timecode(seconds: number, rate: FrameRate): string {
  const { count, ntsc = false, drop = false }: { count: number; ntsc?: boolean; drop?: boolean } = FRAME_RATES[rate];
  // A moment that is meant to be the start of a frame isn't the end of the one before.
  const passed = Math.floor((Math.max(0, seconds) * count) / (ntsc ? 1.001 : 1) + 1e-6);
  const frame = drop ? withoutDropped(passed) : passed;
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const whole = Math.floor(frame / count);
  const clock = [whole / 3600, (whole / 60) % 60, whole % 60].map(two).join(':');
  return `${clock}${drop ? ';' : ':'}${two(frame % count)}`;
}
