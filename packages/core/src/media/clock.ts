/** Seconds as a player shows them: 1:05, and 1:01:05 from an hour on. */
export function formatClock(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  const two = (part: number) => String(part).padStart(2, '0');
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(whole % 60)}`;
}

/** The seconds of a time such as 01:02:03,500 or 02:03.5; NaN for anything else. */
export function parseClock(text: string): number {
  const [whole, hours = 0, minutes, seconds, fraction = 0] =
    /^(?:(\d+):)?(\d+):(\d{1,2})(?:[.,](\d+))?$/.exec(text.trim()) ?? [];
  return whole ? Number(hours) * 3600 + Number(minutes) * 60 + Number(`${seconds}.${fraction}`) : Number.NaN;
}
