/*
 * Checks that folder paths come out of a registry export whole, with variables filled in and
 * Chinese letters kept, and on Windows that the real registry decides the documents folder.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { windowsProgram } from '../system-programs/index.ts';
import { getFolder } from './folders.ts';
import { foldersIn } from './shell-folders.ts';

it('reads folders from a registry file, whatever their letters', () => {
  const bytes = [...Buffer.from('%UserProfile%\\OneDrive\\文档\0', 'utf16le')].map((byte) =>
    byte.toString(16).padStart(2, '0'),
  );
  // Twenty bytes are ten UTF-16 characters, `%UserProfi`, so the line break falls inside the
  // variable, and the lines must be joined before the bytes are decoded.
  const text = [
    'Windows Registry Editor Version 5.00\r\n',
    `"Personal"=hex(2):${bytes.slice(0, 20).join(',')},\\`,
    `  ${bytes.slice(20).join(',')}`,
    '"Downloads"="D:\\\\新 的"\r\n',
  ].join('\r\n');
  expect(foldersIn(text, { USERPROFILE: 'C:\\Users\\我' })).toEqual({
    Personal: 'C:\\Users\\我\\OneDrive\\文档',
    Downloads: 'D:\\新 的',
  });
});

it.runIf(process.platform === 'win32')('finds documents where Windows has them', () => {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const moved = join(homedir(), 'OneDrive', '文档');
  const set = (path: string) =>
    execFileSync(windowsProgram('reg.exe'), ['add', key, '/v', 'Personal', '/t', 'REG_EXPAND_SZ', '/d', path, '/f']);
  // `getFolder` passes over a moved folder that doesn't exist and would return the usual one.
  mkdirSync(moved, { recursive: true });
  set('%USERPROFILE%\\OneDrive\\文档');
  // This is the account's real setting, so it is set back even when the test fails.
  onTestFinished(() => void set('%USERPROFILE%\\Documents'));
  expect(getFolder('documents')).toBe(moved);
});
