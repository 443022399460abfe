/*
 * Pins down the guards' rules: which Host and Origin headers are accepted, which address counts as
 * a request's source, and how the stores in memory limit and forget. The tables hold near misses
 * beside the accepted forms, so that a looser comparison fails. The store tests share one clock
 * that is moved by hand, which puts the limits of time at exact milliseconds.
 */
import { describe, expect, it } from 'vitest';
import {
  createBackoff,
  createLimiter,
  createReplayCache,
  createTickets,
  idleExpired,
  mergeableDelta,
} from './limits.ts';
import { guardRequest, hostHeaderAllowed, originAllowed, stripPort } from './origin.ts';
import { clientIp, type ProxyHeader, subnet } from './source.ts';

const ctx = { hosts: ['mac', 'mac.local', 'mac.tail.ts.net', 'quiet-bird.trycloudflare.com'], devOrigins: [] };
/**
 * Not among the hosts of `ctx`: an IP address is accepted as such, like any single name under
 * `.local`.
 */
const lan = '192.168.1.5:47615';

describe('whether a request is meant for this computer', () => {
  it.each([
    [lan, true],
    ['[::1]:47615', true],
    ['fe80::1', true],
    ['localhost.:47615', true],
    ['MAC.local:47615', true],
    ['any-name.local', true],
    ['mac.tail.ts.net', true],
    ['192.168.1.5.evil.example', false],
    ['localhost.evil.example', false],
    ['app.localhost:47615', false],
    ['mac.tail.ts.net.evil.example', false],
    ['evil.example.:47615', false],
    ['mac@evil.example', false],
    ['evil.example#mac.local', false],
    ['a b', false],
    ['', false],
    [undefined, false],
    [[lan, lan], false],
  ])('as host %s: %s', (host, allowed) => {
    expect(hostHeaderAllowed(host, ctx)).toBe(allowed);
  });

  // Scheme defaults count: `https` with `:443` equals the bare name, while another port, a path or
  // a user name makes the origin a different one.
  it.each([
    [undefined, lan, true],
    [`http://${lan}`, lan, true],
    ['https://mac.tail.ts.net', 'mac.tail.ts.net', true],
    ['https://mac.tail.ts.net:443', 'mac.tail.ts.net', true],
    ['capacitor://localhost', lan, true],
    ['http://[::1]:47615', '[::1]:47615', true],
    ['https://mac.tail.ts.net:8443', 'mac.tail.ts.net', false],
    ['http://192.168.1.5:47616', lan, false],
    [`http://${lan}/x`, lan, false],
    [`http://u:p@${lan}`, lan, false],
    ['http://evil.example:47615', 'evil.example:47615', false],
    ['http://localhost:5173', lan, false],
    ['null', lan, false],
    ['', lan, false],
  ])('from origin %s at %s: %s', (origin, host, allowed) => {
    expect(originAllowed(origin, host, ctx)).toBe(allowed);
  });

  it('refuses another site’s request, and lets its visitors follow a link here', () => {
    const headers = { host: lan, 'sec-fetch-site': 'cross-site' };
    expect(guardRequest(headers, ctx)).toMatchObject({ status: 403, why: 'cross-site without origin' });
    expect(guardRequest(headers, { ...ctx, visit: true })).toEqual({ ok: true });
    // Origin and host agree here, as when a foreign name points at this computer. The host alone
    // has to refuse it, with 421 instead of 403.
    expect(guardRequest({ host: 'evil.example', origin: 'http://evil.example' }, ctx)).toMatchObject({ status: 421 });
  });

  it('reads a bare host', () => {
    expect(['[::1]:1', '::1', 'A.b.:80', '', undefined].map(stripPort)).toEqual(['::1', '::1', 'a.b', '', '']);
  });
});

describe('who a request comes from', () => {
  // Which forwarding header is believed depends on the host name that the request came under.
  const proxies = (host: string): ProxyHeader[] => {
    if (host === 'mac.tail.ts.net') return ['x-forwarded-for'];
    return host === 'quiet-bird.trycloudflare.com' ? ['cf-connecting-ip'] : [];
  };
  // Both headers are sent in every case, so a row also shows which of them is ignored: a peer that
  // is not this computer keeps its own address. Of the forwarded list the last entry counts, not
  // the first, which a caller could have written.
  const both = { 'cf-connecting-ip': '8.8.4.4', 'x-forwarded-for': '1.1.1.1, 100.64.0.7' };
  it.each([
    ['192.168.1.9', lan, '192.168.1.9'],
    ['::ffff:10.0.0.2', 'mac.tail.ts.net', '10.0.0.2'],
    ['127.0.0.1', '127.0.0.1:47615', '127.0.0.1'],
    ['::ffff:127.0.0.1', 'mac.tail.ts.net', '100.64.0.7'],
    ['::1', 'quiet-bird.trycloudflare.com', '8.8.4.4'],
    [undefined, lan, 'unknown'],
  ])('peer %s under %s is %s', (peer, host, source) => {
    expect(clientIp(peer, { ...both, host }, proxies)).toBe(source);
  });

  it('takes one IPv6 network for one source', () => {
    // The first four groups name the network. They are lower-cased, lose leading zeros and get the
    // zeros that `::` leaves out, so one network has one spelling.
    expect(subnet('2001:DB8:1:2:aaaa:bbbb:cccc:dddd')).toBe('2001:db8:1:2::/64');
    expect(subnet('2001:db8:0001:2::1')).toBe('2001:db8:1:2::/64');
    expect(subnet('fe80::1')).toBe('fe80:0:0:0::/64');
    expect(subnet('192.168.1.9')).toBe('192.168.1.9');
  });
});

describe('the stores that keep strangers slow', () => {
  let time = 0;
  const now = () => time;

  it('opens one connection for each ticket, within its time', () => {
    // The clock is shared by the tests of this group, so each sets it back first.
    time = 0;
    const tickets = createTickets(now);
    const [one, two, three] = [tickets.issue('a', { ip: 'x', v2: true }), tickets.issue('a'), tickets.issue('b')];
    expect(tickets.redeemFull(one.ticket)).toEqual({ device: 'a', meta: { ip: 'x', v2: true } });
    expect(tickets.redeem(one.ticket)).toBeNull();
    tickets.revoke('a');
    expect(tickets.redeem(two.ticket)).toBeNull();
    // A ticket issued at 0 ends at 30,000, and that moment itself is already too late.
    time = 30_000;
    expect(tickets.redeem(three.ticket)).toBeNull();
    for (let count = 0; count < 2100; count++) tickets.issue('c');
    // No ticket expires while the clock stands still, so it is the cap that drops the oldest 100.
    expect(tickets.size()).toBe(2000);
  });

  it('lets a refused caller in again once its window has passed', () => {
    time = 0;
    const limiter = createLimiter({ max: 3, windowMs: 1000, keys: 3, now });
    expect([1, 2, 3, 4].map(() => limiter.hit('a'))).toEqual([true, true, true, false]);
    time = 500;
    expect(limiter.hit('a')).toBe(false);
    // The three hits at 0 are out of the window. Had the refusals at 0 and 500 counted, the one at
    // 500 would still be in it.
    time = 1001;
    expect(limiter.hit('a')).toBe(true);
    for (const key of 'bcdef') limiter.hit(key);
    // Six keys were used and three fit: `d`, `e` and `f` remain.
    expect(limiter.size()).toBe(3);
  });

  it('doubles the wait with each failure, for that source alone', () => {
    time = 0;
    const backoff = createBackoff({ baseMs: 250, capMs: 2000, windowMs: 60_000, free: 1, now });
    const waits = [1, 2, 3, 4, 5].map(() => {
      backoff.fail('a');
      return backoff.wait('a');
    });
    // The first failure is free. Then 250 × 2 gives 500, then 1000 and 2000; the fifth would be
    // 4000 and is capped.
    expect(waits).toEqual([0, 500, 1000, 2000, 2000]);
    expect(backoff.wait('b')).toBe(0);
    time = 61_000;
    expect(backoff.failures('a')).toBe(0);
  });

  it('knows a signed request again, per device', () => {
    time = 0;
    const replays = createReplayCache({ perDevice: 3, now });
    expect([replays.add('a', 'n', 0), replays.add('a', 'n', 0), replays.add('b', 'n', 0)]).toEqual([true, false, true]);
    for (const nonce of 'xyz') replays.add('a', nonce, 0);
    // With `x`, `y` and `z` the device is over its cap of 3, and its oldest nonce goes. The other
    // device keeps its own.
    expect([replays.size('a'), replays.has('a', 'n'), replays.has('b', 'n')]).toEqual([3, false, true]);
    // Nonces added at 0 are kept until 70,000, and the next `add` clears them out, so only `late`
    // is left.
    time = 71_000;
    replays.add('a', 'late', time);
    expect(replays.size('a')).toBe(1);
  });

  it('expires a device after thirty idle days, but not because the clock was set back', () => {
    const day = 86_400_000;
    // Exactly thirty days still pass; one millisecond more does not. The negative age is a last
    // use in the future.
    expect([30 * day, 30 * day + 1, -day].map((ago) => idleExpired(0, ago))).toEqual([false, true, false]);
  });

  it('merges only words without a number', () => {
    const delta = { type: 'delta', text: '你好' };
    expect(mergeableDelta('agent:event', ['chat', delta])).toBe(true);
    // In turn: a number, even 0; no text; a chat that is no string; no event at all.
    for (const args of [['chat', { ...delta, seq: 0 }], ['chat', { type: 'delta' }], [1, delta], ['chat']])
      expect(mergeableDelta('agent:event', args)).toBe(false);
  });
});
