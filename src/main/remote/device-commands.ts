/*
 * Carries out the user's changes to paired devices in the stored settings and passes them on to
 * whatever the device has open. Changes of rights are stored first and then posted to the device's
 * windows, while a removal closes windows and bot connections. Each change that takes effect ends
 * in `changed`, so the settings view follows.
 */
import { type DevicePerm, isDevicePerm, permAllows } from '@lumivane/core/device-rights';
import type { BotSockets, LoginDesk } from './door/index.ts';
import { hooks } from './hooks.ts';
import { type Devices, permOfDevice, rightsOfDevice } from './settings/index.ts';
import type { PhoneWindows } from './windows/index.ts';

export interface DevicePorts {
  devices: Devices;
  windows: PhoneWindows;
  bots: BotSockets;
  login: LoginDesk;
  /** Something that the settings show has changed. */
  changed(): void;
  /** The number of windows has changed. */
  counted(): void;
}

/** What this computer's user does with its paired devices. It reaches their open pages at once. */
export function deviceCommands({ devices, windows, bots, login, changed, counted }: DevicePorts) {
  function rightsChanged(id: string): void {
    const device = devices.find(id);
    // An unknown device gives an empty list, so the assertion in the loop holds.
    for (const window of device ? windows.ofDevice(id) : []) window.post(rightsOfDevice(device!));
    changed();
  }

  return {
    mayOperate(id: string): boolean {
      const device = devices.find(id);
      return device !== undefined && permAllows(permOfDevice(device), 'operate');
    },
    revokeDevice(id: string): void {
      // Removal comes first, so whatever looks the device up during the later steps no longer
      // finds it. Tickets are revoked before the windows close, so a page that loses its window
      // holds none to return with.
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
      // The type does not bind a value that arrives at run time, so an unknown tier is dropped
      // before it can be stored.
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
  };
}
