import { randomBytes } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { isRecord } from '@lumivane/core/formats';
import type { Lang } from '@lumivane/core/i18n';
import { DEFAULT_PORT } from '@lumivane/core/remote';

export type DeviceKind = 'phone' | 'tablet' | 'computer';

export interface Device {
  id: string;
  name: string;
  /** Digest of the device's token, which itself is stored nowhere. */
  hash: string;
  created: number;
  lastSeen: number;
  /** The pairing key that device and computer share; devices from before it have only their token. */
  rv?: string;
  kind?: DeviceKind;
  perm?: DevicePerm;
  /** Whether it may answer the tool cards of outside shells. */
  kvrApprove?: boolean;
  /** Where its browser has last opened the interface; only there does it know its pairing. Absent for the phone app. */
  page?: string;
  /** What its pages speak. */
  lang?: Lang;
  /** 2 once it has signed a request: from then on its token opens nothing. */
  v?: number;
}

/** What stays of a removed device, so that it can be told so: its signing key, never its pairing key. */
export interface Tomb {
  id: string;
  kd: string;
  at: number;
}

export interface RemoteConfig {
  enabled: boolean;
  port: number;
  devices: Device[];
  tunnel: boolean;
  phoneControl: boolean;
  /** The device that agents operate, where several are connected. */
  phone?: string;
  tailscale: boolean;
  /** Names that the user added for this computer. */
  hosts?: string[];
  /** The computer's last known name in the tailnet. */
  tsHost?: string;
  hostId: string;
  /** 1 once devices that were never marked as used have been. */
  authMigrated?: number;
  revoked: Tomb[];
}

export const isHostName = (name: unknown): name is string =>
  typeof name === 'string' && name.length <= 253 && /^[a-z\d]+(-+[a-z\d]+)*(\.[a-z\d]+(-+[a-z\d]+)*)*$/.test(name);

const isTailnetHost = (name: unknown): name is string => typeof name === 'string' && /^[a-z\d.-]{1,253}$/.test(name);

const isObject = <T>(value: T | null): value is T => isRecord(value);
const recordsIn = <T>(list: unknown): T[] => (Array.isArray(list) ? list.filter(isObject<T>) : []);

function settingsOf(stored: unknown, newHostId: string): RemoteConfig {
  const record = isRecord(stored) ? stored : {};
  const { hosts, tsHost, hostId, authMigrated, devices, revoked } = record;
  return {
    enabled: Boolean(record.enabled),
    port: Number(record.port) || DEFAULT_PORT,
    devices: recordsIn(devices),
    tunnel: record.tunnel !== false,
    phoneControl: record.phoneControl !== false,
    ...(typeof record.phone === 'string' && { phone: record.phone }),
    tailscale: record.tailscale === true,
    ...(Array.isArray(hosts) && { hosts: hosts.filter(isHostName).slice(0, 8) }),
    ...(isTailnetHost(tsHost) && { tsHost }),
    hostId: typeof hostId === 'string' && hostId ? hostId : newHostId,
    ...(typeof authMigrated === 'number' && { authMigrated }),
    revoked: recordsIn(revoked),
  };
}

interface Saving {
  saveFileNow(path: string, text: string, options: { mode: number }): void;
  setAside(path: string): void;
}

/** The settings in `remote.json`. Everybody reads them anew for each use, so a change counts from the next request on. */
export function openSettings(path: string, { saveFileNow, setAside }: Saving) {
  const newHostId = randomBytes(16).toString('base64url');
  let read: { version: string; text: string | null } | undefined;

  /** Null when there is no file. */
  function currentText(): string | null {
    const info = statSync(path, { throwIfNoEntry: false });
    if (!info) return null;
    const version = `${info.ino}:${info.size}:${info.mtimeMs}:${info.ctimeMs}`;
    if (read?.version !== version) read = { version, text: readFileSync(path, 'utf8') };
    return read.text;
  }

  /** Why the settings that somebody has now may lack all devices, though the file holds them. */
  let missed: unknown;

  function stored(): unknown {
    let text: string | null;
    try {
      text = currentText();
      missed = undefined;
    } catch (error) {
      missed = error;
      return undefined;
    }
    try {
      const value: unknown = text === null ? {} : JSON.parse(text);
      return isRecord(value) ? value : undefined;
    } catch {
      return undefined;
    }
  }

  return {
    loadCfg: (): RemoteConfig => settingsOf(stored(), newHostId),
    /** False while the file is there and can't be read: what then looks like no devices may be all of them. */
    isReadable: (): boolean => stored() !== undefined,
    saveCfg(settings: RemoteConfig): void {
      if (missed) throw missed;
      if (stored() === undefined) setAside(path);
      saveFileNow(path, JSON.stringify(settings, null, 2), { mode: 0o600 });
    },
  };
}

export type SettingsFile = ReturnType<typeof openSettings>;
