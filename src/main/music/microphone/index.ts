import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { MicStatus } from '@lumivane/core/channels';
import { windowsProgram } from '@lumivane/runtime';

const STATES = ['granted', 'denied', 'restricted', 'not-determined'] as const;

export interface MicDeps {
  platform: string;
  env: Record<string, string | undefined>;
  /** What the system says of this program's right to the microphone. */
  query(): Promise<string>;
  /** Lets the system ask the user. */
  request(): Promise<boolean>;
  open(address: string): unknown;
}

export const MIC_SETTINGS_URL: Record<string, string> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  win32: 'ms-settings:privacy-microphone',
};

const STORE =
  'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\microphone\\NonPackaged';

/**
 * Windows keeps the answer for all programs that don't come from its store. A plain process on macOS can't learn it:
 * there the system asks by itself when the first recording begins.
 */
export async function systemMicStatus(): Promise<string> {
  if (process.platform !== 'win32') return 'unknown';
  const { stdout } = await promisify(execFile)(windowsProgram('reg.exe'), ['query', STORE, '/v', 'Value'], {
    timeout: 5000,
    windowsHide: true,
  });
  const value = /Value\s+REG_SZ\s+(\S+)/i.exec(stdout)?.[1];
  return { Allow: 'granted', Deny: 'denied', Prompt: 'not-determined' }[value ?? ''] ?? 'unknown';
}

export function createMicrophone({ platform, env, query, request, open }: MicDeps) {
  const isSimulated = () => env.KQ_MUSIC_NULL_AUDIO === '1';

  async function micStatus(): Promise<MicStatus> {
    if (isSimulated()) return { status: 'granted', simulated: true };
    if (!MIC_SETTINGS_URL[platform]) return { status: 'unknown' };
    const said = await query().catch(() => 'unknown');
    return { status: STATES.find((state) => state === said) ?? 'unknown' };
  }

  /** Only macOS asks, and only once. */
  async function micAsk(): Promise<MicStatus> {
    const current = await micStatus();
    if (current.simulated || current.status !== 'not-determined' || platform !== 'darwin') return current;
    await request().catch(() => false);
    return micStatus();
  }

  function micSettings(): void {
    const address = MIC_SETTINGS_URL[platform];
    if (address && !isSimulated()) open(address);
  }

  return { micStatus, micAsk, micSettings };
}
