// Pushes to phones through an ntfy server. They say how many things wait, and nothing of what they are.
import { randomBytes } from 'node:crypto';
import { BlockList, isIP } from 'node:net';
import type { PushMode } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { publishPush } from '../../push-relay/index.ts';
import { readForChange, writeRecord } from '../../records/index.ts';

/**
 * Compared with the resolved origin in `sendPush`, so it must stay a bare origin, with no path or
 * final slash.
 */
export const PUBLIC_NTFY = 'https://ntfy.sh';
/**
 * Stored topics must match this when settings are read, so it has to accept whatever `topicFor`
 * makes.
 */
const TOPIC = /^jxo[\w-]{20,60}$/;

export interface PushCfg {
  mode: PushMode;
  server?: string;
  /** By device. Whoever knows a topic can read it, so it never goes into a log. */
  topics: Record<string, string>;
}

const privateNets = new BlockList();
for (const net of ['127.0.0.0/8', '10.0.0.0/8', '192.168.0.0/16', '169.254.0.0/16', '172.16.0.0/12']) {
  const [address, bits] = net.split('/');
  privateNets.addSubnet(address!, Number(bits));
}
privateNets.addAddress('::1', 'ipv6');
privateNets.addSubnet('fc00::', 7, 'ipv6');
privateNets.addSubnet('fe80::', 10, 'ipv6');

function isPrivate(hostname: string): boolean {
  // A URL keeps the brackets around an IPv6 host, and `isIP` would not recognise the address with
  // them.
  const host = hostname.replace(/^\[|\]$/g, '');
  const family = isIP(host);
  // Names are matched at their end, so `nas.local` passes and `localhost.example.com` does not.
  return family ? privateNets.check(host, family === 4 ? 'ipv4' : 'ipv6') : /(^|\.)localhost$|\.local$/.test(host);
}

/** The origin of an address that is https, or http on a private network. */
export function normalizeServer(raw: unknown): string | undefined {
  const text = typeof raw === 'string' ? raw.trim() : '';
  const url = text && text.length <= 200 && URL.parse(/^[a-z]+:\/\//i.test(text) ? text : `https://${text}`);
  if (!url || url.username || url.password) return undefined;
  return url.protocol === 'https:' || (url.protocol === 'http:' && isPrivate(url.hostname)) ? url.origin : undefined;
}

/**
 * A custom server is checked again here, because `settingsIn` accepts any string from the file.
 * Mode `off` gives undefined, which stops both links and pushes.
 */
export const serverOf = ({ mode, server }: PushCfg): string | undefined =>
  mode === 'public' ? PUBLIC_NTFY : mode === 'custom' ? normalizeServer(server) : undefined;

function settingsIn({ mode, server, topics }: JsonRecord): PushCfg {
  // Bad topics are dropped one by one, and the good ones beside them stay.
  const isTopic = (entry: [string, unknown]): entry is [string, string] =>
    typeof entry[1] === 'string' && TOPIC.test(entry[1]);
  return {
    mode: mode === 'public' || mode === 'custom' ? mode : 'off',
    ...(typeof server === 'string' && { server }),
    topics: Object.fromEntries(Object.entries(isRecord(topics) ? topics : {}).filter(isTopic)),
  };
}

export type PushCfgStore = ReturnType<typeof createPushCfg>;

export function createPushCfg(file: string) {
  let settings: PushCfg | undefined;
  // Read once, then kept in memory. When reading throws, nothing is cached, so the next call tries
  // again.
  const load = (): Readonly<PushCfg> =>
    (settings ??= settingsIn(readForChange(file, (stored) => (isRecord(stored) ? stored : undefined)) ?? {}));
  function get(): Readonly<PushCfg> {
    try {
      return load();
    } catch {
      // Readers see pushes as off when the file can't be read. `save` calls `load` itself, so
      // there the error goes up before the file is overwritten with these defaults.
      return settingsIn({});
    }
  }
  const knows = (device: string) => Object.hasOwn(get().topics, device);

  function save(change: Partial<PushCfg>): void {
    const next = { ...load(), ...change };
    writeRecord(file, next);
    // Set only after the write, so that a write that throws leaves the old settings in force.
    settings = next;
  }

  function topicFor(device: string): string {
    // 24 random bytes give 32 base64url characters, within the 20 to 60 that `TOPIC` allows.
    if (!knows(device)) save({ topics: { ...get().topics, [device]: `jxo${randomBytes(24).toString('base64url')}` } });
    return get().topics[device]!;
  }

  return {
    ...{ get, topicFor },

    /** False, with nothing changed, for an unknown mode or an own server that is refused. */
    set(mode: unknown, raw?: unknown): boolean {
      const server = normalizeServer(raw);
      // The stored server is kept in both modes, since `save` lays the change over the old
      // settings.
      if (mode === 'off' || mode === 'public') save({ mode });
      else if (mode === 'custom' && server) save({ mode, server });
      else return false;
      return true;
    },

    drop(device: string): void {
      const { [device]: _, ...topics } = get().topics;
      if (knows(device)) save({ topics });
    },

    /** What the phone's ntfy app subscribes with. */
    linkFor(device: string): string | null {
      // With no server the result is null before `topicFor` runs, so no topic is made. Otherwise
      // asking for a link creates and saves a missing topic.
      const url = URL.parse(serverOf(get()) ?? '');
      return url && `ntfy://${url.host}/${topicFor(device)}${url.protocol === 'http:' ? '?secure=false' : ''}`;
    },
  };
}

/** To each of these phones that has a topic, with what a tap opens there. A failure is only logged. */
export async function sendPush(
  settings: PushCfg,
  phones: ReadonlyMap<string, string | undefined>,
  count: number,
  sayTo: (device: string, say: () => string) => string = (_, say) => say(),
): Promise<void> {
  const server = serverOf(settings);
  if (!server) return;
  if (server === PUBLIC_NTFY && process.env.KQ_USER_DATA)
    return console.log('[corvash-push] test env: public ntfy skipped');
  // A function, so that `sayTo` can have the text made in each device's language.
  const text = () => (count > 1 ? tx('{n} 件事等你', { n: count }) : tx('Corvash 在等你'));

  // A topic left from a device that is not among `phones` is skipped, and a phone without a topic
  // gets none here.
  const topics = Object.entries(settings.topics).filter(([device]) => phones.has(device));
  await Promise.all(
    topics.map(([device, topic]) =>
      publishPush(
        server,
        { topic, title: 'Lumivane', message: sayTo(device, text), click: phones.get(device), priority: 4 },
        'corvash-push',
      ),
    ),
  );
}
