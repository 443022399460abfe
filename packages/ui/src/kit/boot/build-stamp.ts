/** Version and time (UTC) of a build of the interface, such as `0.1.0+202512260754`. */
export const BUILD: string = import.meta.env.LUMIVANE_BUILD ?? '0.0.0+0';

export interface BuildStamp {
  version: [major: number, minor: number, patch: number];
  /** Year to minute as one number, so that later is greater. */
  time: number;
}

export function parseBuild(stamp: unknown): BuildStamp | null {
  const parts = typeof stamp === 'string' ? /^(\d+)\.(\d+)\.(\d+)\+(\d+)$/.exec(stamp) : null;
  if (!parts) return null;
  const [major, minor, patch, time] = parts.slice(1).map(Number) as [number, number, number, number];
  return { version: [major, minor, patch], time };
}

/** Whether a computer's build is too old for this interface: an earlier version, or one that gives no build stamp. */
export function hostOutdated(host: unknown, own: string = BUILD): boolean {
  const [theirs, ours] = [parseBuild(host), parseBuild(own)];
  if (!theirs || !ours) return !theirs;
  const at = ours.version.findIndex((part, index) => part !== theirs.version[index]);
  return at >= 0 && (theirs.version[at] as number) < (ours.version[at] as number);
}
