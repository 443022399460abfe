import { createHash, randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { hardwareId } from '../../device/index.ts';
import { hostSettingsOf, readJson, updateJson } from '../store/index.ts';

const HOST_ID = /^[\w-]{8,64}$/;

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
  const file = join(folder, 'host.json');
  // With its id a damaged file would take away all bots, which then count as another computer's.
  const copy = join(folder, 'host-id.json');
  const spare = existsSync(file) ? await readJson(copy) : null;
  const stored = await updateJson(file, (old) => {
    const { hostId, hwHash, settings } = (old ?? spare ?? {}) as Record<string, unknown>;
    const known = typeof hostId === 'string' && HOST_ID.test(hostId) ? hostId : null;
    const before = typeof hwHash === 'string' ? hwHash : '';
    const own = hostSettingsOf(settings, name);
    if (known && (!before || !hash || before === hash)) return { hostId: known, hwHash: before || hash, settings: own };
    copied = known !== null;
    return { hostId: randomBytes(12).toString('hex'), hwHash: hash, settings: { ...own, name } };
  });
  const { hostId, hwHash } = stored;
  await updateJson(copy, () => ({ hostId, hwHash })).catch(() => {});
  return { id: hostId, name: stored.settings.name, copied };
}
