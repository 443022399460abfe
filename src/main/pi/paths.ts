import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

const isWindows = process.platform === 'win32';

/** For reading, Pi also tries the spellings that macOS gives to screenshots. */
function readVariant(path: string): string {
  const curly = (name: string) => name.replaceAll("'", '\u2019');
  const decomposed = path.normalize('NFD');
  const variants = [path, path.replace(/ (AM|PM)\./gi, '\u202F$1.'), decomposed, curly(path), curly(decomposed)];
  return variants.find((variant) => existsSync(variant)) ?? path;
}

/** The file that Pi will take a tool's path for. The guard must judge that one, not what the path looks like. */
export function piPath(given: string, cwd: string, isRead = false): string {
  let path = given.replace(/[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g, ' ').replace(/^@/, '');
  if (isWindows) path = path.replace(/^\/(?:mnt\/|cygdrive\/)?([a-z])(?:\/|$)/i, '$1:/');
  if ((isWindows ? /^~(?:[/\\]|$)/ : /^~(?:\/|$)/).test(path)) path = homedir() + path.slice(1);
  else if (path.startsWith('file://')) path = fileURLToPath(path);
  return isRead ? readVariant(resolve(cwd, path)) : resolve(cwd, path);
}
