import { hostname } from 'node:os';
import { CLOUD_IDS, type CloudAccount, type CloudId, type SyncSettings } from '@lumivane/core/channels';

export interface CloudRecord {
  clientId?: string;
  /** Left by earlier versions; new ones go to a file of their own. */
  clientSecret?: string;
  account?: CloudAccount | null;
  expired?: boolean;
  expiresAt?: number;
}

export interface StoredSettings extends SyncSettings {
  /** The WebDAV server refused the account or password at the last run. */
  davFailed?: boolean;
  /** The library, with its place on the drive, that syncs automatically again once it is open. */
  resumesIn?: string;
  clouds: Partial<Record<CloudId, CloudRecord>>;
}

const DEFAULTS: StoredSettings = {
  provider: 'webdav',
  url: '',
  user: '',
  folder: 'lumivane',
  auto: true,
  everyMin: 10,
  clouds: {},
};

/** The settings among what a page sent, in the form in which they are stored. */
export function settingsIn({ provider, url, user, folder, auto, everyMin, device }: Partial<SyncSettings>) {
  const found: Partial<SyncSettings> = {};
  if (provider === 'webdav' || CLOUD_IDS.includes(provider as CloudId)) found.provider = provider;
  if (typeof url === 'string') found.url = url.trim();
  if (typeof user === 'string') found.user = user;
  if (typeof folder === 'string') found.folder = folder.trim().replace(/^\/+|\/+$/g, '') || DEFAULTS.folder;
  if (typeof auto === 'boolean') found.auto = auto;
  if (typeof everyMin === 'number' && everyMin > 0) found.everyMin = everyMin;
  if (typeof device === 'string') found.device = device;
  return found;
}

export const deviceName = ({ device }: Pick<SyncSettings, 'device'>): string =>
  device || hostname().replace(/\.local$/, '') || 'Mac';

/** The key `sync` of the settings file, which is read at every use. */
export function createSettings(load: () => Record<string, unknown>, save: (record: Record<string, unknown>) => void) {
  const read = (): StoredSettings => ({ ...DEFAULTS, ...(load().sync as Partial<StoredSettings>) });
  const change = (fields: Partial<StoredSettings>): void => save({ ...load(), sync: { ...read(), ...fields } });
  const cloud = (id: CloudId): CloudRecord => read().clouds[id] ?? {};
  return {
    read,
    change,
    cloud,
    changeCloud: (id: CloudId, fields: CloudRecord): void =>
      change({ clouds: { ...read().clouds, [id]: { ...cloud(id), ...fields } } }),
  };
}

export type Settings = ReturnType<typeof createSettings>;
