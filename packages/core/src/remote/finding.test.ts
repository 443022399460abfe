/*
 * Runs the host finder against a made-up network to check finding, pairing and refusals. `setUp`
 * says who answers at which address and records each request, so that a test can also look at what
 * was sent. The fake computer uses the real key, proof and sealing functions, so a wrong key or
 * code fails here by the same calculation as in use. An address that isn't listed throws, which
 * the finder takes for a computer that is down.
 */
import { expect, it } from 'vitest';
import {
  type AgreedKey,
  createHostFinder,
  exchangeByCode,
  type HostLink,
  kdOf,
  macOf,
  pingMsg,
  sealAnnouncement,
} from './index.ts';

const link: HostLink = {
  rv: 'rv',
  d: '0123456789abcdef',
  hostId: 'host',
  rendezvous: 'https://relay',
  lan: ['http://192.168.1.5:1'],
  ts: null,
  pub: 'https://old.example',
  last: 'http://192.168.1.5:1',
};

/** A network in which the paired computer answers at some addresses, and somebody else at others. */
function setUp(hosts: Record<string, 'host' | 'stranger' | 'revoked' | 'expired'>, announced: string[] = []) {
  const asked: string[] = [];
  let agreed: AgreedKey | undefined;
  const answer = (status: number, body: unknown) => new Response(JSON.stringify(body), { status });
  const finder = createHostFinder({
    async send(url, { headers, body }) {
      asked.push(`${url} ${JSON.stringify(headers ?? {})} ${body ?? ''}`);
      const { origin, pathname, searchParams } = new URL(url);
      // The relay hands out the same lines whatever topic is asked for.
      if (origin === link.rendezvous) return new Response(announced.join('\n'));
      const who = hosts[origin];
      if (!who) throw new Error('unreachable');
      if (pathname === '/ping') {
        // Pairing pings without `d` and `n`, since there is no key yet, and gets only the app's
        // name back.
        const [d, n] = [searchParams.get('d'), searchParams.get('n')];
        // A stranger signs with a key made from another `rv`, so its proof doesn't match and the
        // client reports an imposter.
        const key = kdOf(who === 'stranger' ? 'other' : link.rv);
        const proof = d && n && macOf(key, pingMsg(n, link.hostId, d, 5));
        return answer(200, { app: 'lumivane', ...(proof && { proof, hostId: link.hostId, t: 5 }) });
      }
      if (pathname === '/pair') {
        const { share, proof } = JSON.parse(body ?? '');
        // Pairing takes two requests: the first brings the device's share, the second the proof
        // made from the agreed key.
        if (share) {
          const exchange = exchangeByCode('123456', 'host');
          agreed = exchange.agree(share);
          return answer(200, { round: '1', share: exchange.share });
        }
        if (proof !== agreed?.proof && who !== 'stranger') return answer(403, { error: '配对码不对' });
        // `d` travels under the name `device`, and `last` is left out because the finder fills it
        // with the address that answered.
        const { d: device, last: _, ...rest } = link;
        const given = { ...rest, device, host: 'Desk.local', token: 'secret' };
        // `AAAA` is only three bytes, too short for the tag of a sealed text, so opening it
        // throws.
        return answer(200, { sealed: who === 'stranger' ? 'AAAA' : agreed?.seal(JSON.stringify(given)) });
      }
      return who === 'host' ? answer(200, {}) : answer(401, who === 'expired' ? { error: 'expired' } : {});
    },
    // The clock stands still and equals the `t` of the ping, so the offset is 0 and a proved
    // address stays proved.
    now: () => 5,
    randomBytes: (count) => new Uint8Array(count),
  });
  return { finder, asked };
}

/**
 * With `u` and `t` null, the finder keeps the link's own `pub` and `ts`; only the near addresses
 * change.
 */
const announcement = (l: string[], at: number) =>
  JSON.stringify({ event: 'message', message: sealAnnouncement(link.rv, { u: null, l, t: null, at }) });

it('finds the computer where it was, or where it says that it is now, and tells a stranger nothing', async () => {
  const home = setUp({ [link.last]: 'host' });
  expect(await home.finder.resolveHost(link)).toEqual({ url: link.last, next: link });
  // The old address now belongs to a stranger. Of the two announced addresses only the newer one
  // answers, and `junk` must not spoil the lines before it.
  const moved = setUp({ [link.last]: 'stranger', 'http://10.0.0.7:1': 'host' }, [
    announcement(['http://10.0.0.1:1'], 1),
    announcement(['http://10.0.0.7:1'], 2),
    'junk',
  ]);
  const next = { ...link, lan: ['http://10.0.0.7:1'], last: 'http://10.0.0.7:1' };
  expect(await moved.finder.resolveHost(link)).toEqual({ url: next.last, next });
  // The stranger may see the ping, but neither the check nor a signature.
  expect(moved.asked.filter((line) => line.startsWith(link.last)).join()).not.toMatch(/authorization|check/);
  await expect(moved.finder.botLogin(link.last, link)).rejects.toThrow('offline: imposter');
  expect(await setUp({}).finder.resolveHost(link)).toBeNull();
});

// In the third row the answers at the announced addresses replace the old refusal. Nobody answers
// there, so the outcome is null and the pairing is kept.
it.each([
  ['revoked', [], { revoked: true }],
  ['expired', [], { revoked: true, expired: true }],
  // The old address may belong to another computer by now.
  ['revoked', [announcement(['http://10.0.0.1:1'], 1)], null],
] as const)('reports a pairing that is %s, unless the computer has moved', async (state, announced, outcome) => {
  expect(await setUp({ [link.last]: state }, [...announced]).finder.resolveHost(link)).toEqual(outcome);
});

// A near address wins over `ts`, and `ts` is tried only when coming from `pub`. From `ts` the
// public address is not tried, and from a near one nothing is asked at all.
it.each([
  ['https://old.example', [link.last, 'http://100.64.0.1:1'], link.last],
  ['https://old.example', ['http://100.64.0.1:1'], 'http://100.64.0.1:1'],
  ['http://100.64.0.1:1', ['https://old.example'], null],
  [link.last, [link.last], null],
])('from %s, with %j in reach, goes on to %s', async (current, reachable, closer) => {
  const { finder } = setUp(Object.fromEntries(reachable.map((url) => [url, 'host' as const])));
  expect(await finder.findCloserAddress({ ...link, ts: 'http://100.64.0.1:1' }, current)).toBe(closer);
});

it('pairs by a code, with an answer that nobody on the line can read', async () => {
  const { finder, asked } = setUp({ 'http://desk.local:47615': 'host' });
  const me = { name: 'Laptop', kind: 'computer' };
  // Another code leads to another key, so the proof differs and the host answers 403.
  await expect(finder.pairHost('desk.local', '000 000', me)).rejects.toThrow('invalid: 配对码不对');
  // The first address is unreachable and drops out. The second loses its blank and slash and gets
  // the default port.
  expect(await finder.pairHost(['10.0.0.9', ' desk.local/'], '123 456', me)).toEqual({
    ...link,
    name: 'Desk',
    last: 'http://desk.local:47615',
  });
  expect(asked.at(-2)).toContain('Laptop');
  expect(asked.join('\n')).not.toMatch(/123 ?456|secret/);
  const stranger = setUp({ 'http://10.0.0.9:47615': 'stranger' });
  await expect(stranger.finder.pairHost('10.0.0.9', '123456', me)).rejects.toThrow('invalid: 那里回应的不是');
  expect(stranger.asked.join('\n')).not.toContain('123456');
  await expect(finder.pairHost('10.0.0.9', '123456', me)).rejects.toThrow('offline: unreachable');
  // This is no web address, so it is turned down before anything is sent.
  await expect(finder.pairHost('file:///etc/passwd', '123456', me)).rejects.toThrow('invalid: address');
});
