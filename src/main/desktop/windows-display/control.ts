/*
 * Finds, requests and installs the virtual display on Windows, and says why when it can't. `open`
 * reads the screen layout, asks the driver over its pipe for a display if there is none, and then
 * looks the screen up in the list that its caller supplies. When the pipe doesn't answer, `status`
 * and `open` turn to the list of devices for the reason. The calls share the last device list, and
 * `install` and `open` also share a queue.
 */
import type { AdDisplay } from '@lumivane/ai/desktop';
import type { ScreenDisplay } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import { PNP_PS, type PnpDevice, parsePnp, vddOld, vddPnpState } from './devices.ts';
import { DISPLAYS_PS } from './display-query.ts';
import { type InstallPorts, installDriver } from './install.ts';
import { matchDisplay, parseDisplays, pickVddScreen, type VddPick, type WinScreen } from './layout.ts';
import { pingPipe, pipeSend } from './pipe.ts';
import { errText, modelReasonText, offText, oldDriverText, rectText, type WinOpenReason } from './texts.ts';

const PNP_TTL = 10_000;
const DEVICES_MS = 30_000;
const LAYOUT_MS = 60_000;
/** The driver restarts its whole adapter for it. */
const COUNT_MS = 45_000;
/**
 * Each read comes after a wait, so a new display gets at least 4 × 1500 ms = 6 s to appear.
 */
const LAYOUT_READS = 4;
const LAYOUT_WAIT_MS = 1500;
const MATCH_TRIES = 3;
const MATCH_WAIT_MS = 1000;

export interface WinScreenDeps extends InstallPorts {
  /** Only `win32` has a display to control. */
  platform: string;
}

/**
 * `error` can come with `installed` too, for a driver that runs but is old or keeps silent, so
 * `driver` alone doesn't tell whether it can be used.
 */
export interface WinScreenStatus {
  driver: 'installed' | 'missing' | 'unknown';
  error?: string;
}

export type WinOpenResult =
  | { display: ScreenDisplay }
  | { error: string; reason: WinOpenReason /** For the text that a person gets. */; detail?: string };

const refuse = (reason: Parameters<typeof modelReasonText>[0], detail?: string): WinOpenResult => ({
  error: modelReasonText(reason, detail),
  reason,
  ...(detail && { detail }),
});

/** The virtual display that the work screen is on Windows. It is there for as long as its driver is. */
export function createWinScreen(deps: WinScreenDeps) {
  const { pipe, ps, sleep } = deps;
  const isWindows = deps.platform === 'win32';
  // Replaced only after a list was read and parsed; a failed query leaves the earlier one in
  // place. `forgetDevices` lets an install clear it.
  let known: { devices: PnpDevice[]; at: number } | undefined;
  /** The driver restarts while it is installed and when it gets a display: never both at once. */
  const inTurn = createQueue();

  async function readDevices(): Promise<PnpDevice[]> {
    const devices = parsePnp(await ps(PNP_PS, DEVICES_MS));
    known = { devices, at: Date.now() };
    return devices;
  }
  // A list aged 9,999 ms still serves, one aged 10,000 ms is read anew.
  const recentDevices = async () => (known && Date.now() - known.at < PNP_TTL ? known.devices : readDevices());

  // Must stay out of the queue: `installDriver` gets it while it holds the turn, and a queued call
  // would then wait for itself. The pipe comes first, since an answer settles the matter without
  // PowerShell.
  async function status(): Promise<WinScreenStatus> {
    if (!isWindows) return { driver: 'unknown' };
    if (await pingPipe(pipe)) return { driver: 'installed' };
    let devices: PnpDevice[];
    try {
      devices = await recentDevices();
    } catch (error) {
      return { driver: 'unknown', error: tx('查不到虚拟屏驱动的状态：{v0}', { v0: errText(error) }) };
    }
    const state = vddPnpState(devices);
    if (state === 'missing') return { driver: 'missing' };
    // Comes before the check for `off`: an old device has to go even when it is disabled, so
    // advice to enable it would mislead.
    if (vddOld(devices).length > 0)
      return { driver: state === 'running' ? 'installed' : 'unknown', error: oldDriverText() };
    if (state === 'off') return { driver: 'unknown', error: offText() };
    return { driver: 'installed', error: tx('虚拟屏驱动在运行，但没有回应（可能是旧版本）') };
  }

  // Reads the devices afresh, so the reason doesn't rest on a list that is up to ten seconds old.
  // A failed query becomes `not_answering`, with the failure as its detail.
  async function whyNotRunning(): Promise<WinOpenResult> {
    let devices: PnpDevice[];
    try {
      devices = await readDevices();
    } catch (error) {
      return refuse('not_answering', errText(error));
    }
    const state = vddPnpState(devices);
    if (state === 'missing') return refuse('missing');
    if (vddOld(devices).length > 0) return refuse('old');
    return refuse(state === 'off' ? 'off' : 'not_answering');
  }

  const pick = async (): Promise<VddPick> => pickVddScreen(parseDisplays(await ps(DISPLAYS_PS, LAYOUT_MS)));
  const isNone = (found: VddPick) => 'problem' in found && found.problem === 'none';

  // Tries three times with a second in between. A list that can't be fetched uses up a try just as
  // one without the screen does, and the message quotes what the last try gave.
  async function findListed(screen: WinScreen, listDisplays: () => Promise<AdDisplay[]>): Promise<WinOpenResult> {
    let last = '';
    for (let attempt = 0; attempt < MATCH_TRIES; attempt++) {
      if (attempt > 0) await sleep(MATCH_WAIT_MS);
      try {
        const displays = await listDisplays();
        const match = matchDisplay(screen, displays);
        if (match) return { display: { id: String(match.id), bounds: { ...match.bounds }, scale: match.scale ?? 1 } };
        last = displays.map(({ id, bounds }) => `${id} ${rectText(bounds)}`).join('; ');
      } catch (error) {
        last = errText(error);
      }
    }
    const place = rectText(screen.bounds);
    return {
      error: mt(
        `agent-desktop 的屏幕清单里对不上虚拟屏 ${screen.name}（${place}）：${last}`,
        `The virtual display ${screen.name} (${place}) is not in agent-desktop's display list: ${last}`,
      ),
      reason: 'no_match',
      detail: `${screen.name} ${place}`,
    };
  }

  async function openNow(listDisplays: () => Promise<AdDisplay[]>): Promise<WinOpenResult> {
    let found: VddPick;
    try {
      found = await pick();
    } catch (error) {
      return refuse('layout', errText(error));
    }
    if (isNone(found)) {
      if (!(await pingPipe(pipe))) return whyNotRunning();
      const { ok, error, code } = await pipeSend(pipe, 'SETDISPLAYCOUNT 1', { timeoutMs: COUNT_MS });
      if (!ok) return refuse('rejected', error || code);
      // Ends early with anything but `none`, be it a screen or another problem. A failed read
      // keeps the old `found`, so it merely uses up one of the four reads.
      for (let read = 0; read < LAYOUT_READS && isNone(found); read++) {
        await sleep(LAYOUT_WAIT_MS);
        // It can't be read while the displays change.
        found = await pick().catch(() => found);
      }
    }
    return 'problem' in found ? refuse(found.problem) : findListed(found.screen, listDisplays);
  }

  return {
    status,
    async install(): Promise<{ ok: boolean; error?: string }> {
      if (!isWindows) return { ok: false, error: tx('只有 Windows 要装虚拟屏驱动') };
      const forgetDevices = () => {
        known = undefined;
      };
      return inTurn(() => installDriver(deps, { status, recentDevices, forgetDevices }));
    },
    /** Finds the display, and asks the driver for one when it has none. */
    open: async (listDisplays: () => Promise<AdDisplay[]>): Promise<WinOpenResult> =>
      isWindows ? inTurn(() => openNow(listDisplays)) : refuse('platform'),
    /** The driver always keeps a display, so nothing changes. */
    async close(): Promise<void> {},
  };
}

export type WinWorkScreen = ReturnType<typeof createWinScreen>;
