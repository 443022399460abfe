import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';

const LIMIT = 12_000;
const NO_RIGHT = 77;
const SCRIPT = `const fs = require('node:fs');
try {
  const path = fs.realpathSync.native(process.argv[1]);
  fs.opendirSync(path).closeSync();
  process.stdout.write(path);
} catch ({ code }) {
  process.exitCode = code === 'EPERM' || code === 'EACCES' ? ${NO_RIGHT} : 1;
}`;

const running = new Map<string, Promise<void>>();

function probe(folder: string, isProjectRoot: (path: string) => boolean, limit: number): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const env = process.env.SystemRoot ? { SystemRoot: process.env.SystemRoot } : {};
  const options = { env, windowsHide: true };
  const child = execFile(process.execPath, ['-e', SCRIPT, '--', folder], options, (error, path) => {
    clearTimeout(timer);
    if (!error && isProjectRoot(path)) resolve();
    else if (error?.code === NO_RIGHT)
      reject(new Error(tx('Lumivane 没有读取这个工程目录的权限。请在电脑上允许访问，或选择其他工程。')));
    else reject(new Error(tx('Corvash 工程目录不可用')));
  });
  // One that hangs inside the system ends only when that lets it go.
  const timer = setTimeout(() => {
    child.kill('SIGKILL');
    reject(new Error(tx('电脑尚未打开工程目录。请检查电脑上的文件夹权限，或选择其他可访问的工程。')));
  }, limit);
  return promise;
}

/**
 * Throws unless a project's folder can be opened. Where the system asks the user first, or a network drive is gone, that
 * can block for good, so another process tries it.
 */
export function checkWorkspace(
  project: string,
  isProjectRoot: (path: string) => boolean,
  limit = LIMIT,
): Promise<void> {
  const folder = resolve(project);
  const known = running.get(folder);
  if (known) return known;
  const checked = probe(folder, isProjectRoot, limit).finally(() => running.delete(folder));
  running.set(folder, checked);
  return checked;
}
