/*
 * Keeps track of the local, tailnet and tunnel addresses that lead to this computer's server and
 * announces them to paired devices through a relay. The last tailnet answer and the last announced
 * tunnel address are held in memory, while what the user wants is read from the settings at each
 * use. Tunnel events and two timers drive the announcements and repairs. The same state decides
 * which host names are accepted and which proxy header tells a client's address, so both follow
 * the roads as they open and close.
 */
import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { TsInfo, TsSetResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { rendezvousTopic, sealAnnouncement } from '@lumivane/core/remote';
import { getFolder } from '@lumivane/runtime';
import { releaseGroup, startGroup } from '../reaper/index.ts';
import { clientIp, guardRequest, type ProxyHeader, stripPort } from './guards/index.ts';
import { addresses, createTunnel, type Reachable, tsInfo, tsServe } from './lines/index.ts';
import type { Device, Devices, SettingsFile } from './settings/index.ts';

const PUBLIC_RELAY = 'https://ntfy.sh';
const TAILNET_MS = 60_000;
const ANNOUNCE_MS = 6 * 3_600_000;

/** Switches for tests and development, which an ordinary instance ignores. */
const testSwitch = (name: string): string => (process.env.KQ_USER_DATA ? (process.env[name] ?? '').trim() : '');
/**
 * Spaces and empty items fall away: 'a, ,b' gives a and b, and an unset switch gives an empty
 * list.
 */
const listOf = (name: string): string[] =>
  testSwitch(name)
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);

export const RENDEZVOUS = testSwitch('KQ_RENDEZVOUS_URL') || PUBLIC_RELAY;

export interface RoadPorts {
  settings: SettingsFile;
  devices: Devices;
  server(): { running: boolean; port: number };
  /** Something that the settings show has changed. */
  changed(): void;
}

const report = (error: unknown) => console.error('[remote]', error);
const hostOf = (url: string | null | undefined): string => (url ? (URL.parse(url)?.hostname ?? '') : '');

/** What stands in the way of the tailnet's road for good, so that the wish for it ends. */
const isFinal = (result: TsSetResult): boolean =>
  !result.ok && ['https-off', 'conflict', 'permission'].includes(result.code);

/** The ways by which devices reach this computer's server, and how they learn of them. */
export function createRoads({ settings, devices, server, changed }: RoadPorts) {
  const tunnel = createTunnel({
    folder: join(getFolder('userData'), 'bin'),
    fetch: (url) => fetch(url),
    start: startGroup,
    released: releaseGroup,
  });
  let tailnet: TsInfo | null = null;
  let announced = '';

  /** By which header the proxy behind each name tells its client. */
  function proxies(): Map<string, ProxyHeader[]> {
    const both: ProxyHeader[] = ['cf-connecting-ip', 'x-forwarded-for'];
    // Names with a wildcard are left out because this map is searched by exact name.
    const names = new Map<string, ProxyHeader[]>(
      listOf('KQ_REMOTE_HOSTS')
        .filter((name) => !name.includes('*'))
        .map((name) => [name.toLowerCase(), both]),
    );
    // The stored tsHost covers the time before the tailnet has first answered. Setting a name
    // replaces its earlier entry, so a name from the switch that is also the tailnet's keeps
    // x-forwarded-for alone.
    for (const name of [hostOf(tailnet?.url), settings.loadCfg().tsHost ?? ''])
      if (name) names.set(name, ['x-forwarded-for']);
    const tunnelHost = hostOf(tunnel.tunnelState().url);
    if (tunnelHost) names.set(tunnelHost, ['cf-connecting-ip']);
    return names;
  }

  function guardContext() {
    const own = hostname().toLowerCase();
    // A computer called 'box.local' is also accepted as 'box', and one called 'box' also as
    // 'box.local'.
    const bare = own.replace(/\.local$/, '');
    const hosts = [own, bare, `${own}.local`, ...proxies().keys(), ...(settings.loadCfg().hosts ?? [])];
    return { hosts, devOrigins: listOf('KQ_REMOTE_DEV_ORIGINS') };
  }

  function remoteAddrs(): Reachable {
    const { running, port } = server();
    // This reads the last answer kept in memory, so it is as fresh as the latest refreshTs. The
    // saved wish is read anew and closes the road at once.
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
    if (!server().running) return false;
    // The tailnet's name stays among the accepted hosts while its road is closed, so it must be
    // settled here, before guardRequest is asked.
    if (host === settings.loadCfg().tsHost) return remoteAddrs().ts !== null;
    if (isIP(host)) return host === '127.0.0.1' || addresses().some(({ address }) => address === host);
    return guardRequest({ host }, guardContext()).ok;
  }

  /** Tells a device where this computer is now; only that device can read it. */
  async function publish(device: Device): Promise<void> {
    if (!device.rv || devices.isExpired(device)) return;
    const { pub: u, lan: l, ts: t } = remoteAddrs();
    // A failed post is logged and goes no further, so one device doesn't make publishAll reject,
    // which its callers start without waiting.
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
    // Taken before tailnet is replaced, since remoteAddrs reads that variable; otherwise the
    // comparison below would find no difference and devices wouldn't hear of a new address.
    const before = remoteAddrs().ts;
    tailnet = await tsInfo(settings.loadCfg().port);
    const name = hostOf(tailnet.url);
    // Read after the wait, so that saving the name doesn't undo settings changed in the meantime.
    const config = settings.loadCfg();
    if (name && name !== config.tsHost) settings.saveCfg({ ...config, tsHost: name });
    if (remoteAddrs().ts !== before) void publishAll();
    changed();
    return tailnet;
  }

  async function applyTs(): Promise<void> {
    const config = settings.loadCfg();
    if (config.tailscale) {
      const result = await tsServe(true, config.port);
      // A lasting obstacle clears the wish, which also ends the attempts of the timer below. After
      // other failures the wish stays and the timer tries again.
      if (isFinal(result)) settings.saveCfg({ ...settings.loadCfg(), tailscale: false });
    }
    await refreshTs();
  }

  /** Brings up what leads here from outside the local network, as far as it is wanted. */
  function open(): void {
    const { running, port } = server();
    const { enabled, tunnel: wanted } = settings.loadCfg();
    // With the server down or remote access off, a running tunnel is left as it is; closing it is
    // up to closeTunnel.
    if (!running || !enabled) return;
    if (wanted) tunnel.startTunnel(port).catch(report);
    else tunnel.stopTunnel();
  }

  tunnel.onTunnel(({ state, url }) => {
    changed();
    // Ready may be reported again with the same address, and devices are told just once of each
    // change. The long timer below repeats the news.
    if (state !== 'ready' || !url || url === announced) return;
    announced = url;
    void publishAll();
  });
  setInterval(() => {
    if (tunnel.tunnelState().url) void publishAll();
  }, ANNOUNCE_MS).unref();
  // Once a minute, a road that is ours is merely looked at, and one that isn't is set up anew.
  // Neither this timer nor the one above keeps the process alive.
  setInterval(() => {
    const { enabled, tailscale } = settings.loadCfg();
    if (!enabled || !tailscale || !server().running) return;
    const again = tailnet?.serve === 'ours' ? refreshTs() : applyTs();
    again.catch(report);
  }, TAILNET_MS).unref();

  return {
    guardContext,
    /** Whether requests to this name come through a proxy of ours. */
    isForwarded: (host: string): boolean => proxies().has(stripPort(host)),
    // For a host that isn't a known proxy the list of headers is empty, so no header is named as
    // the source of the client's address.
    ipOf: ({ socket, headers }: IncomingMessage) =>
      clientIp(socket.remoteAddress, headers, (host) => proxies().get(host) ?? []),
    remoteAddrs,
    leadsHere,
    publish,
    refreshTs,
    open,
    /** Has the tailnet lead here, if that is wanted. */
    openTailnet: () => void applyTs().catch(report),
    closeTunnel: tunnel.stopTunnel,
    /** Resolves when the tailnet doesn't lead here any more. */
    async closeTailnet(quitting: boolean): Promise<void> {
      const { tailscale, port } = settings.loadCfg();
      if (!tailscale) return;
      // The saved wish stays, so openTailnet can bring the road back. A failure is caught here, so
      // closing doesn't reject.
      const closed = tsServe(false, port).catch(report);
      // Nobody waits for this refresh, and it is left out when quitting.
      if (!quitting) closed.then(refreshTs).catch(report);
      await closed;
    },
    state: () => ({ tailnet, tunnel: tunnel.tunnelState() }),
    async tailscaleSet(on: boolean): Promise<TsSetResult> {
      const { enabled, port } = settings.loadCfg();
      // While remote access is off, switching on just saves the wish and reports success.
      // Switching off asks the tailnet in either case.
      const waits = on && !enabled;
      const result: TsSetResult = waits ? { ok: true } : await tsServe(on, port);
      // A failed attempt to switch on is saved as off, so the timer doesn't repeat it.
      settings.saveCfg({ ...settings.loadCfg(), tailscale: on && result.ok });
      // refreshTs reports the change itself; without it, that has to happen here.
      if (waits) changed();
      else await refreshTs();
      return result;
    },
  };
}

export type Roads = ReturnType<typeof createRoads>;
