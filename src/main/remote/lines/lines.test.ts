/*
 * Checks how this computer becomes reachable from outside: address ranking and links, the
 * Tailscale program, and the tunnel. The parsing and link tests pass plain values in and compare
 * results. The route and tunnel tests run real child processes: a script that keeps Tailscale's
 * routes in a temporary file, and a shell script served as a faked download. Both helpers record
 * what was run, so the tests can also prove that nothing ran.
 */
import type { ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TunnelState } from '@lumivane/core/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { addresses, linkTo, pairLink } from './addresses.ts';
import { classifyFailure, findCli, parseServe, parseStatus, tsInfo, tsServe } from './tailscale.ts';
import { assetName, createTunnel, restartWait } from './tunnel.ts';

const HOST = 'mac.tail.ts.net';
const ours = { Proxy: 'http://127.0.0.1:47615' };
/**
 * `more` is spread last, so a case can add a key such as `AllowFunnel` or replace `TCP` and `Web`
 * altogether.
 */
const serving = (handlers: object, more = {}) => ({
  TCP: { 443: { HTTPS: true } },
  Web: { [`${HOST}:443`]: { Handlers: handlers } },
  ...more,
});

it('reads what the tailnet’s program says', () => {
  // The name ends in a dot here but is expected without one, and the capability counts although
  // its value is null.
  const self = { DNSName: `${HOST}.`, CapMap: { 'x/cap/https': null }, TailscaleIPs: ['100.1.2.3'] };
  const ready = { BackendState: 'Running', Self: self };
  expect(parseStatus(ready)).toEqual({ kind: 'ready', dns: HOST, https: true, ips: ['100.1.2.3'] });
  // This `Self` replaces the whole former one, capability included, so only `CertDomains` is left,
  // and a list holding just an empty name must not count as https.
  expect(parseStatus({ ...ready, Self: { DNSName: '' }, CertDomains: [''] })).toMatchObject({ dns: '', https: false });
  expect(parseStatus({ ...ready, BackendState: 'Stopped' })).toEqual({ kind: 'login', backend: 'Stopped' });
  expect(parseStatus(7).kind).toBe('error');
});

// Each row gives a title, a config and the expected view. A target matches with or without scheme
// and closing slash, but only at `/`: the same proxy under `/app` is a conflict. A public route is
// a conflict even where the target is ours.
it.each([
  ['nothing', {}, { kind: 'off' }],
  ['our route', serving({ '/': ours }), { kind: 'ours', only: true }],
  [
    'our route beside another',
    serving({ '/': { Proxy: 'localhost:47615/' }, '/docs': {} }),
    { kind: 'ours', only: false },
  ],
  ['another port', serving({ '/': { Proxy: 'http://127.0.0.1:3000' } }), { kind: 'conflict', why: 'other' }],
  ['our target elsewhere', serving({ '/app': ours }), { kind: 'conflict', why: 'other' }],
  [
    'a public route',
    serving({ '/': ours }, { AllowFunnel: { [`${HOST}:443`]: true } }),
    { kind: 'conflict', why: 'funnel' },
  ],
  ['a forwarded connection', { TCP: { 443: { TCPForward: 'x' } } }, { kind: 'conflict', why: 'other' }],
  ['another port only', { TCP: { 8443: { HTTPS: true } } }, { kind: 'off' }],
])('sees %s on the tailnet’s port', (_, config, view) => {
  expect(parseServe(config, HOST, 47615)).toEqual(view);
});

it('names a failure without repeating what was printed', () => {
  const link = 'https://login.tailscale.com/f/serve?node=1';
  expect(classifyFailure(`Serve is not enabled. Visit ${link} now`, false)).toEqual({
    ok: false,
    code: 'https-off',
    url: link,
  });
  // The same failure with a link to a foreign host keeps its code but loses the link, so printed
  // text can't choose which page gets opened.
  expect(classifyFailure('Serve is not enabled: https://evil.example/f/serve', false)).toEqual({
    ok: false,
    code: 'https-off',
  });
  // The last text fits no known failure and looks like a key; it must end as the bare code
  // `failed`.
  const codes = ['Access denied: x', 'Logged out.', 'listener already exists', 'tskey-auth-secret'].map(
    (text) => classifyFailure(text, false).code,
  );
  expect(codes).toEqual(['permission', 'login', 'conflict', 'failed']);
  expect(classifyFailure('', true).code).toBe('timeout');
});

it('links a reminder to the address that a device’s browser knows, or else to its app', () => {
  // The place already holds an escaped slash. Encoding turns its `%` into `%25`, so `c%2Fy`
  // becomes `c%252Fy`, and decoding once gives back exactly this place.
  const place = 'bots/b_x/c%2Fy';
  const leadsHere = (host: string) => host === '192.168.1.5';
  expect(linkTo(place, 'http://192.168.1.5:47615', leadsHere)).toBe(
    'http://192.168.1.5:47615/?open=bots%2Fb_x%2Fc%252Fy',
  );
  expect(linkTo(place, 'https://former.example', leadsHere)).toBeUndefined();
  expect(linkTo(place, undefined, leadsHere)).toBe(`lumivane://${place}`);
});

it('looks for the tailnet’s program in its usual places', () => {
  const there =
    (...paths: string[]) =>
    (path: string) =>
      paths.includes(path);
  const app = '/Applications/Tailscale.app/Contents/MacOS/Tailscale';
  expect(findCli({ PATH: '' }, 'darwin', there(app))).toBe(app);
  expect(findCli({ PATH: '/x:/opt/ts' }, 'linux', there('/opt/ts/tailscale'))).toBe('/opt/ts/tailscale');
  // A program named by the variable rules out the usual places: `/gone` is missing, so the result
  // is null although `/usr/bin/tailscale` exists.
  expect(findCli({ KQ_TAILSCALE_BIN: ' /gone ' }, 'linux', there('/usr/bin/tailscale'))).toBeNull();
});

/** A stand-in that keeps the served routes in a file, as the real program does. */
function fakeTailscale() {
  const folder = mkdtempSync(join(tmpdir(), 'tailnet-'));
  const program = join(folder, 'tailscale');
  writeFileSync(join(folder, 'serve.json'), '{}');
  writeFileSync(
    program,
    `#!${process.execPath}
const fs = require('fs'), args = process.argv.slice(2), file = ${JSON.stringify(join(folder, 'serve.json'))};
fs.appendFileSync(${JSON.stringify(join(folder, 'log'))}, args.join(' ') + '\\n');
if (args[0] === 'status') console.log(JSON.stringify({ BackendState: 'Running', CertDomains: ['${HOST}'], Self: { DNSName: '${HOST}.' } }));
else if (args[1] === 'status') console.log(fs.readFileSync(file, 'utf8'));
else if (args.includes('off')) fs.writeFileSync(file, '{}');
else fs.writeFileSync(file, JSON.stringify({ TCP: { 443: { HTTPS: true } }, Web: { '${HOST}:443': { Handlers: { '/': { Proxy: args.at(-1) } } } } }));
`,
  );
  // A newly written file isn't executable, and without this bit the program couldn't be started.
  chmodSync(program, 0o755);
  // The script logs every call, queries too. Dropping those that end in `status --json` leaves the
  // calls that change routes.
  const changes = () =>
    readFileSync(join(folder, 'log'), 'utf8')
      .split('\n')
      .filter((line) => line && !line.endsWith('status --json'));
  return {
    program,
    changes,
    serve: (config: unknown) => writeFileSync(join(folder, 'serve.json'), JSON.stringify(config)),
  };
}

it('adds and removes its own route in the tailnet, and no other', async () => {
  const { program, changes, serve } = fakeTailscale();
  expect(await tsInfo(47615, program)).toMatchObject({ state: 'ready', url: `https://${HOST}`, serve: 'off' });
  // The second `true` finds the route in place and must not run the program again, so three calls
  // leave two changes in the log.
  for (const on of [true, true, false]) expect(await tsServe(on, 47615, program)).toEqual({ ok: true });
  expect(changes()).toEqual(['serve --bg --https=443 http://127.0.0.1:47615', 'serve --https=443 off']);
  serve(serving({ '/': { Proxy: 'http://127.0.0.1:3000' } }));
  expect(await tsServe(true, 47615, program)).toEqual({ ok: false, code: 'conflict' });
  // Switching off succeeds while another route holds the port, yet leaves it alone: the log still
  // has two entries.
  expect(await tsServe(false, 47615, program)).toEqual({ ok: true });
  expect(changes()).toHaveLength(2);
});

/** A tunnel whose program is the given script, fetched from a release that names its digest. */
function tunnelOf(script: string, digest?: string) {
  // The padding stands in a shell comment, so it takes the file past a million bytes without
  // altering what the script does.
  const program = Buffer.from(`#!/bin/sh\n${script}\n#${'x'.repeat(1_000_001)}`);
  const sha256 = digest ?? createHash('sha256').update(program).digest('hex');
  const name = assetName(process.platform, process.arch);
  const release = { assets: [{ name, digest: `sha256:${sha256}`, browser_download_url: 'https://host/file' }] };
  // Each call builds a new `Response`, because a body can be read only once.
  const fetched = vi.fn(async (url: string) =>
    url.endsWith('/file') ? new Response(program) : Response.json(release),
  );
  const children: ChildProcess[] = [];
  const tunnel = createTunnel({
    folder: join(mkdtempSync(join(tmpdir(), 'tunnel-')), 'bin'),
    fetch: fetched,
    start: (spawn) => {
      const child = spawn();
      children.push(child);
      return child;
    },
    released() {},
  });
  const states: TunnelState[] = [];
  tunnel.onTunnel((state) => states.push(state));
  onTestFinished(tunnel.stopTunnel);
  const until = (done: (state: TunnelState) => boolean) =>
    vi.waitFor(() => expect(done(tunnel.tunnelState())).toBe(true), { timeout: 8000 });
  return { tunnel, states, children, fetched, until };
}

it('opens a tunnel with a program that is the published one, and opens it again when it breaks', async () => {
  const address = 'https://quiet-bird.trycloudflare.com';
  // `exec` puts `sleep` in the shell's place under the same pid, so the kill below ends the whole
  // program and leaves no orphan.
  const { tunnel, states, children, until } = tunnelOf(
    `echo "${address} "; sleep 0.2; echo "Registered tunnel connection"; exec sleep 60`,
  );
  // Two starts at once must share one program: together with the one restart, `children` ends at
  // two.
  await Promise.all([tunnel.startTunnel(1), tunnel.startTunnel(1)]);
  await until(({ url }) => url === address);
  // The set drops repeated states and keeps the order in which each first appeared.
  expect([...new Set(states.map(({ state }) => state))]).toEqual(['downloading', 'starting', 'ready']);
  process.kill(children[0]!.pid!, 'SIGKILL');
  // Waiting for `starting` comes first, since the address from before the kill could otherwise
  // satisfy the next wait at once.
  await until(({ state }) => state === 'starting');
  await until(({ url }) => url === address);
  expect(children).toHaveLength(2);
  tunnel.stopTunnel();
  expect(tunnel.tunnelState()).toEqual({ state: 'off', url: null, error: null, progress: 0 });
  // From the second try the wait doubles, 4000, 8000, 16000, until it is capped at 60000.
  expect([1, 2, 3, 4, 9].map(restartWait)).toEqual([500, 4000, 8000, 16_000, 60_000]);
});

it('runs nothing that is not what the publisher has published', async () => {
  const { tunnel, children } = tunnelOf('exit', 'a'.repeat(64));
  // A digest that doesn't match makes no rejection here: the start resolves, and the failure shows
  // in the state.
  await tunnel.startTunnel(1);
  expect(tunnel.tunnelState()).toMatchObject({ state: 'error', error: expect.any(String) });
  expect(children).toHaveLength(0);
});

it('lists the computer’s addresses, and puts them into the code’s picture', () => {
  const at = (address: string, mac = '') => [{ address, mac, family: 'IPv4', internal: false } as never];
  const list = addresses({ en0: at('192.168.1.5'), utun3: at('100.128.0.1'), utun4: at('100.100.1.2') });
  expect(list.map(({ kind }) => kind)).toEqual([
    expect.stringContaining('Wi-Fi'),
    'utun3',
    expect.stringContaining('Tailscale'),
  ]);
  // Four entries rank 2, by name, MAC or a 169.254 address, even where the name looks like a real
  // network. `WLAN` ranks 0 and the unrecognised `이더넷` 1, so these two lead.
  const onWindows = addresses({
    'vEthernet (WSL)': at('172.20.0.1', '00:15:5d:01:02:03'),
    'Ethernet 2': at('192.168.56.1', '0a:00:27:00:00:0b'),
    以太网: at('169.254.3.4'),
    'Company VPN': at('10.8.0.2'),
    이더넷: at('10.0.0.7'),
    WLAN: at('192.168.1.5'),
  });
  expect(onWindows.slice(0, 2).map(({ address }) => address)).toEqual(['192.168.1.5', '10.0.0.7']);
  // The null `ts` leaves out `t`, and each local address gets an `l` of its own, in the given
  // order.
  expect(pairLink('012345', 'Mac', { lan: ['http://a:1', 'http://b:1'], ts: null, pub: 'https://p' })).toBe(
    'lumivane://remote?c=012345&h=Mac&u=https%3A%2F%2Fp&l=http%3A%2F%2Fa%3A1&l=http%3A%2F%2Fb%3A1',
  );
});
