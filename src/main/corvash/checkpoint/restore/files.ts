// The single steps by which a restore changes the project, none of which can reach outside it.
import { mkdir, open, rename, rm, rmdir, symlink, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { patiently } from '../../../regular-files/index.ts';
import { isInside, realOf } from '../../../workspace/index.ts';
import { skipPath } from '../../protected/index.ts';
import { blobIdOf } from '../snapshots/blob-id.ts';
import { infoOf } from '../snapshots/temp-index.ts';
import type { DiffEntry } from './diff.ts';

export const LINK = '120000';
const EXECUTABLE = '100755';
const MAX_NAME_BYTES = 255;

const leavesProject = (path: string) => new Error(tx('路径跑出了项目：{p}', { p: path.slice(0, 80) }));

/** The absolute path to write. Its last part may be a link, which is then replaced and not followed. */
export function safeJoin(real: string, path: string): string {
  const p = path.slice(0, 80);
  if (!path || /^\/|^[a-z]:|\0/i.test(path) || path.split(/[\\/]/).includes('..')) {
    throw new Error(tx('不安全的路径：{p}', { p }));
  }
  if (skipPath(path)) throw new Error(tx('受保护的路径：{p}', { p }));
  const file = join(real, path);
  if (!isInside(realOf(dirname(file)), real)) throw leavesProject(path);
  return file;
}

/** Asked again before each step, because the restore itself makes links. */
async function liesBehindLink(real: string, file: string): Promise<boolean> {
  for (let folder = dirname(file); folder.length > real.length; folder = dirname(folder)) {
    if ((await infoOf(folder))?.isSymbolicLink()) return true;
  }
  return false;
}

/** Throws unless the snapshot that the entry starts from holds what is there now: nothing else has a backup. */
export async function checkUnchanged(file: string, { oldSha }: DiffEntry): Promise<void> {
  const id = await blobIdOf(file, oldSha.length);
  if (id && id !== oldSha) throw new Error(tx('文件在你确认期间又变了，请重新查看改动'));
}

/** Removes a file or link, and the folders that become empty. Tells whether there was one. */
export async function removeFile(real: string, path: string): Promise<boolean> {
  const file = join(real, path);
  const info = await infoOf(file);
  if (!info || info.isDirectory() || (await liesBehindLink(real, file))) return false;
  await patiently(() => unlink(file));
  try {
    for (let folder = dirname(file); folder.length > real.length; folder = dirname(folder)) await rmdir(folder);
  } catch {}
  return true;
}

let counter = 0;

/** Snapshots pass over names with this ending. */
function temporaryName(file: string): string {
  const ending = `.lumivane-tmp-${process.pid}`;
  const fits = Buffer.byteLength(basename(file) + ending) <= MAX_NAME_BYTES;
  return fits ? file + ending : join(dirname(file), `${++counter}${ending}`);
}

/** Whether a file is what a restore of an earlier run left behind when it was killed. */
export const isLeftover = (path: string): boolean =>
  /\.lumivane-tmp-\d+$/.test(path) && !path.endsWith(`-${process.pid}`);

function permissionsOf({ oldMode, newMode }: DiffEntry, current: number | null): number {
  if (current !== null && oldMode === newMode) return current;
  return newMode === EXECUTABLE ? (current ?? 0o644) | 0o111 : (current ?? 0o644) & ~0o111;
}

async function writeNew(file: string, content: Buffer, permissions: number): Promise<void> {
  await using handle = await open(file, 'wx', permissions);
  await handle.writeFile(content);
  // Some disks have no permissions.
  await handle.chmod(permissions).catch(() => {});
  await handle.sync();
}

/** Puts a file or link in place whole, or leaves what was there. */
export async function writeEntry(real: string, entry: DiffEntry, content: Buffer): Promise<void> {
  const { path } = entry;
  const file = join(real, path);
  if (await liesBehindLink(real, file)) throw leavesProject(path);
  await mkdir(dirname(file), { recursive: true });
  const info = await infoOf(file);
  if (info?.isDirectory()) {
    await rmdir(file).catch(() => {
      throw new Error(tx('{path} 现在是个目录，没法还原成文件', { path }));
    });
  }
  const temporary = temporaryName(file);
  // The name can be foreseen, so a link may have been planted there.
  await rm(temporary, { force: true });
  try {
    // Where git may make no links, as on most Windows machines, it keeps them as files that hold the target.
    const isKeptAsFile = entry.oldMode === LINK && info?.isFile();
    if (entry.newMode === LINK && !isKeptAsFile) await symlink(content, temporary);
    else await writeNew(temporary, content, permissionsOf(entry, info?.isFile() ? info.mode & 0o777 : null));
    await patiently(async () => {
      await checkUnchanged(file, entry);
      await rename(temporary, file);
    });
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
