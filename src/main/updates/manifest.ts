import type { UpdateInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export interface InstallerFile {
  /** Relative to the manifest's folder, or absolute. */
  url: string;
  size: number;
  /** The digest in hexadecimal digits. It alone proves that an installer is the published one. */
  sha256: string;
}

export interface Manifest {
  version: string;
  codename?: string;
  date?: string;
  /** By language. */
  notes?: Record<string, string>;
  /** By the computer's system and processor, such as `win-x64`. */
  files: Record<string, InstallerFile>;
}

const systems: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

export const platformKey = (platform = process.platform, arch: string = process.arch): string =>
  `${systems[platform] ?? 'linux'}-${arch}`;

/** Whether the first version is greater: by its numbers alone, so that `1.2.6-beta` is `1.2.6`. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map((text) => text.split(/[.-]/).map((part) => Number.parseInt(part, 10) || 0));
  const length = Math.max(one!.length, other!.length);
  for (let at = 0; at < length; at++) {
    const difference = (one![at] ?? 0) - (other![at] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** The site's newest release. The site counts the versions that ask. */
export async function fetchManifest(base: string, running: string, key: string): Promise<Manifest> {
  const address = new URL('latest.json', base);
  address.search = new URLSearchParams({ t: String(Date.now()), v: running, p: key }).toString();
  const answer = await fetch(address, { cache: 'no-store' });
  if (!answer.ok) throw new Error(tx('检查更新失败（{status}）', { status: answer.status }));
  const manifest: unknown = await answer.json().catch(() => null);
  if (!isRecord(manifest) || typeof manifest.version !== 'string' || !isRecord(manifest.files)) {
    throw new Error(tx('更新信息格式不对'));
  }
  return manifest as unknown as Manifest;
}

export const fileFor = ({ files }: Manifest, key: string): InstallerFile | undefined =>
  Object.hasOwn(files, key) ? files[key] : undefined;

export function updateInfo(
  manifest: Manifest,
  { running, key, language, canInstall }: { running: string; key: string; language?: string; canInstall: boolean },
): UpdateInfo {
  const file = fileFor(manifest, key);
  const notes = new Map(Object.entries(manifest.notes ?? {}));
  return {
    current: running,
    latest: manifest.version,
    name: manifest.codename,
    newer: file !== undefined && isNewer(manifest.version, running),
    notes: notes.get(language ?? '') ?? notes.get('en') ?? notes.get('zh') ?? [...notes.values()][0],
    size: file?.size,
    date: manifest.date,
    canInstall: file !== undefined && canInstall,
  };
}
