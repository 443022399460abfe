// Where Pi lies: among the installed packages, or in a pack that an installed application downloads.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { findPackageJSON } from 'node:module';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { mt } from '@lumivane/core/i18n';
import { fetchOverProxy, moveIntoPlace } from '@lumivane/downloads';
import { getFolder, isPackaged, windowsProgram } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { baseAddress } from '../updates/index.ts';

export interface PiPack {
  file: string;
  size: number;
  sha256: string;
}

const AGENT = '@earendil-works/pi-coding-agent';
const OWN_FOLDER = fileURLToPath(new URL('../../../native/pi', import.meta.url));
const isWindows = process.platform === 'win32';

/** An installed application has either Pi itself or the pack's table. */
const usesPack = () => Boolean(process.env.KQ_PI_DOWNLOAD || (isPackaged() && packHere()));
const packsFolder = () => join(getFolder('userData'), 'pi-runtime');
const folderOf = (base: string, { sha256 }: PiPack) => join(base, sha256.slice(0, 16));

/** `npm run pi-pack` writes the table. */
function packHere(): PiPack | undefined {
  const table = join(OWN_FOLDER, 'piRuntime.json');
  return existsSync(table) ? JSON.parse(readFileSync(table, 'utf8'))[`${process.platform}-${process.arch}`] : undefined;
}

export const root = (): string => (usesPack() ? folderOf(packsFolder(), packHere()!) : OWN_FOLDER);

export const agentPackage = (): string =>
  usesPack() ? join(root(), 'node_modules', AGENT) : dirname(findPackageJSON(AGENT, join(OWN_FOLDER, 'bridge.ts'))!);

/** What a sandbox must let Pi read: its packages, and Node. */
export const stormReads = (): [packages: string, node: string] => [
  usesPack() ? root() : join(agentPackage(), '..', '..'),
  dirname(realpathSync(process.execPath)),
];

export const cli = (): string => join(agentPackage(), 'dist', 'bundle', 'cli.js');

export function proInstalled(): boolean {
  try {
    return existsSync(cli());
  } catch {
    return false;
  }
}

export const proAvailable = (): boolean => (usesPack() ? packHere() !== undefined : proInstalled());

export const proMissing = (): string =>
  mt('这台电脑上没有 Dudor 内核', 'The Dudor engine is not available on this computer');

async function download(url: string, pack: PiPack, archive: string, onProgress: (percent: number) => void) {
  const reply = await fetchOverProxy(url);
  if (!reply.ok || !reply.body) throw new Error(`HTTP ${reply.status}`);
  const digest = createHash('sha256');
  let received = 0;
  await using file = await open(archive, 'w');
  for await (const chunk of reply.body) {
    await file.writeFile(chunk);
    digest.update(chunk);
    received += chunk.length;
    onProgress(Math.min(99, Math.floor((received / pack.size) * 100)));
  }
  if (digest.digest('hex') !== pack.sha256) throw new Error('checksum mismatch');
}

/** A pack reaches its folder only whole, and with the digest that the application names. */
export async function installRuntime(url: string, pack: PiPack, base: string, onProgress: (percent: number) => void) {
  const folder = folderOf(base, pack);
  if (existsSync(join(folder, 'package.json'))) return folder;
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  const work = `${folder}.tmp`;
  await remove(work);
  await mkdir(work, { recursive: true });
  try {
    const archive = join(work, 'pi.tar.gz');
    await download(url, pack, archive, onProgress);
    // Git's tar would take a drive letter for a host.
    const tar = isWindows ? windowsProgram('tar.exe') : 'tar';
    await promisify(execFile)(tar, ['-xzf', archive, '-C', work], { windowsHide: true });
    if (!existsSync(join(work, 'pi', 'package.json'))) throw new Error('bad package');
    await moveIntoPlace(join(work, 'pi'), folder);
  } finally {
    await remove(work);
  }
  for (const name of await readdir(base)) if (name !== basename(folder)) await remove(join(base, name)).catch(() => {});
  onProgress(100);
  return folder;
}

let installing: Promise<string> | undefined;

export async function proInstall(): Promise<string> {
  if (!proAvailable()) throw new Error(proMissing());
  if (!usesPack()) return root();
  const pack = packHere()!;
  const report = (percent: number) => broadcast('agent:proProgress', percent);
  installing ??= installRuntime(baseAddress() + pack.file, pack, packsFolder(), report).finally(() => {
    installing = undefined;
  });
  return installing;
}
