import { existsSync, readFileSync } from 'node:fs';

interface Release {
  version: string;
  /** The product's site, whose folder `download` holds the manifest and the installers. */
  homepage?: string;
}

export const manifestAddress = new URL('../../../package.json', import.meta.url);

const read = (): Release => JSON.parse(readFileSync(manifestAddress, 'utf8'));

export const { version, homepage } = read();

/** The version that lies in this one's place and runs at the next start: the system's package manager may bring another. */
export function installedVersion(): string {
  try {
    return read().version;
  } catch {
    return version;
  }
}

/** Whether the application still lies on the disk, which it can outlive. */
export const isInstalled = (): boolean => existsSync(manifestAddress);
