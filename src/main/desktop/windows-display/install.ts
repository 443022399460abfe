/*
 * Gets the driver package that fits the machine, checks its digest and has an elevated script
 * install it, then waits until the driver answers on its pipe. The cheap questions come first: an
 * installed driver or an old one in the way ends the run before any download. The package stays in
 * memory until its digest matches, and only then is a temporary folder made for it and the script.
 * The launcher's answer and the script's log together give the result. The outermost function owns
 * that folder and turns whatever is thrown into a failure result.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { type PnpDevice, vddOld } from './devices.ts';
import { ARCH_PS, installScript, launcherScript, parseInstallResult } from './install-scripts.ts';
import { pingPipe } from './pipe.ts';
import { errText, oldDriverText } from './texts.ts';

const HOST = 'https://github.com/VirtualDrivers/Virtual-Display-Driver/releases';
const TAG = '25.7.23';
const RELEASE_PAGE = `${HOST}/tag/${TAG}`;
const ARCH_MS = 30_000;
const DOWNLOAD_MS = 90_000;
const LARGEST = 16 * 1024 * 1024;
/** The user may take a while over the questions of Windows. */
const INSTALL_MS = 15 * 60_000;
/**
 * Each miss is followed by a second's sleep, so a driver that does not come up is waited for at
 * least 15 seconds, longer when the pings themselves time out.
 */
const PINGS = 15;

export interface VddPackage {
  url: string;
  sha256: string;
}

const VDD_RELEASE: Record<string, { file: string; sha256: string }> = {
  AMD64: {
    file: 'VirtualDisplayDriver-x86.Driver.Only.zip',
    sha256: 'e24210692b442b39af763536330ce78b423f19342b7a7792c26de3944e418b3a',
  },
  ARM64: {
    file: 'VirtualDisplayDriver-ARM64.Driver.Only.zip',
    sha256: 'dcd487161469c726bab60f174a7e7f70ee02afd437cad0d5c0e6755953de5a25',
  },
};

/**
 * The script's output is trimmed and put in upper case, so "amd64\r\n" finds AMD64. An
 * architecture that is not listed gives undefined, which the caller reports with its name.
 */
export function vddPackage(arch: string): VddPackage | undefined {
  const name = arch.trim().toUpperCase();
  const found = Object.hasOwn(VDD_RELEASE, name) ? VDD_RELEASE[name] : undefined;
  return found && { url: `${HOST}/download/${TAG}/${found.file}`, sha256: found.sha256 };
}

export interface InstallPorts {
  /** The driver's. */
  pipe: string;
  /** Runs a PowerShell script and gives its output. */
  ps(script: string, timeoutMs?: number): Promise<string>;
  fetch?: typeof fetch;
  tmpdir: string;
  /** Where the system's own logs are, which only administrators write. */
  logs: string;
  sleep(ms: number): Promise<unknown>;
  pkg?(arch: string): VddPackage | undefined;
}

interface Driver {
  status(): Promise<{ driver: string; error?: string }>;
  recentDevices(): Promise<PnpDevice[]>;
  /**
   * Handed over as a bare callback, so an implementation must not rely on `this`.
   */
  forgetDevices(): void;
}

const sha256Of = (data: string | Uint8Array) => createHash('sha256').update(data).digest('hex');

async function download(url: string, get: typeof fetch): Promise<Buffer> {
  // The signal covers reading the body as well as waiting for the headers.
  const response = await get(url, { signal: AbortSignal.timeout(DOWNLOAD_MS) });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const parts: Uint8Array[] = [];
  let size = 0;
  // Bytes are counted as they arrive, so an oversized body is dropped midway without trusting a
  // length header. A missing body gives an empty buffer, which then fails the digest check.
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > LARGEST) throw new Error('too large');
    parts.push(part);
  }
  return Buffer.concat(parts);
}

const failure = (v0: string) => ({ ok: false, error: tx('装虚拟屏驱动失败：{v0}', { v0 }) });
/** What kept a request from being sent stands in its cause. */
const fetchError = (error: Error) => errText(error.cause instanceof Error ? error.cause : error);

type Installed = { ok: boolean; error?: string };

async function install(ports: InstallPorts, driver: Driver, folder: () => Promise<string>): Promise<Installed> {
  const { ps, pipe, sleep, pkg = vddPackage } = ports;
  const before = await driver.status();
  // A driver that is installed but reports an error goes on, and the script then handles its
  // existing device.
  if (before.driver === 'installed' && !before.error) return { ok: true };
  // A failed device query counts as no old driver here. The elevated script looks again and
  // reports one with RESULT OLD.
  if (vddOld(await driver.recentDevices().catch(() => [])).length > 0) return { ok: false, error: oldDriverText() };
  const arch = (await ps(ARCH_PS, ARCH_MS)).trim();
  const wanted = pkg(arch);
  if (!wanted) return { ok: false, error: tx('虚拟屏驱动没有这台电脑（{v0}）能用的版本', { v0: arch || '?' }) };

  let zip: Buffer;
  try {
    zip = await download(wanted.url, ports.fetch ?? fetch);
  } catch (error) {
    const values = { v0: fetchError(error as Error), v1: RELEASE_PAGE };
    return { ok: false, error: tx('下载虚拟屏驱动失败（{v0}），可以到 {v1} 手动安装', values) };
  }
  if (sha256Of(zip) !== wanted.sha256.toLowerCase())
    return { ok: false, error: tx('下载的虚拟屏驱动校验不对，没有安装') };

  const own = await folder();
  const place = join(own, 'install.ps1');
  // The folder's random suffix also makes the log's name differ from run to run: a folder
  // jx-vdd-a1B2c3 gives jx-vdd-a1B2c3.log.
  const log = `${basename(own)}.log`;
  // Windows PowerShell reads a file without this mark in the system's code page.
  const script = `\ufeff${installScript(join(own, 'vdd.zip'), wanted.sha256, log)}`;
  await writeFile(join(own, 'vdd.zip'), zip);
  await writeFile(place, script);
  // Hashing a string and writing it both use UTF-8, so this digest, byte order mark included, is
  // the one the elevated command computes from the file. The devices are forgotten even when the
  // launcher fails, since the script may have changed them by then.
  const answer = await ps(launcherScript(place, sha256Of(script)), INSTALL_MS).finally(driver.forgetDevices);
  // A log that was never written reads as empty, and the result then rests on the launcher's
  // answer alone, such as "exit 1".
  const told = await readFile(join(ports.logs, log), 'utf8').catch(() => '');
  await rm(join(ports.logs, log), { force: true }).catch(() => {});
  const result = parseInstallResult(answer, told);
  if (!result.ok) {
    if (result.cancelled) return { ok: false, error: tx('没有允许管理员权限，虚拟屏驱动没有装') };
    return result.old ? { ok: false, error: oldDriverText() } : failure(result.error);
  }
  for (let attempt = 0; attempt < PINGS; attempt++) {
    if (await pingPipe(pipe)) return { ok: true };
    await sleep(1000);
  }
  const late = result.reboot
    ? tx('虚拟屏驱动装好了，重启电脑后才能用')
    : tx('虚拟屏驱动装上了，但还没运行起来：重启电脑后再试');
  return { ok: false, error: late };
}

/** Downloads the driver, checks it and has Windows install it, for which the user is asked once. It never fails. */
export async function installDriver(ports: InstallPorts, driver: Driver): Promise<Installed> {
  let folder: string | undefined;
  // The folder is noted only once it exists, so a run that ended earlier leaves nothing to remove.
  const makeFolder = async () => (folder = await mkdtemp(join(ports.tmpdir, 'jx-vdd-')));
  try {
    return await install(ports, driver, makeFolder);
  } catch (error) {
    return failure(errText(error));
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
