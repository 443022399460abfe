import type { AddressTable } from '../addresses/index.ts';

/** What the runtime tells a page about itself, as a name that only the injected script sees. */
export interface PageLink {
  socket: string;
  addresses: AddressTable;
  /** Whether the pages come from a development server. */
  developing: boolean;
}

declare const lumivaneLink: PageLink | undefined;

export function pageLink(): PageLink {
  if (typeof lumivaneLink === 'undefined') throw new Error('This page was not opened by the application.');
  return lumivaneLink;
}

/** Shared by the bridge and the page's own scripts, which are bundled apart. */
interface Shared {
  addresses: AddressTable;
  paths: WeakMap<File, string>;
  /** Files whose paths the runtime is about to read. */
  asked: Map<string, File[]>;
}

const place = Symbol.for('lumivane.page');
const holder = globalThis as { [place]?: Shared };

export const shared = (): Shared => holder[place] ?? { addresses: {}, paths: new WeakMap(), asked: new Map() };

export function share(addresses: AddressTable): Shared {
  const value: Shared = { addresses, paths: new WeakMap(), asked: new Map() };
  Object.defineProperty(holder, place, { value: Object.freeze(value) });
  return value;
}
