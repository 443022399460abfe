/*
 * Builds remote access out of its parts and returns the operations by which the rest of the
 * program steers it. A phone's call comes in through the server, reaches the phone windows, and is
 * judged, carried out and noted by the calls object that is built here. The settings file is the
 * shared state: functions load it anew when they need it, and save a whole configuration after
 * changing one. Starting brings up the server before the roads that lead to it, and stopping ends
 * both. A server may also run while remote access is off, but just for as long as a pairing code
 * is good.
 */
import { hostname } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { RemoteDevice, RemoteStatus } from '@lumivane/core/channels';
import { getFolder, type RequestHandler } from '@lumivane/runtime';
import { judgePhoneCall } from '../contract/index.ts';
import { approvalInfo, judgeCardsForPhones } from '../guard/index.ts';
import { kvrLedger } from '../hub-ledger/index.ts';
import { onLibraryChange, resolvedVaultRoot } from '../library/index.ts';
import { saveFileNow, setAside } from '../save/index.ts';
import { semanticQueryVector, semanticWarm } from '../semantic/index.ts';
import { countWindow } from '../window-list/index.ts';
import { createAudit } from './audit.ts';
import { deviceCommands } from './device-commands.ts';
import { createBotSockets, createLogin, createPairing, createRemoteServer } from './door/index.ts';
import { hooks } from './hooks.ts';
import { addresses, linkTo, pairLink } from './lines/index.ts';
import { createLibraryInk, createLive } from './live/index.ts';
import { restrain, veil } from './rights/index.ts';
import { createRoads, RENDEZVOUS } from './roads.ts';
import {
  createDevices,
  createPairingCode,
  type Device,
  isHostName,
  openSettings,
  rightsOfDevice,
} from './settings/index.ts';
import { createCalls, createPhoneWindows } from './windows/index.ts';

/** Whether this computer's agents may operate phones, and the one that is chosen. */
export interface PhoneSwitches {
  on: boolean;
  phone?: string;
}

/**
 * What the creator of the service supplies: a lookup for request handlers, and two notices by
 * which it learns that its own display is out of date.
 */
export interface ServiceHost {
  handlerOf(channel: string): RequestHandler | undefined;
  /** Something that the settings show has changed. */
  changed(): void;
  /** The number of windows has changed. */
  counted(): void;
}

/**
 * Derived from the object returned below, so a member added or removed there changes this type
 * with it.
 */
export type RemoteService = Awaited<ReturnType<typeof createRemoteService>>;

/** Remote access with all its parts; loaded once somebody uses it. */
export async function createRemoteService({ handlerOf, changed, counted }: ServiceHost) {
  // Loaded before the parts are built, since the card judge below and each phone call ask it
  // without waiting.
  const gate = await hooks.loadGate();
  // Asks the gate as if a phone had answered the card with "allow", and passes on just the text of
  // a refusal; undefined means that the gate has none.
  judgeCardsForPhones((id) => gate('agent:approve-result', [id, 'allow'])?.block);
  const settings = openSettings(join(getFolder('userData'), 'remote.json'), { saveFileNow, setAside });
  const devices = createDevices(settings, Date.now);
  const audit = createAudit(join(getFolder('userData'), 'remote-audit.jsonl'));
  // Runs when the code's timer fires, not when a code is dropped or replaced. The code is already
  // gone by then, so stopUnused can find the server idle.
  const codes = createPairingCode(Date.now, () => {
    stopUnused();
    changed();
  });

  // The server is handed over as a function because it is declared further down; calling it before
  // that declaration has run would throw.
  const roads = createRoads({ settings, devices, server: () => server.state(), changed });
  const { ipOf, isForwarded, remoteAddrs } = roads;
  const login = createLogin({ settings, devices, now: Date.now, ipOf, isForwarded });

  /** What a phone writes must never pass for this computer's own chats, also after another library was opened. */
  const chatsNoted = () => kvrLedger().warm(resolvedVaultRoot());

  const windows = createPhoneWindows({
    devices,
    answer: createCalls({
      handlerOf,
      // The library is looked up for each call, and the verdict waits until its chats are noted.
      // Judging first could take one of this computer's own chats for a phone's.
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
    // Counts the window first, so that whoever is told of the new number already finds it
    // included.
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
    // The check after one second looks at the state anew: if another code was made meanwhile, or
    // remote access was switched on, the server stays. Unref keeps this timer from holding the
    // process open.
    changed() {
      changed();
      // The refusal is still on its way.
      setTimeout(stopUnused, 1000).unref();
    },
    // Saving "enabled" comes first: from then on stopUnused leaves the server alone, although the
    // code that started it may be gone.
    paired(device) {
      const config = settings.loadCfg();
      // Whoever pairs a phone wants to use it, also after the next start.
      if (!config.enabled) settings.saveCfg({ ...config, enabled: true });
      changed();
      counted();
      roads.open();
      void roads.publish(device);
    },
    now: Date.now,
  });

  const bots = createBotSockets({ devices, login, handler: hooks.botSockets, changed });
  const server = createRemoteServer({
    pages: fileURLToPath(new URL('../../../dist/pages', import.meta.url)),
    login,
    pairing,
    vectors: { warm: semanticWarm, vectorOf: semanticQueryVector },
    guardContext: roads.guardContext,
    // Read at each question, so switching remote access off counts without building a new server.
    isOpen: () => settings.loadCfg().enabled,
    onSocket: windows.onSocket,
    bots,
    bytesApart: windows.bytesApart,
    // The tier is passed as a function, not as a value, so a request that stays open sees a
    // changed right. For a device removed meanwhile it yields "view".
    live: (request, response, address, device, signed) =>
      live.liveRequest(request, response, address, { id: device.id, perm: () => devices.permOf(device.id) }, signed),
    changed,
  });

  // Without forPairing nothing starts while remote access is off. If a server is already there,
  // only the roads are opened again.
  async function start(forPairing = false): Promise<void> {
    if (server.exists()) return roads.open();
    await chatsNoted();
    // Loaded after the wait above, so a switch that was turned off in the meantime still counts.
    const { port, enabled } = settings.loadCfg();
    if (!enabled && !forPairing) return;
    await server.start(port);
    counted();
    roads.open();
    // A server that runs just for a pairing is not opened to the tailnet here, nor is one that
    // failed to start.
    if (enabled && server.state().running) roads.openTailnet();
  }

  /** Resolves when nothing leads to this computer's port any more, which another program may take. */
  async function stop(quitting: boolean): Promise<void> {
    // Begun first but awaited last: the windows, the server and the tunnel need not wait for the
    // tailnet. Whether a server exists has to be asked before it is stopped.
    const closed = server.exists() ? roads.closeTailnet(quitting) : undefined;
    windows.closeAll();
    server.stop();
    // Dropping clears the code's timer without calling its callback, so this does not lead back
    // into stopUnused.
    codes.drop();
    roads.closeTunnel();
    if (!quitting) {
      counted();
      changed();
    }
    await closed;
  }

  /** Ends a server that only waited for a pairing which never came. */
  function stopUnused(): void {
    // All three must hold: a server is there, remote access is off, and no code is good any more.
    // Otherwise a pairing under way or a server in use would be cut off.
    if (server.exists() && !settings.loadCfg().enabled && !codes.get()) void stop(false);
  }

  // Leaves out the token's digest and the pairing key; a missing key shows only as needsRepair.
  // The flags expired and needsRepair are absent rather than false.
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
    // Asked once, so that the code, its end and the link belong together even if it runs out
    // meanwhile.
    const code = codes.get();
    const { tailnet, tunnel } = roads.state();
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
      tunnelState: tunnel,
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
    refreshTs: roads.refreshTs,
    remoteAddrs,
    rendezvous: RENDEZVOUS,
    /** What a tap on a reminder opens on a device; nothing where no address is known to work. */
    linkFor: (id: string, place: string) => linkTo(place, devices.find(id)?.page, roads.leadsHere),
    hostId: (): string => settings.loadCfg().hostId,
    migrate: devices.migrateCfg,
    /** One place for a phone that may come back at any time. */
    phonesExpected: (): number => (server.exists() && settings.loadCfg().devices.length > 0 ? 1 : 0),
    /** The devices that can connect at any time, as long as this process lives. */
    connectableDevices(): number {
      // An expired device stays in the list until it is purged, so it has to be left out of the
      // count here.
      const { enabled, devices: paired } = settings.loadCfg();
      return enabled && server.state().running ? paired.filter((device) => !devices.isExpired(device)).length : 0;
    },
    async set(change: { enabled?: unknown; tunnel?: unknown; phoneControl?: unknown }): Promise<void> {
      const config = settings.loadCfg();
      // An undefined switch keeps its value. Anything else is turned into a boolean, so 0 and null
      // switch off, while the string "false" would switch on.
      for (const key of ['enabled', 'tunnel', 'phoneControl'] as const)
        if (change[key] !== undefined) config[key] = Boolean(change[key]);
      // Saved before start is called, because start reads the settings itself and would return at
      // once if it still found "enabled" off.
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
      // Spreads the settings as they are now, so the other fields keep their latest values.
      settings.saveCfg({ ...settings.loadCfg(), phone });
      changed();
    },
    async newCode(perm: unknown): Promise<void> {
      // Starts the server even while remote access is off. The code is made last, so its ten
      // minutes don't run while the server and the tailnet's state are awaited.
      await start(true);
      if (settings.loadCfg().tailscale) await roads.refreshTs();
      codes.make(perm);
      changed();
    },
    ...deviceCommands({ devices, windows, bots, login, changed, counted }),
    setHosts(names: unknown[]): void {
      // " My-PC.local:8080 " becomes "my-pc.local". The port has to go before the check, which
      // accepts no colon.
      const clean = names.map((name) => String(name).trim().toLowerCase().replace(/:\d*$/, '')).filter(isHostName);
      // Doubles are removed before the cut, so they take none of the eight places.
      settings.saveCfg({ ...settings.loadCfg(), hosts: [...new Set(clean)].slice(0, 8) });
      changed();
    },
    tailscaleSet: roads.tailscaleSet,
  };
}
