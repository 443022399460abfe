import { dirname } from 'node:path';

const MOST = 64;

/** Which folders each phone has looked at in its folder picker: only there may it begin to work. */
export function createBrowsed() {
  const byDevice = new Map<string, string[]>();
  return {
    note(device: string, folder: string): void {
      const others = (byDevice.get(device) ?? []).filter((known) => known !== folder);
      byDevice.set(device, [...others, folder].slice(-MOST));
    },
    has: (device: string, folder: string): boolean =>
      [folder, dirname(folder)].some((place) => byDevice.get(device)?.includes(place)),
  };
}
