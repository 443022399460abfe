import type { AppWindow } from '@lumivane/runtime';
import type { BotSocketHandler } from './door/index.ts';
import type { GateVerdict } from './windows/index.ts';

// Where other features have their say in remote access, without it knowing them.

type Gate = (channel: string, args: unknown[]) => GateVerdict | undefined;

let loadGate: () => Promise<Gate> = async () => () => undefined;
const keepers = new Set<(window: AppWindow) => boolean>();
const revoked = new Set<(device: string) => void>();

/** Judges each call of a phone on top of its device's tier; loads once somebody uses remote access. */
export function setRemoteGate(load: () => Promise<Gate>): void {
  loadGate = load;
}

/** Keeps the window of a phone that is away, for as long as `test` says that it is needed. */
export const onVirtualKeepAlive = (test: (window: AppWindow) => boolean): void => void keepers.add(test);

let botSockets: BotSocketHandler | null = null;

/** Takes the connections of paired devices to the bots. */
export function setBotSocketHandler(handler: BotSocketHandler): void {
  botSockets = handler;
}

/** Hears of each device that was removed. */
export const onDeviceRevoked = (listener: (device: string) => void): void => void revoked.add(listener);

export const hooks = {
  loadGate: () => loadGate(),
  botSockets: (): BotSocketHandler | null => botSockets,
  isKept: (window: AppWindow): boolean =>
    [...keepers].some((test) => {
      try {
        return test(window);
      } catch {
        return false;
      }
    }),
  tellRevoked(device: string): void {
    for (const listener of revoked) {
      try {
        listener(device);
      } catch (error) {
        console.error('[remote]', error);
      }
    }
  },
};
