import { Buffer } from 'node:buffer';
import { DEFAULT_DEVICE_PERM, type DevicePerm, isDevicePerm } from '@lumivane/core/device-rights';
import type { Lang } from '@lumivane/core/i18n';
import { type DeviceRights, kdOf } from '@lumivane/core/remote';
import { plainName } from '@lumivane/core/text';
import { EXPIRED_PURGE_MS, idleExpired, TOKEN_IDLE_MS } from '../guards/index.ts';
import type { Device, SettingsFile } from './file.ts';

/** A device that is used all the time is written down as used this often. */
const SAVE_EVERY = 600_000;

/** A stored tier that is none of the three comes from a damaged or edited file, and allows the least. */
export const permOfDevice = ({ perm }: Pick<Device, 'perm'>): DevicePerm => {
  if (perm === undefined) return DEFAULT_DEVICE_PERM;
  return isDevicePerm(perm) ? perm : 'view';
};

/** Signs that take no room make no other name. */
const asSeen = (name: string): string =>
  name
    .normalize('NFKC')
    .replace(/[\p{Default_Ignorable_Code_Point}\p{Cf}\u2800\s]/gu, '')
    .toLowerCase();

/** A name as near to the wished one as the others allow, since people tell devices apart by it alone. */
export function freeName(wished: string, others: readonly Pick<Device, 'name'>[]): string {
  const taken = new Set(others.map(({ name }) => asSeen(String(name))));
  let name = wished;
  for (let count = 2; taken.has(asSeen(name)); count++) name = `${[...wished].slice(0, 36).join('')} ${count}`;
  return name;
}

export const rightsOfDevice = (device: Device): DeviceRights => ({
  perm: permOfDevice(device),
  kvrApprove: device.kvrApprove === true,
});

/** The paired devices: when they were last used, what they may do, and their end. */
export function createDevices({ loadCfg, saveCfg, isReadable }: SettingsFile, now: () => number) {
  const uses = new Map<string, { used: number; written: number }>();

  const find = (id: string): Device | undefined => loadCfg().devices.find((device) => device.id === id);

  const lastUse = ({ id, lastSeen }: Device) => Math.max(lastSeen || 0, uses.get(id)?.used ?? 0);

  /** Changes one device, if it is still paired. */
  function change(id: string, edit: (device: Device) => void): boolean {
    const settings = loadCfg();
    const device = settings.devices.find((other) => other.id === id);
    if (!device) return false;
    edit(device);
    saveCfg(settings);
    return true;
  }

  /** For notes about a device's use: a full disk must not lock anybody out. */
  function note(id: string, edit: (device: Device) => void): void {
    try {
      change(id, edit);
    } catch (error) {
      console.error('remote.json:', error);
    }
  }

  return {
    change,
    /** Gives a device another name, unless nothing of it can be shown. */
    rename(id: string, given: unknown): void {
      const name = plainName(given);
      const others = loadCfg().devices.filter((device) => device.id !== id);
      if (!name) return;
      change(id, (device) => {
        device.name = freeName(name, others);
      });
    },
    find,
    isExpired: (device: Device, at = now()): boolean => idleExpired(lastUse(device), at),
    /** The tier that a device has now; a removed one may at most look. */
    permOf: (id: string): DevicePerm => {
      const device = find(id);
      return device ? permOfDevice(device) : 'view';
    },
    /** Notes that a device has proved itself just now. */
    renew(id: string): void {
      const time = now();
      const use = uses.get(id);
      if (use && time - use.written < SAVE_EVERY) {
        use.used = time;
        return;
      }
      uses.set(id, { used: time, written: time });
      note(id, (device) => {
        device.lastSeen = time;
      });
    },
    /** Notes by which address a device's browser has come. */
    notePage(id: string, page: string): void {
      if (find(id)?.page === page) return;
      note(id, (device) => {
        device.page = page;
      });
    },
    /** Notes in which language its owner reads. */
    noteLang(id: string, lang: Lang): void {
      if (find(id)?.lang === lang) return;
      note(id, (device) => {
        device.lang = lang;
      });
    },
    /** Notes that a device signs its requests: whoever has only its token gets in no more. */
    markV2(id: string): void {
      if (process.env.KQ_REMOTE_NO_LOCK === '1') return;
      if (find(id)?.v === 2) return;
      note(id, (device) => {
        device.v = 2;
      });
    },
    /** Takes a device out of the list, and keeps what is needed to tell it so. */
    remove(id: string): void {
      const settings = loadCfg();
      const device = settings.devices.find((other) => other.id === id);
      if (device?.rv) {
        settings.revoked = settings.revoked.filter((tomb) => tomb.id !== id);
        settings.revoked.push({ id, kd: Buffer.from(kdOf(device.rv)).toString('base64url'), at: now() });
      }
      settings.devices = settings.devices.filter((other) => other.id !== id);
      saveCfg(settings);
      uses.delete(id);
    },
    /** Once at every start: drops what has lain unused for long. */
    migrateCfg(): void {
      if (!isReadable()) return;
      const settings = loadCfg();
      const before = JSON.stringify(settings);
      if (!settings.authMigrated) {
        // The last use used to be noted too seldom to judge by it.
        for (const device of settings.devices) device.lastSeen = now();
        settings.authMigrated = 1;
      }
      const purged = TOKEN_IDLE_MS + EXPIRED_PURGE_MS;
      settings.devices = settings.devices.filter((device) => now() - lastUse(device) < purged);
      settings.revoked = settings.revoked.filter((tomb) => now() - tomb.at < EXPIRED_PURGE_MS);
      if (JSON.stringify(settings) !== before) saveCfg(settings);
    },
  };
}

export type Devices = ReturnType<typeof createDevices>;
