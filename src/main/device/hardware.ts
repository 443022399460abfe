/*
 * Looks up an id of the computer where its system keeps one: an environment value first, then a
 * system program on macOS and Windows, and files elsewhere.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { windowsProgram } from '@lumivane/runtime';

const run = promisify(execFile);

/**
 * Gives the pattern's first group; a program that is missing, fails or takes over five seconds
 * gives null instead of an error.
 */
async function fromProgram(program: string, args: string[], pattern: RegExp): Promise<string | null> {
  try {
    const { stdout } = await run(program, args, { timeout: 5000, windowsHide: true });
    return pattern.exec(stdout)?.[1] ?? null;
  } catch {
    return null;
  }
}

/** What tells this computer from others; null when it can't be found out. */
export async function hardwareId(): Promise<string | null> {
  const given = process.env.KQ_BOT_HWID?.trim();
  if (given) return given;
  if (process.platform === 'darwin')
    return fromProgram('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'], /"IOPlatformUUID"\s*=\s*"([^"]+)"/);
  if (process.platform === 'win32') {
    const query = ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid', '/reg:64'];
    return fromProgram(windowsProgram('reg.exe'), query, /MachineGuid\s+REG_SZ\s+(\S+)/i);
  }
  // An unreadable file counts as empty, so the second is tried.
  for (const file of ['/etc/machine-id', '/var/lib/dbus/machine-id']) {
    const id = (await readFile(file, 'utf8').catch(() => '')).trim();
    if (id) return id;
  }
  return null;
}
