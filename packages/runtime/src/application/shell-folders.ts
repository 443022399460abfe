import { execFile, execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { windowsProgram } from '../system-programs/index.ts';

const KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';

type Folders = Record<string, string>;

/** The values of a registry file, in which a text with variables stands as its bytes. */
export function foldersIn(text: string, env: NodeJS.ProcessEnv = process.env): Folders {
  const variable = (name: string) =>
    Object.entries(env).find(([key]) => key.toUpperCase() === name.toUpperCase())?.[1] ?? '';
  const entries = text.replace(/\\\r?\n\s*/g, '').matchAll(/^"(.+?)"=(?:hex\(2\):([\da-f,]+)|"(.*)")\r?$/gim);
  return Object.fromEntries(
    Array.from(entries, ([, name = '', bytes, plain = '']) => {
      const path = bytes
        ? Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0+$/, '')
        : plain.replaceAll('\\\\', '\\');
      return [name, path.replace(/%([^%]+)%/g, (_, name) => variable(name))];
    }),
  );
}

/** What `reg` prints is in an old code page, but a file of its own holds all letters. */
function exporting() {
  // Imported by its name, this module would hold up every start.
  const { randomUUID } = process.getBuiltinModule('node:crypto');
  const file = join(tmpdir(), `folders-${randomUUID()}.reg`);
  const read = () => {
    const folders = foldersIn(readFileSync(file, 'utf16le'));
    rmSync(file, { force: true });
    return folders;
  };
  return { read, args: ['export', KEY, file, '/y'] };
}

let known: Folders | undefined;

/** Asked while others start, so that hardly anybody has to wait. */
function askEarly(): void {
  const { read, args } = exporting();
  execFile(windowsProgram('reg.exe'), args, { windowsHide: true }, (error) => {
    try {
      if (!error) known = read();
    } catch {
      // A virus scanner may hold the new file; then whoever needs a folder asks once more.
    }
  });
}

function askNow(): Folders {
  const { read, args } = exporting();
  try {
    execFileSync(windowsProgram('reg.exe'), args, { windowsHide: true, stdio: 'ignore' });
    return read();
  } catch {
    return {};
  }
}

if (process.platform === 'win32') askEarly();

/** Where Windows has one of the user's folders, which OneDrive and the user can move. */
export function shellFolder(name: string): string | undefined {
  known ??= askNow();
  return known[name];
}
