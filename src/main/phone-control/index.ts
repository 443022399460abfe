/*
 * Binds the phone control to this computer's settings and device hub, and serves what is asked
 * about the connected phones. Callers name a phone by its plain device id, and `entryOf` finds its
 * present connection, whose id the control works with. Reading apps goes through `nativeInUse`
 * instead, which takes the phone that conversations would get.
 */
import { createPhoneRunner } from '@lumivane/ai/phone';
import type { ControlledPhone, LearnedRoad } from '@lumivane/core/channels';
import { remoteChanged, remoteMayOperate, phoneControl as settings } from '../remote/index.ts';
import { createPhoneControl } from './control.ts';
import { devices } from './devices.ts';

export { devices } from './devices.ts';

/** The connections of the bots' socket name their device so. */
const CLIENT = /^remote:/;
/**
 * `remote:abc` becomes `abc`; `chosen` below puts the prefix back, to compare with the hub's
 * devices.
 */
const idOf = (client: string) => client.replace(CLIENT, '');

/** The phones of this computer, as its conversations and bots operate them. */
export const phones = createPhoneControl({
  hub: devices,
  createRunner: createPhoneRunner,
  isOn: () => settings().on,
  mayOperate: (client) => remoteMayOperate(idOf(client)),
  chosen: () => {
    const { phone } = settings();
    return phone && `remote:${phone}`;
  },
  onChange: remoteChanged,
});

const entryOf = (device: string) => {
  const phone = phones.usable().find((one) => idOf(one.device) === device);
  if (!phone) throw new Error('device gone');
  return phone;
};

/**
 * `usable` puts the chosen phone first, so index 0 is the one that conversations get while control
 * is on.
 */
export const controlledPhones = (): ControlledPhone[] =>
  phones.usable().map(({ id, device, name }, index) => ({
    device: idOf(device),
    name,
    used: index === 0,
    apps: phones.allowed(id),
  }));

export function forgetApps(device: string): void {
  phones.forgetAllowed(entryOf(device).id);
  remoteChanged();
}

export async function learnedRoads(device: string): Promise<LearnedRoad[]> {
  const { id } = entryOf(device);
  const { routes } = await phones.routes(id).load();
  // An ask such as `Send {v1} to {v2}` is shown as `Send … to …`.
  const shown = ({ id: road, app, asks: [ask = ''], steps, used }: (typeof routes)[number]) => ({
    id: road,
    app: phones.appName(id, app) ?? app,
    ask: ask.replace(/\{v\d+\}/g, '…'),
    steps: steps.length,
    used,
  });
  return routes.sort((a, b) => b.used - a.used).map(shown);
}

export async function forgetRoad(device: string, road: string): Promise<void> {
  await phones.routes(entryOf(device).id).remove(road);
}

/**
 * The native from `remoteNative` heeds only the tier, so the switch is checked here, through
 * `remotePhone`.
 */
const nativeInUse = () => {
  const phone = phones.remotePhone();
  if (!phone) throw new Error('device gone');
  return phones.remoteNative(phone.id);
};

export const phoneApps = () => nativeInUse().apps({});

/** Opens an app on a background screen of its own, for a look at what an agent has left there. */
export async function readApp(pkg: string, ocr: boolean): Promise<string[]> {
  const native = nativeInUse();
  const own = { lane: 'look' };
  // Outside the `try`, so a failed `prepare` is not followed by a `release`.
  await native.prepare(own);
  try {
    await native.launch({ ...own, pkg, resume: true });
    const { elements } = await native.observe({ ...own, ocr });
    return elements.flatMap(({ text, desc }) => text || desc || []);
  } finally {
    // A failed release is swallowed, so it replaces neither the texts read nor an earlier error.
    await native.release(own).catch(() => {});
  }
}
