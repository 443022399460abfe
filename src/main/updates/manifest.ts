import type { UpdateInfo } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { fetchOverProxy, isSigned, readUpTo, TooLarge } from '@lumivane/downloads';
import officialKeys from './official-keys.json' with { type: 'json' };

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

const MOST_BYTES = 1024 * 1024;

const readBody = (answer: Response): Promise<Buffer> =>
  readUpTo(MOST_BYTES, answer).catch((error) => {
    throw error instanceof TooLarge ? new Error(tx('更新信息格式不对')) : error;
  });

/**
 * The site's newest release. Where the makers' public keys are known, one of them must have signed it; the signature lies
 * beside it with `.sig`. The site counts the versions that ask.
 */
export async function fetchManifest(
  base: string,
  running: string,
  key: string,
  keys: readonly string[] = officialKeys,
): Promise<Manifest> {
  const search = new URLSearchParams({ t: String(Date.now()), v: running, p: key }).toString();
  const ask = (name: string) => fetchOverProxy(Object.assign(new URL(name, base), { search }), { cache: 'no-store' });
  const failed = ({ status }: Response) => new Error(tx('检查更新失败（{status}）', { status }));
  const answer = await ask('latest.json');
  if (!answer.ok) throw failed(answer);
  const content = await readBody(answer);
  if (keys.length > 0) {
    const signature = await ask('latest.json.sig');
    if (!signature.ok && signature.status !== 404) throw failed(signature);
    if (!isSigned(content, String(await readBody(signature)), keys))
      throw new Error(tx('更新信息没有制作者的有效签名，所以不采用'));
  }
  const manifest = parseJson(new TextDecoder().decode(content));
  if (!isRecord(manifest) || typeof manifest.version !== 'string' || !isRecord(manifest.files)) {
    throw new Error(tx('更新信息格式不对'));
  }
  return manifest as unknown as Manifest;
}

/** The release to install. A signed one must be newer than the running one, since old releases keep their signatures. */
export async function fetchUpdate(
  base: string,
  running: string,
  key: string,
  keys: readonly string[] = officialKeys,
): Promise<Manifest> {
  const manifest = await fetchManifest(base, running, key, keys);
  if (keys.length > 0 && !isNewer(manifest.version, running))
    throw new Error(tx('网站上的版本 {v} 不比现在的新，所以没有安装', { v: manifest.version }));
  return manifest;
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
