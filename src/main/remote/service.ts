import { isIP } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { RemoteDevice, RemoteStatus, TsInfo, TsSetResult } from '@lumivane/core/channels';
import { type DevicePerm, isDevicePerm, permAllows } from '@lumivane/core/device-rights';
import { tx } from '@lumivane/core/i18n';
import { rendezvousTopic, sealAnnouncement } from '@lumivane/core/remote';
import { getFolder, type RequestHandler } from '@lumivane/runtime';
import { judgePhoneCall } from '../contract/index.ts';
import { approvalInfo, judgeCardsForPhones } from '../guard/index.ts';
import { kvrLedger } from '../hub-ledger/index.ts';
import { onLibraryChange, resolvedVaultRoot } from '../library/index.ts';
import { releaseGroup, startGroup } from '../reaper/index.ts';
import { saveFileNow, setAside } from '../save/index.ts';
import { semanticQueryVector, semanticWarm } from '../semantic/index.ts';
import { countWindow } from '../window-list/index.ts';
import { createAudit } from './audit.ts';
import { createBotSockets, createLogin, createPairing, createRemoteServer } from './door/index.ts';
import { clientIp, guardRequest, type ProxyHeader, stripPort } from './guards/index.ts';
import { hooks } from './hooks.ts';
import { addresses, createTunnel, linkTo, pairLink, type Reachable, tsInfo, tsServe } from './lines/index.ts';
import { createLibraryInk, createLive } from './live/index.ts';
import { restrain, veil } from './rights/index.ts';
import {
  createDevices,
  createPairingCode,
  type Device,
  isHostName,
  openSettings,
  permOfDevice,
  rightsOfDevice,
} from './settings/index.ts';
import { createCalls, createPhoneWindows } from './windows/index.ts';

const PUBLIC_RELAY = 'https://ntfy.sh';
const TAILNET_MS = 60_000;
const ANNOUNCE_MS = 6 * 3_600_000;

/** Switches for tests and development, which an ordinary instance ignores. */
const testSwitch = (name: string): string => (process.env.KQ_USER_DATA ? (process.env[name] ?? '').trim() : '');
const listOf = (name: string): string[] =>
  testSwitch(name)
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);

const RENDEZVOUS = testSwitch('KQ_RENDEZVOUS_URL') || PUBLIC_RELAY;

/** Whether this computer's agents may operate phones, and the one that is chosen. */
export interface PhoneSwitches {
  on: boolean;
  phone?: string;
}

export interface ServiceHost {
  handlerOf(channel: string): RequestHandler | undefined;
  /** Something that the settings show has changed. */
  changed(): void;
  /** The number of windows has changed. */
  counted(): void;
}

export type RemoteService = Awaited<ReturnType<typeof createRemoteService>>;

/** Remote access with all its parts; loaded once somebody uses it. */
export async function createRemoteService({ handlerOf, changed, counted }: ServiceHost) {
  const gate = await hooks.loadGate();
  judgeCardsForPhones((id) => gate('agent:approve-result', [id, 'allow'])?.block);
  const settings = openSettings(join(getFolder('userData'), 'remote.json'), { saveFileNow, setAside });
  const devices = createDevices(settings, Date.now);
  const audit = createAudit(join(getFolder('userData'), 'remote-audit.jsonl'));
  const tunnel = createTunnel({
    folder: join(getFolder('userData'), 'bin'),
    fetch: (url) => fetch(url),
    start: startGroup,
    released: releaseGroup,
  });
  let tailnet: TsInfo | null = null;
  let announced = '';

  const codes = createPairingCode(Date.now, () => {
    stopUnused();
    changed();
  });

  const hostOf = (url: string | null | undefined): string => (url ? (URL.parse(url)?.hostname ?? '') : '');

  /** By which header the proxy behind each name tells its client. */
  function proxies(): Map<string, ProxyHeader[]> {
    const both: ProxyHeader[] = ['cf-connecting-ip', 'x-forwarded-for'];
    const names = new Map<string, ProxyHeader[]>(
      listOf('KQ_REMOTE_HOSTS')
        .filter((name) => !name.includes('*'))
        .map((name) => [name.toLowerCase(), both]),
    );
    for (const name of [hostOf(tailnet?.url), settings.loadCfg().tsHost ?? ''])
      if (name) names.set(name, ['x-forwarded-for']);
    const tunnelHost = hostOf(tunnel.tunnelState().url);
    if (tunnelHost) names.set(tunnelHost, ['cf-connecting-ip']);
    return names;
  }

  function guardContext() {
    const own = hostname().toLowerCase();
    const bare = own.replace(/\.local$/, '');
    const hosts = [own, bare, `${own}.local`, ...proxies().keys(), ...(settings.loadCfg().hosts ?? [])];
    return { hosts, devOrigins: listOf('KQ_REMOTE_DEV_ORIGINS') };
  }

  const login = createLogin({
    settings,
    devices,
    now: Date.now,
    ipOf: (request) => ipOf(request),
    isForwarded: (host) => proxies().has(stripPort(host)),
  });
  const ipOf = (request: Parameters<typeof login.authenticate>[0]) =>
    clientIp(request.socket.remoteAddress, request.headers, (host) => proxies().get(host) ?? []);

  /** What a phone writes must never pass for this computer's own chats, also after another library was opened. */
  const chatsNoted = () => kvrLedger().warm(resolvedVaultRoot());

  const windows = createPhoneWindows({
    devices,
    answer: createCalls({
      handlerOf,
      judge: async (call) => {
        await chatsNoted();
        return judgePhoneCall(call);
      },
      restrain,
      veil,
      gate,
      approvalInfo,
      audit(device, record) {
        audit.record(device, record);
        changed();
      },
    }),
    capabilities: {
      remoteKvrReply: true,
      remoteKvrStart: true,
      remoteKvrSteer: true,
      remoteKvrQueue: true,
      remoteKvrSettings: true,
      remoteKvrTransfer: true,
    },
    library: resolvedVaultRoot,
    isKept: hooks.isKept,
    changed,
    opened(window) {
      countWindow(window);
      counted();
    },
  });

  const ink = createLibraryInk(windows);
  const live = createLive({ ...ink, changed });
  onLibraryChange(({ paths, page }) => live.liveLocal(paths, ink.clientOf(page)));

  const pairing = createPairing({
    settings,
    codes,
    login,
    ipOf,
    addresses: remoteAddrs,
    rendezvous: RENDEZVOUS,
    changed() {
      changed();
      // The refusal is still on its way.
      setTimeout(stopUnused, 1000).unref();
    },
    paired(device) {
      const config = settings.loadCfg();
      // Whoever pairs a phone wants to use it, also after the next start.
      if (!config.enabled) settings.saveCfg({ ...config, enabled: true });
      changed();
      counted();
      openLines();
      void publish(device);
    },
    now: Date.now,
  });

  const bots = createBotSockets({ devices, login, handler: hooks.botSockets, changed });
  const server = createRemoteServer({
    pages: fileURLToPath(new URL('../../../dist/pages', import.meta.url)),
    login,
    pairing,
    vectors: { warm: semanticWarm, vectorOf: semanticQueryVector },
    guardContext,
    isOpen: () => settings.loadCfg().enabled,
    onSocket: windows.onSocket,
    bots,
    bytesApart: windows.bytesApart,
    live: (request, response, address, device, signed) =>
      live.liveRequest(request, response, address, { id: device.id, perm: () => devices.permOf(device.id) }, signed),
    changed,
  });

  function remoteAddrs(): Reachable {
    const { running, port } = server.state();
    const isTailnetOpen =
      running && settings.loadCfg().tailscale && tailnet?.state === 'ready' && tailnet.serve === 'ours';
    const showsLan = running && !testSwitch('KQ_REMOTE_NO_LAN');
    return {
      lan: showsLan ? addresses().map(({ address }) => `http://${address}:${port}`) : [],
      ts: isTailnetOpen ? (tailnet?.url ?? null) : null,
      pub: tunnel.tunnelState().url,
    };
  }

  /** Whether a browser that asks for this host now comes here. */
  function leadsHere(host: string): boolean {
    if (!server.state().running) return false;
    if (host === settings.loadCfg().tsHost) return remoteAddrs().ts !== null;
    if (isIP(host)) return host === '127.0.0.1' || addresses().some(({ address }) => address === host);
    return guardRequest({ host }, guardContext()).ok;
  }

  /** Tells a device where this computer is now; only that device can read it. */
  async function publish(device: Device): Promise<void> {
    if (!device.rv || devices.isExpired(device)) return;
    const { pub: u, lan: l, ts: t } = remoteAddrs();
    try {
      await fetch(`${RENDEZVOUS}/${rendezvousTopic(device.rv)}`, {
        method: 'POST',
        headers: { 'content-type': 'text/plain', cache: 'yes' },
        body: sealAnnouncement(device.rv, { u, l, t, at: Date.now() }),
        signal: AbortSignal.timeout(15_000),
      });
    } catch (error) {
      console.warn(tx('发布远程地址失败：'), error instanceof Error ? error.message : error);
    }
  }

  const publishAll = () => Promise.all(settings.loadCfg().devices.map(publish));

  async function refreshTs(): Promise<TsInfo> {
    const before = remoteAddrs().ts;
    tailnet = await tsInfo(settings.loadCfg().port);
    const name = hostOf(tailnet.url);
    const config = settings.loadCfg();
    if (name && name !== config.tsHost) settings.saveCfg({ ...config, tsHost: name });
    if (remoteAddrs().ts !== before) void publishAll();
    changed();
    return tailnet;
  }

  /** What stands in the way of the tailnet's road for good, so that the wish for it ends. */
  const isFinal = (result: TsSetResult): boolean =>
    !result.ok && ['https-off', 'conflict', 'permission'].includes(result.code);

  async function applyTs(): Promise<void> {
    const config = settings.loadCfg();
    if (config.tailscale) {
      const result = await tsServe(true, config.port);
      if (isFinal(result)) settings.saveCfg({ ...settings.loadCfg(), tailscale: false });
    }
    await refreshTs();
  }

  const report = (error: unknown) => console.error('[remote]', error);

  /** Brings up what leads here from outside the local network, as far as it is wanted. */
  function openLines(): void {
    const { running, port } = server.state();
    const { enabled, tunnel: wanted } = settings.loadCfg();
    if (!running || !enabled) return;
    if (wanted) tunnel.startTunnel(port).catch(report);
    else tunnel.stopTunnel();
  }

  async function start(forPairing = false): Promise<void> {
    if (server.exists()) return openLines();
    await chatsNoted();
    const { port, enabled } = settings.loadCfg();
    if (!enabled && !forPairing) return;
    await server.start(port);
    counted();
    openLines();
    if (enabled && server.state().running) applyTs().catch(report);
  }

  /** Resolves when nothing leads to this computer's port any more, which another program may take. */
  async function stop(quitting: boolean): Promise<void> {
    const { tailscale, port } = settings.loadCfg();
    const hasRoute = tailscale && server.exists();
    const closed = hasRoute ? tsServe(false, port).catch(report) : undefined;
    if (!quitting) closed?.then(refreshTs).catch(report);
    windows.closeAll();
    server.stop();
    codes.drop();
    tunnel.stopTunnel();
    if (!quitting) {
      counted();
      changed();
    }
    await closed;
  }

  /** Ends a server that only waited for a pairing which never came. */
  function stopUnused(): void {
    if (server.exists() && !settings.loadCfg().enabled && !codes.get()) void stop(false);
  }

  tunnel.onTunnel(({ state, url }) => {
    changed();
    if (state !== 'ready' || !url || url === announced) return;
    announced = url;
    void publishAll();
  });
  setInterval(() => {
    if (tunnel.tunnelState().url) void publishAll();
  }, ANNOUNCE_MS).unref();
  setInterval(() => {
    const { enabled, tailscale } = settings.loadCfg();
    if (!enabled || !tailscale || !server.state().running) return;
    const again = tailnet?.serve === 'ours' ? refreshTs() : applyTs();
    again.catch(report);
  }, TAILNET_MS).unref();

  function rightsChanged(id: string): void {
    const device = devices.find(id);
    for (const window of device ? windows.ofDevice(id) : []) window.post(rightsOfDevice(device!));
    changed();
  }

  const shown = (device: Device): RemoteDevice => ({
    id: device.id,
    name: device.name,
    kind: device.kind ?? 'phone',
    ...rightsOfDevice(device),
    created: device.created,
    lastSeen: device.lastSeen,
    online: windows.ofDevice(device.id).length > 0 || bots.isOnline(device.id),
    live: live.livePeers().has(device.id),
    ...(devices.isExpired(device) && { expired: true }),
    ...(!device.rv && { needsRepair: true }),
  });

  function status(): RemoteStatus {
    const config = settings.loadCfg();
    const { running, port, error } = server.state();
    const code = codes.get();
    return {
      enabled: config.enabled,
      running,
      port: port || config.port,
      error,
      addresses: addresses(),
      code: code?.code ?? null,
      codeUntil: code?.until ?? null,
      devices: config.devices.map(shown),
      tailscale: { enabled: config.tailscale, info: tailnet },
      tunnel: config.tunnel,
      phoneControl: config.phoneControl,
      hosts: config.hosts ?? [],
      tunnelState: tunnel.tunnelState(),
      link: code && pairLink(code.code, hostname(), remoteAddrs()),
    };
  }

  return {
    devices,
    windows,
    audit,
    status,
    start,
    stop,
    refreshTs,
    remoteAddrs,
    rendezvous: RENDEZVOUS,
    /** What a tap on a reminder opens on a device; nothing where no address is known to work. */
    linkFor: (id: string, place: string) => linkTo(place, devices.find(id)?.page, leadsHere),
    hostId: (): string => settings.loadCfg().hostId,
    migrate: devices.migrateCfg,
    /** One place for a phone that may come back at any time. */
    phonesExpected: (): number => (server.exists() && settings.loadCfg().devices.length > 0 ? 1 : 0),
    /** The devices that can connect at any time, as long as this process lives. */
    connectableDevices(): number {
      const { enabled, devices: paired } = settings.loadCfg();
      return enabled && server.state().running ? paired.filter((device) => !devices.isExpired(device)).length : 0;
    },
    async set(change: { enabled?: unknown; tunnel?: unknown; phoneControl?: unknown }): Promise<void> {
      const config = settings.loadCfg();
      for (const key of ['enabled', 'tunnel', 'phoneControl'] as const)
        if (change[key] !== undefined) config[key] = Boolean(change[key]);
      settings.saveCfg(config);
      if (config.enabled) await start();
      else if (server.exists()) void stop(false);
      changed();
    },
    phoneControl(): PhoneSwitches {
      const { phoneControl: on, phone } = settings.loadCfg();
      return { on, phone };
    },
    choosePhone(phone: string): void {
      settings.saveCfg({ ...settings.loadCfg(), phone });
      changed();
    },
    async newCode(perm: unknown): Promise<void> {
      await start(true);
      if (settings.loadCfg().tailscale) await refreshTs();
      codes.make(perm);
      changed();
    },
    mayOperate(id: string): boolean {
      const device = devices.find(id);
      return device !== undefined && permAllows(permOfDevice(device), 'operate');
    },
    revokeDevice(id: string): void {
      devices.remove(id);
      counted();
      login.revokeTickets(id);
      for (const window of windows.ofDevice(id)) window.close();
      bots.revoke(id);
      hooks.tellRevoked(id);
      changed();
    },
    rename(id: string, name: unknown): void {
      devices.rename(id, name);
      changed();
    },
    setPerm(id: string, perm: DevicePerm): void {
      if (!isDevicePerm(perm)) return;
      const known = devices.change(id, (device) => {
        device.perm = perm;
      });
      if (known) rightsChanged(id);
    },
    setKvrApprove(id: string, on: boolean): void {
      const known = devices.change(id, (device) => {
        device.kvrApprove = on;
      });
      if (known) rightsChanged(id);
    },
    setHosts(names: unknown[]): void {
      const clean = names.map((name) => String(name).trim().toLowerCase().replace(/:\d*$/, '')).filter(isHostName);
      settings.saveCfg({ ...settings.loadCfg(), hosts: [...new Set(clean)].slice(0, 8) });
      changed();
    },
    async tailscaleSet(on: boolean): Promise<TsSetResult> {
      const { enabled, port } = settings.loadCfg();
      const waits = on && !enabled;
      const result: TsSetResult = waits ? { ok: true } : await tsServe(on, port);
      settings.saveCfg({ ...settings.loadCfg(), tailscale: on && result.ok });
      if (waits) changed();
      else await refreshTs();
      return result;
    },
  };
}
