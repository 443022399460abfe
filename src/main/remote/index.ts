import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { permAllows } from '@lumivane/core/device-rights';
import { isLang } from '@lumivane/core/i18n';
import {
  getFolder,
  onApp,
  openOutside,
  type RequestHandler,
  replaceWindowList,
  type Sender,
  wrapHandlers,
} from '@lumivane/runtime';
import { provideDuties } from '../background/index.ts';
import { handle, sendTo } from '../channels/index.ts';
import { saidIn } from '../language-choice/index.ts';
import { announceCount, expectWindows, realWindows } from '../window-list/index.ts';
import type { PhoneSwitches, RemoteService } from './service.ts';

export type { BotDevice } from './door/index.ts';
export { onDeviceRevoked, onVirtualKeepAlive, setBotSocketHandler, setRemoteGate } from './hooks.ts';
export type { GateVerdict } from './windows/index.ts';

/** So long a quit waits until no road leads here any more. */
const LONGEST_QUIT = 5000;

const handlers = new Map<string, RequestHandler>();

// Phones call the very handlers that the windows call: this module loads before anybody registers one.
wrapHandlers((channel, handler) => {
  handlers.set(channel, handler);
  return handler;
});

let service: RemoteService | undefined;
let loading: Promise<RemoteService> | undefined;
let telling = false;
const listeners = new Set<() => void>();

/** Hears of everything that the settings of remote access show. */
export const onRemoteChanged = (listener: () => void): void => void listeners.add(listener);

function changed(): void {
  if (telling) return;
  telling = true;
  setImmediate(() => {
    telling = false;
    for (const window of realWindows()) sendTo(window, 'remote:changed');
    for (const listener of listeners) listener();
  });
}

/** The settings of remote access show something else now. */
export const remoteChanged = changed;

async function load(): Promise<RemoteService> {
  const { createRemoteService } = await import('./service.ts');
  service = await createRemoteService({
    handlerOf: (channel) => handlers.get(channel),
    changed,
    counted: announceCount,
  });
  const { windows, migrate, phonesExpected } = service;
  migrate();
  expectWindows(phonesExpected);
  onApp('willQuit', (waitFor) =>
    waitFor(Promise.race([service?.stop(true), sleep(LONGEST_QUIT, null, { ref: false })])),
  );
  replaceWindowList({
    all: (before) => [...before(), ...windows.all()],
    ofPage: (page, before) => windows.ofPage(page)?.window ?? before(page),
  });
  return service;
}

const remote = (): Promise<RemoteService> => {
  loading ??= load();
  return loading;
};

/** The paired device behind a phone's page; null for a page of this computer. */
export const virtualDevice = (page: number): string | null => service?.windows.ofPage(page)?.device ?? null;
export const virtualConnected = (page: number): boolean => service?.windows.ofPage(page)?.isConnected() ?? false;
export const anyPhoneConnected = (): boolean => service?.windows.all().some(({ id }) => virtualConnected(id)) ?? false;
/** Gives the device behind a phone's page for as long as it may operate this computer, also once the page is gone. */
export function remoteOperator(page: number): () => string | null {
  const device = virtualDevice(page);
  return () => (device && service?.mayOperate(device) ? device : null);
}
/** Whether a request comes from a phone that may not approve, or no longer may do anything. */
export function isRestricted({ page, window }: Sender): boolean {
  const device = window?.role === 'phone' && virtualDevice(page);
  return device !== false && !mayApprove(device);
}
/** Whether a paired device may allow what agents and bots ask about. */
export const mayApprove = (device: string | null): boolean =>
  remoteDevices().some(({ id, perm }) => id === device && permAllows(perm, 'approve'));
/** Whether a device may answer the tool cards of outside shells. */
export const remoteApproves = (device: string): boolean =>
  remoteDevices().some(({ id, perm, kvrApprove }) => id === device && perm === 'approve' && kvrApprove);
/** Whether a device has looked at a folder, or at the one that holds it, in its folder picker. */
export const remoteBrowsed = async (device: string, folder: string): Promise<boolean> =>
  (await import('./rights/index.ts')).browsed.has(device, folder);
/** Whether a device may command this computer at this moment. */
export const remoteMayOperate = (device: string): boolean => service?.mayOperate(device) ?? false;
/** Whether agents may operate phones, and which one they are to use; never before a phone could have connected. */
export const phoneControl = (): PhoneSwitches => service?.phoneControl() ?? { on: false };
export const choosePhone = (device: string): void => service?.choosePhone(device);
/** Every paired device, while remote access is on. */
export const remoteDevices = () => service?.status().devices ?? [];

/** Resolves when the paired devices are known. */
export const remoteReady = async (): Promise<void> => void (await loading?.catch(() => {}));
/** Whether a device may come back; never while remote access has been off since the start. */
export function isPaired(id: string): boolean {
  const device = service?.devices.find(id);
  return device !== undefined && !service?.devices.isExpired(device);
}

export const anyDeviceOnline = (): boolean => remoteDevices().some(({ online }) => online);

/** Where this computer can be reached; nowhere while remote access is off. */
export const remoteAddrs = () => service?.remoteAddrs() ?? { lan: [], ts: null, pub: null };

/** Whether a pairing answer came from this very computer, which then forgets that it was asked. */
export function pairedWithItself(hostId: string, device: string): boolean {
  if (service?.hostId() !== hostId) return false;
  service.revokeDevice(device);
  return true;
}

/** How a phone is told that something waits for its owner; null for computers and for devices that are gone. */
export function pushDevice(id: string): { relay: string; rv: string } | null {
  const device = service?.devices.find(id);
  return service && device?.rv && device.kind !== 'computer' ? { relay: service.rendezvous, rv: device.rv } : null;
}

/** A text for a device that shows it without asking its page, in the language that its pages speak. */
export function sayToDevice(id: string, say: () => string): string {
  const lang = service?.devices.find(id)?.lang;
  return isLang(lang) ? saidIn(getFolder('userData'), lang, say) : say();
}

/** What opens a place, such as `zarize/ID`, on a device; nothing where no address of this computer is known to work. */
export const linkForDevice = (id: string, place: string): string | undefined => service?.linkFor(id, place);

async function openTailscale(what: unknown, url: unknown): Promise<void> {
  const { findCli, isTailscalePage, TS_ADMIN_DNS, TS_DOWNLOAD, openTailscaleApp } = await import('./lines/index.ts');
  if (what === 'download') await openOutside(TS_DOWNLOAD);
  if (what === 'admin') await openOutside(isTailscalePage(url) ? url : TS_ADMIN_DNS);
  if (what === 'app' && !process.env.KQ_TAILSCALE_BIN) openTailscaleApp(findCli());
}

/** Read by hand, so that a computer without remote access loads nothing of it. */
function isEnabled(): boolean {
  try {
    const settings = JSON.parse(readFileSync(join(getFolder('userData'), 'remote.json'), 'utf8'));
    return Boolean(settings?.enabled);
  } catch {
    return false;
  }
}

export function registerRemote(): void {
  const answer = async (change?: (remote: RemoteService) => unknown) => {
    const loaded = await remote();
    await change?.(loaded);
    return loaded.status();
  };
  handle('remote:status', () => answer());
  handle('remote:online', () =>
    remoteDevices().flatMap(({ online, id, name, kind }) => (online ? { id, name, kind } : [])),
  );
  handle('remote:set', (_, change) => answer((remote) => remote.set(change ?? {})));
  handle('remote:newCode', (_, perm) => answer((remote) => remote.newCode(perm)));
  handle('remote:revoke', (_, id) => answer((remote) => remote.revokeDevice(id)));
  handle('remote:rename', (_, id, name) => answer((remote) => remote.rename(id, name)));
  handle('remote:setPerm', (_, id, perm) => answer((remote) => remote.setPerm(id, perm)));
  handle('remote:setHosts', (_, names) => answer((remote) => remote.setHosts(Array.isArray(names) ? names : [])));
  handle('remote:setKvrApprove', (_, id, on) => answer((remote) => remote.setKvrApprove(id, on === true)));
  handle('remote:tailscale', () => answer((remote) => remote.refreshTs()));
  handle('remote:tailscaleSet', async (_, on) => {
    const loaded = await remote();
    const result = await loaded.tailscaleSet(on === true);
    return { status: loaded.status(), result };
  });
  handle('remote:tailscaleOpen', (_, what, url) => openTailscale(what, url));
  handle('remote:audit', async (_, limit) =>
    (await remote()).audit.list(Math.min(Math.max(Math.round(Number(limit)) || 500, 1), 2000)),
  );
  handle('remote:auditClear', async () => {
    (await remote()).audit.clear();
    changed();
  });
  handle('remote:listDir', async ({ page }, path, hidden) => {
    const listing = await (await import('./folders.ts')).listFolders(path, hidden === true);
    const device = virtualDevice(page);
    if (device) (await import('./rights/index.ts')).browsed.note(device, listing.path);
    return listing;
  });
  provideDuties({ connectableDevices: () => service?.connectableDevices() ?? 0 });
  if (!isEnabled()) return;
  remote()
    .then(({ start }) => start())
    .catch((error) => console.error('[remote]', error));
}
