import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createHostFinder, deviceName, distanceOf, type PairedHost } from '@lumivane/core/remote';

/** The relay of a computer that names none. */
const PUBLIC_RELAY = 'https://ntfy.sh';
const TAILNET_MS = 5000;
/** How long the public address waits for the tailnet's to answer. */
const PUBLIC_HEAD_START_MS = 400;

/** The app's page may send requests to any address; the app itself carries them out. */
export const finder = createHostFinder<Response>({
  send: (url, request, timeout) => fetch(url, { ...request, cache: 'no-store', signal: AbortSignal.timeout(timeout) }),
  now: Date.now,
  randomBytes: (count) => crypto.getRandomValues(new Uint8Array(count)),
});

const timeOf = (base: string) => (base.startsWith('https:') ? 12_000 : 3000);

/** Pairs with the computer behind the first address that takes the code. Rejects with a text for the user. */
export async function pairComputer(
  addresses: readonly string[],
  code: string,
  { askToPair }: Pick<typeof finder, 'askToPair'> = finder,
): Promise<PairedHost> {
  let problem = tx('连不上电脑：确认电脑上的 lumivane 开着、打开了「手机远程」');
  for (const base of addresses) {
    const answer = await askToPair(base, code, { name: deviceName(navigator) ?? tx('手机') }, timeOf(base)).catch(
      () => null,
    );
    if (!answer) continue;
    if (!('refused' in answer)) return { ...answer, rendezvous: answer.rendezvous || PUBLIC_RELAY };
    problem = answer.refused || tx('配对失败');
    if (answer.status === 403 || answer.status === 429) break;
  }
  throw new Error(problem);
}

let working: { of: string; url: Promise<string | null> } | undefined;

async function race(pairing: PairedHost): Promise<string | null> {
  const { lan, ts, pub, last } = pairing;
  const all = [...new Set([...lan, ts, pub, last])].filter((base) => base !== null);
  const near = (base: string) => (lan.includes(base) ? 'lan' : distanceOf(base, pairing));
  const hasTailnet = all.some((base) => near(base) === 'ts');
  const tries = all.map(async (base) => {
    const distance = near(base);
    if (distance === 'pub' && hasTailnet) await new Promise((resolve) => setTimeout(resolve, PUBLIC_HEAD_START_MS));
    const check = await finder.checkAddress(base, pairing, { lan: 3000, ts: TAILNET_MS, pub: 5000 }[distance]);
    return check === 'ok' ? base : Promise.reject(new Error(check));
  });
  return Promise.any(tries).catch(() => null);
}

/** Where the computer answers requests beside its page; null when it has to be looked for, which then begins. */
async function workingAddress(pairing: PairedHost): Promise<string | null> {
  if (working?.of !== pairing.rv) working = { of: pairing.rv, url: race(pairing) };
  const asked = working;
  const url = await asked.url;
  if (url || working !== asked) return url;
  working = undefined;
  void finder.resolveHost(pairing).then((found) => {
    if (found && 'url' in found) working ??= { of: pairing.rv, url: Promise.resolve(found.url) };
  });
  return null;
}

/** Asks the computer for the vector of a search query. Null when it can't be reached. */
export async function remoteQueryVector(
  pairing: PairedHost | null,
  query: string,
): Promise<{ modelKey: string; vector: Float32Array } | { error: string } | null> {
  const base = pairing && (await workingAddress(pairing));
  if (!base) return null;
  const headers = { 'content-type': 'application/json' };
  const request = { method: 'POST', headers, body: JSON.stringify({ q: query }) };
  const answer = await finder.hostRequest(base, pairing, '/embed', base.startsWith('https:') ? 6000 : 4000, request);
  const body = 'res' in answer ? await answer.res.json().catch(() => null) : null;
  const { error, modelKey, v } = isRecord(body) ? body : {};
  if ('res' in answer && answer.res.status === 409)
    return { error: typeof error === 'string' && error ? error : tx('电脑上没打开语义搜索') };
  if ('res' in answer && answer.res.ok && typeof v === 'string')
    return {
      modelKey: String(modelKey),
      vector: new Float32Array(Uint8Array.from(atob(v), (c) => c.charCodeAt(0)).buffer),
    };
  working = undefined;
  return null;
}
