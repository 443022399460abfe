/**
 * The application writes `kq-media://vault/…`; the browser loads the same from an origin of its own below
 * `lumivane.localhost`. The address of each scheme holds a part that is new at every start.
 */
export type AddressTable = Record<string, string>;

const parts = (address: string) => /^([a-z][a-z0-9-]*):\/\/([^/?#]*)(.*)$/i.exec(address);

/** A prefix with `*` carries the address's host in its own host, any other as the first part of its path. */
export function toPageAddress(address: string, table: AddressTable): string {
  const [, scheme = '', host = '', rest = ''] = parts(address) ?? [];
  const name = scheme.toLowerCase();
  if (!Object.hasOwn(table, name)) return address;
  const prefix = table[name]!;
  return prefix.includes('*') ? prefix.replace('*', () => host) + (rest || '/') : `${prefix}/${host}${rest}`;
}

export function fromPageAddress(address: string, table: AddressTable): string {
  for (const [scheme, prefix] of Object.entries(table)) {
    const [start = '', end] = prefix.split('*');
    if (!address.startsWith(start)) continue;
    const rest = address.slice(start.length);
    if (end === undefined) {
      if (rest.startsWith('/')) return `${scheme}://${rest.slice(1)}`;
      continue;
    }
    const at = rest.indexOf(end);
    const host = rest.slice(0, at);
    if (at > 0 && /^[\w-]+$/.test(host)) return `${scheme}://${host}${rest.slice(at + end.length)}`;
  }
  return address;
}
