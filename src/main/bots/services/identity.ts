import { execFile } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { windowsProgram } from '@lumivane/runtime';
import { hostSettingsOf, updateJson } from '../store/index.ts';

const run = promisify(execFile);
const HOST_ID = /^[\w-]{8,64}$/;

async function fromProgram(program: string, args: string[], pattern: RegExp): Promise<string | null> {
  try {
    const { stdout } = await run(program, args, { timeout: 5000, windowsHide: true });
    return pattern.exec(stdout)?.[1] ?? null;
  } catch {
    return null;
  }
}

async function hardwareId(): Promise<string | null> {
  const given = process.env.KQ_BOT_HWID?.trim();
  if (given) return given;
  if (process.platform === 'darwin')
    return fromProgram('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice'], /"IOPlatformUUID"\s*=\s*"([^"]+)"/);
  if (process.platform === 'win32') {
    const query = ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid', '/reg:64'];
    return fromProgram(windowsProgram('reg.exe'), query, /MachineGuid\s+REG_SZ\s+(\S+)/i);
  }
  for (const file of ['/etc/machine-id', '/var/lib/dbus/machine-id']) {
    const id = (await readFile(file, 'utf8').catch(() => '')).trim();
    if (id) return id;
  }
  return null;
}

export interface HostIdentity {
  id: string;
  name: string;
  /** The data folder came from another computer, which goes on running the bots. */
  copied: boolean;
}

/** Who this computer is to the bots of a library. One failed look at the hardware never changes it. */
export async function hostIdentity(folder: string, name: string): Promise<HostIdentity> {
  const hardware = await hardwareId();
  const hash = hardware ? createHash('sha256').update(hardware).digest('hex') : '';
  let copied = false;
  const stored = await updateJson(join(folder, 'host.json'), (old) => {
    const { hostId, hwHash, settings } = (old ?? {}) as Record<string, unknown>;
    const known = typeof hostId === 'string' && HOST_ID.test(hostId) ? hostId : null;
    const before = typeof hwHash === 'string' ? hwHash : '';
    const own = hostSettingsOf(settings, name);
    if (known && (!before || !hash || before === hash)) return { hostId: known, hwHash: before || hash, settings: own };
    copied = known !== null;
    return { hostId: randomBytes(12).toString('hex'), hwHash: hash, settings: { ...own, name } };
  });
  return { id: stored.hostId, name: stored.settings.name, copied };
}
