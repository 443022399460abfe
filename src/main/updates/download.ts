import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { decodeAddress } from '@lumivane/core/text';
import { Damaged, discardPart, fetchVerified, HttpFailure, isOfDisk, reasonOf } from '@lumivane/downloads';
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
  /** Before the second try; the next ones wait twice as long each. */
  pause?: number;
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

/** Progress as often as anybody can see it. */
function sparingly(report: Progress, total: number): (received: number) => void {
  let last = 0;
  return (received) => {
    if (performance.now() - last < REPORT_EVERY) return;
    last = performance.now();
    report(received, total);
  };
}

export function createDownloads({ folder, key, manifest, base, pause = 1000 }: DownloadPorts) {
  let verified: { file: string; version: string } | null = null;
  const tidy = () => rm(folder, { recursive: true, force: true }).catch(() => {});

  async function fetchInstaller({ url, size, sha256 }: InstallerFile, report: Progress): Promise<string> {
    const { address, name } = downloadTarget(url, base());
    const file = join(folder, name);
    await tidy();
    await mkdir(folder, { recursive: true });
    await fetchVerified({
      file,
      urls: [address],
      size,
      sha256: String(sha256),
      tries: ATTEMPTS,
      pause: (failed) => pause * 2 ** (failed - 1),
      async isLasting(error) {
        if (!(error instanceof HttpFailure)) return error instanceof Damaged || isOfDisk(error);
        // A site that has refused once may have another installer afterwards.
        await discardPart(file);
        return [403, 404].includes(error.status);
      },
      onBytes: sparingly(report, size),
    });
    report(size, size);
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
      const file = await fetchInstaller(installer, report);
      verified = { file, version: latest.version };
      return file;
    } catch (error) {
      await tidy();
      if (error instanceof Damaged) throw new Error(tx('下载的文件校验不通过，请重试'));
      const status = error instanceof HttpFailure ? error.status : reasonOf(error);
      throw new Error(tx('下载失败（{status}）', { status }));
    }
  };
}
