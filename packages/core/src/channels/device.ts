import type { Rights } from './rights.ts';

export interface DeviceRequests {
  /** Differs for every copy of the data folder; empty when it can't be told. */
  'device:home': () => string;
}

export const rights: Rights<DeviceRequests> = { 'device:home': 'never' };
