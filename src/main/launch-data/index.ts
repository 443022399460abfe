/** The argument of a launch that shall show no window. */
export const hiddenLaunch = '--background';
export const KEEPALIVE_ENV = 'LUMIVANE_KEEPALIVE';

let byJob = false;

/** Whether launchd has made this launch. */
export const startedByJob = (): boolean => byJob;

/** Whether the launch that tells this shall show no window. */
export const isQuiet = (data: unknown): boolean => Object.keys(data ?? {}).length > 0;

/** What this launch tells the one that holds the data folder. No program that this one starts shall say the same. */
export function launchData(): { keepalive?: 1; quiet?: 1 } {
  byJob = process.env[KEEPALIVE_ENV] === '1';
  delete process.env[KEEPALIVE_ENV];
  if (byJob) return { keepalive: 1 };
  return process.argv.includes(hiddenLaunch) ? { quiet: 1 } : {};
}
