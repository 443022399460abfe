export type { Service } from './bus.ts';

/** The bus itself, of which other objects are asked. */
export const BROKER = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** The bus over which the programs of a Linux desktop speak. This loads its library. */
export const loadSessionBus = () => import('./bus.ts');
