import { randomInt } from 'node:crypto';
import { DEFAULT_DEVICE_PERM, type DevicePerm, isDevicePerm } from '@lumivane/core/device-rights';

const CODE_MS = 600_000;

export interface PairingCode {
  code: string;
  until: number;
  /** What the device that pairs with it will be allowed. */
  perm: DevicePerm;
  /** How often somebody guessed wrong. */
  wrong: number;
}

/** The one code by which a new device can pair; it lives in memory only. */
export function createPairingCode(now: () => number, ended: () => void) {
  let current: PairingCode | null = null;
  let timer: NodeJS.Timeout | undefined;

  function drop(): void {
    clearTimeout(timer);
    current = null;
  }

  return {
    drop,
    /** The code, while it is good. */
    get(): PairingCode | null {
      if (current && now() > current.until) drop();
      return current;
    },
    make(perm?: unknown): PairingCode {
      drop();
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      current = { code, until: now() + CODE_MS, perm: isDevicePerm(perm) ? perm : DEFAULT_DEVICE_PERM, wrong: 0 };
      timer = setTimeout(() => {
        drop();
        ended();
      }, CODE_MS + 1);
      timer.unref();
      return current;
    },
  };
}

export type CodeKeeper = ReturnType<typeof createPairingCode>;
