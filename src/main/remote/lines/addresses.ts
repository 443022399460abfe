import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import type { RemoteAddress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

type Interfaces = ReturnType<typeof networkInterfaces>;

function isTailnet(address: string): boolean {
  const [first = 0, second = 0] = address.split('.').map(Number);
  return first === 100 && second >= 64 && second < 128;
}

const REAL = /^(en|eth|wl|wi)|以太网|无线/i;
const VIRTUAL =
  /virtual|vethernet|vmware|vmnet|vbox|docker|hyper-v|wsl|vpn|zerotier|^(br-|bridge|tap|tun|utun|veth|virbr|wg)/i;
/** What VirtualBox, VMware, Hyper-V and Docker give their networks, which Windows may call "Ethernet 2". */
const VIRTUAL_MAC = /^(0a:00:27|00:50:56|00:15:5d|02:42)/i;

/** How likely a phone beside this computer reaches it there: 0 for a real network, 2 for one inside the computer. */
function distanceOf(name: string, { address, mac }: NetworkInterfaceInfo): number {
  // Such an address means that a network gives out none.
  if (isTailnet(address) || address.startsWith('169.254.') || VIRTUAL.test(name) || VIRTUAL_MAC.test(mac)) return 2;
  return REAL.test(name) ? 0 : 1;
}

function kindOf(name: string, address: string): string {
  if (isTailnet(address)) return tx('Tailscale（在外面也能连）');
  return /^(en|eth|wl|wi)/i.test(name) ? tx('局域网（同一个 Wi-Fi）') : name;
}

/** Every IPv4 address of this computer by which others can reach it, those of real networks first. */
export const addresses = (interfaces: Interfaces = networkInterfaces()): RemoteAddress[] =>
  Object.entries(interfaces)
    .flatMap(([name, entries = []]) => entries.map((entry) => ({ name, entry })))
    .filter(({ entry }) => entry.family === 'IPv4' && !entry.internal)
    .sort((one, other) => distanceOf(one.name, one.entry) - distanceOf(other.name, other.entry))
    .map(({ name, entry: { address } }) => ({ address, kind: kindOf(name, address) }));

/**
 * What opens a place of the interface on a device that knows this computer by the address `page`, or by its app. Nothing
 * where the address leads here no more: a relay keeps the link, so it holds no right to anything.
 */
export function linkTo(place: string, page: string | undefined, leadsHere: (host: string) => boolean) {
  const host = page && URL.parse(page)?.hostname;
  if (!host) return `lumivane://${place}`;
  return leadsHere(host) ? `${page}/?open=${encodeURIComponent(place)}` : undefined;
}

export interface Reachable {
  lan: string[];
  ts: string | null;
  pub: string | null;
}

/** What the pairing code's picture says: the phone app tries each address with the code. */
export function pairLink(code: string, host: string, { lan, ts, pub }: Reachable): string {
  const query = new URLSearchParams({ c: code, h: host });
  if (pub) query.set('u', pub);
  if (ts) query.set('t', ts);
  for (const address of lan) query.append('l', address);
  return `lumivane://remote?${query}`;
}
