import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { tx } from '@lumivane/core/i18n';
import { decodeAddress } from '@lumivane/core/text';
import { BrokenDownload, fetchPart, type Part, type Wanted } from './fetch-part.ts';
import { fileFor, type InstallerFile, type Manifest } from './manifest.ts';

const ATTEMPTS = 4;
const REPORT_EVERY = 150;

export type Progress = (received: number, total: number) => void;

export interface DownloadPorts {
  /** Where installers are put; emptied before each download. */
  folder: string;
  key: string;
  manifest(): Promise<Manifest>;
  base(): string;
  wait(milliseconds: number): Promise<unknown>;
}

/** Where an installer is fetched, and the name that its file gets here. */
export function downloadTarget(installer: string, base: string): { address: string; name: string } {
  const address = new URL(installer, base);
  const name = decodeAddress(address.pathname.slice(address.pathname.lastIndexOf('/') + 1))
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  // Tells the site's own visitors from the application.
  address.searchParams.set('from', 'app');
  return { address: address.href, name: name || 'update.bin' };
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}

/** Progress as often as anybody can see it. */
function sparingly(report: Progress, total: number): (received: number) => void {
  let last = 0;
  return (received) => {
    if (performance.now() - last < REPORT_EVERY) return;
    last = performance.now();
    report(received, total);
  };
}

export function createDownloads({ folder, key, manifest, base, wait }: DownloadPorts) {
  let verified: { file: string; version: string } | null = null;
  const tidy = () => rm(folder, { recursive: true, force: true }).catch(() => {});

  /** Goes on after broken connections with what is there already. */
  async function fetchWhole(wanted: Wanted, received: (bytes: number) => void): Promise<void> {
    let part: Part = { bytes: 0, etag: null };
    for (let attempt = 1; ; attempt++) {
      try {
        part = await fetchPart(wanted, part, received);
        if (part.bytes === wanted.size) return;
        throw new BrokenDownload(`${part.bytes}/${wanted.size}`, part);
      } catch (error) {
        if (!(error instanceof BrokenDownload) || !error.rest || attempt === ATTEMPTS) throw error;
        part = error.rest;
        await wait(1000 * 2 ** (attempt - 1));
      }
    }
  }

  async function fetchVerified({ url, size, sha256 }: InstallerFile, report: Progress): Promise<string> {
    await tidy();
    await mkdir(folder, { recursive: true }).catch((error) => {
      throw new BrokenDownload(error.code, null);
    });
    const { address, name } = downloadTarget(url, base());
    const file = join(folder, name);
    await fetchWhole({ address, file, size }, sparingly(report, size));
    report(size, size);
    if ((await digestOf(file)) !== String(sha256).toLowerCase()) throw new Error(tx('下载的文件校验不通过，请重试'));
    return file;
  }

  /** Fetches the newest installer for this computer; gives its file once its digest agrees with the published one. */
  return async function download(report: Progress): Promise<string> {
    // Asked for anew, since a release may have replaced the installer under the same name.
    const latest = await manifest();
    const installer = fileFor(latest, key);
    if (!installer) throw new Error(tx('没有适合这台电脑的安装包'));
    if (verified?.version === latest.version && existsSync(verified.file)) return verified.file;
    try {
      const file = await fetchVerified(installer, report);
      verified = { file, version: latest.version };
      return file;
    } catch (error) {
      await tidy();
      throw error;
    }
  };
}
