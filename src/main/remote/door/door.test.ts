/*
 * Starts the real server on a free local port for each test and talks to it with raw requests, the
 * phone's own client functions and WebSockets. `setUp` joins real settings, devices, login,
 * pairing and bot sockets over a temporary folder. The server reads `ahead`, `open`, `signer` and
 * `page` through callbacks, so a test can change them midway, and `beforeEach` sets them back.
 * Most tests pair a phone first and then sign with the key that the pairing gave.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { request as httpRequest } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  BODY_SHA_HEADER,
  botMsg,
  createHostClient,
  exchangeByCode,
  jx2Header,
  kdOf,
  macOf,
  pairByCode,
  pingMsg,
  reqMsg,
  sha256Hex,
  wsMsg,
} from '@lumivane/core/remote';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { saveFileNow, setAside } from '../../save/index.ts';
import { createDevices, createPairingCode, openSettings } from '../settings/index.ts';
import { type BotSocketHandler, createBotSockets, createLogin, createPairing, createRemoteServer } from './index.ts';

interface Answer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  text: string;
  // biome-ignore lint/suspicious/noExplicitAny: each route answers something else.
  json: any;
}

const DAY = 86_400_000;
/**
 * Milliseconds added to the clock of the server's parts and of the signatures alike. Moving it
 * lets time pass without setting phone and computer apart.
 */
let ahead = 0;
let open = true;
let door: ReturnType<typeof setUp>;
const opened = vi.fn();
/**
 * While this is set, `/bytes` belongs to the device with this id; otherwise it needs no signature.
 */
let signer: string | undefined;
let page = new AbortController();
/**
 * 200,000 bytes in which the digit at offset n is n modulo 10, so a piece shows where it was cut.
 */
const BYTES = Buffer.from('0123456789'.repeat(20_000));
/** More than a connection takes before anybody reads. */
const LARGE = Buffer.alloc(2 ** 26);
const now = () => Date.now() + ahead;

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'door-'));
  const pages = join(folder, 'pages');
  for (const name of ['assets', 'pdfjs', 'download/samples']) mkdirSync(join(pages, name), { recursive: true });
  for (const [path, text] of Object.entries({
    'index.html': 'entry',
    'remote.html': 'phone page',
    'widget-host.html': 'widget',
    'assets/a-12345678.js': 'plain',
    'assets/a-12345678.js.gz': 'packed',
    'pdfjs/map.bcmap': 'map',
    'download/samples/tea.zip': 'tea',
  }))
    writeFileSync(join(pages, path), text);
  // Lies beside `pages` and not in it, as the target for paths that try to climb out.
  writeFileSync(join(folder, 'secret.png'), 'secret');
  const settings = openSettings(join(folder, 'remote.json'), { saveFileNow, setAside });
  const devices = createDevices(settings, now);
  const codes = createPairingCode(now, () => {});
  const ipOf = () => '192.168.1.9';
  const login = createLogin({ settings, devices, ipOf, isForwarded: () => false, now });
  const addresses = () => ({ lan: ['http://192.168.1.5:1'], ts: null, pub: null });
  const quiet = { changed() {}, paired() {} };
  const pairing = createPairing({
    settings,
    codes,
    login,
    ipOf,
    addresses,
    rendezvous: 'https://relay',
    now,
    ...quiet,
  });
  // Null stands for a bot host that is not ready. The sockets ask for the handler at each login,
  // so a test can set it after the server has started.
  const host: { take: BotSocketHandler | null } = { take: null };
  const bots = createBotSockets({ devices, login, handler: () => host.take, changed() {} });
  const server = createRemoteServer({
    bots,
    pages,
    login,
    pairing,
    vectors: { warm: async () => {}, vectorOf: async () => ({ modelKey: 'm', vector: new Float32Array([1]) }) },
    guardContext: () => ({ hosts: [], devOrigins: [] }),
    isOpen: () => open,
    onSocket: opened,
    bytesApart(name) {
      // An unknown name gives undefined, which the route answers with 404.
      const bytes = { name: BYTES, large: LARGE }[name];
      return bytes && { bytes, until: page.signal, ...(signer && { onlyFor: signer }) };
    },
    changed() {},
  });
  return { settings, devices, codes, login, server, bots, host };
}

function ask(target: string, options: { method?: string; headers?: Record<string, string>; body?: string } = {}) {
  const { method = 'GET', headers, body } = options;
  const answer = Promise.withResolvers<Answer>();
  // `fetch` would resolve `/%2e%2e/` before sending, set its own `host` header and unpack gzip.
  // The plain request sends path and headers as they stand and returns the raw body.
  const request = httpRequest({ host: '127.0.0.1', port: door.server.state().port, path: target, method, headers });
  request.on('response', async (response) => {
    const text = Buffer.concat(await response.toArray()).toString();
    const json = response.headers['content-type']?.includes('json') ? JSON.parse(text) : null;
    answer.resolve({ status: response.statusCode ?? 0, headers: response.headers, text, json });
  });
  request.on('error', answer.reject);
  request.end(body);
  return answer.promise;
}

interface Pairing {
  device: string;
  rv: string;
  hostId: string;
  token: string;
  perm: string;
}

/** Gives all that went over the line, too. */
async function pairWith(code: string) {
  const line: string[] = [];
  const answer = await pairByCode(
    async (fields) => {
      // The phone asks for `approve` here on its own account. The pairing test expects `operate`,
      // the tier given with the code, so this wish must have no effect.
      const body = JSON.stringify({ ...fields, perm: 'approve' });
      const { status, json, text } = await ask('/pair', { method: 'POST', body });
      line.push(body, text);
      return { status, ok: status === 200, said: json };
    },
    code,
    { name: 'x'.repeat(60) },
  );
  return { answer, line: line.join('\n') };
}

async function pair(perm?: string): Promise<Pairing> {
  const { code } = door.codes.make(perm);
  // Types the code in two groups, as `123 456`, so each pairing also covers the blank between
  // them.
  const { answer, line } = await pairWith(`${code.slice(0, 3)} ${code.slice(3)}`);
  // Neither the code nor a field named `token` may appear in what went over the line; both sides
  // have to derive them.
  expect(line).not.toMatch(new RegExp(`token|${code}`));
  return answer as unknown as Pairing;
}

/**
 * The host id goes into the MAC but not into the header, so a signature made for one computer does
 * not fit another. The random `n` makes each header new, and tests that need a repeat must reuse
 * the returned object.
 */
const signature = ({ device, rv, hostId }: Pairing, method: string, target: string, t = now(), bodySha?: string) => {
  const signed = { d: device, t, n: Math.random().toString(36).slice(2) };
  const s = macOf(kdOf(rv), reqMsg({ ...signed, method, target, hostId, bodySha }));
  return { authorization: jx2Header({ ...signed, s }) };
};

beforeEach(async () => {
  ahead = 0;
  open = true;
  opened.mockReset();
  signer = undefined;
  page = new AbortController();
  vi.spyOn(console, 'warn').mockReturnValue();
  door = setUp();
  // Port 0 lets the system pick a free port, which `state()` then tells.
  await door.server.start(0);
});
afterEach(() => door.server.stop());

it('pairs by the code, once, with the tier that the computer chose', async () => {
  const paired = await pair('operate');
  expect(paired).toMatchObject({ perm: 'operate', rendezvous: 'https://relay', lan: ['http://192.168.1.5:1'] });
  expect(door.settings.loadCfg().devices).toMatchObject([{ id: paired.device, name: 'x'.repeat(40), perm: 'operate' }]);
  expect(JSON.stringify(door.settings.loadCfg())).not.toContain(paired.token);
  // The code was used up by the pairing above, so nothing is on offer and the guess is refused.
  expect((await ask('/pair', { method: 'POST', body: '{"code":"123456"}' })).status).toBe(403);
  const { code } = door.codes.make();
  // Two requests race for one code. Exactly one may win, whichever comes first, hence the sorted
  // statuses.
  const both = await Promise.all([1, 2].map(() => ask('/pair', { method: 'POST', body: JSON.stringify({ code }) })));
  expect(both.map(({ status }) => status).sort()).toEqual([200, 403]);
  expect(both.find(({ status }) => status === 200)?.json).toMatchObject({ token: expect.any(String), perm: 'approve' });
  await pair();
  const names = door.settings.loadCfg().devices.map(({ name }) => name);
  // The 60 letters are cut to 40. The request without a name gets the default, and the third
  // device, whose name is taken, is cut to 36 letters to make room for its number.
  expect(names).toEqual(['x'.repeat(40), '手机', `${'x'.repeat(36)} 2`]);
});

it('slows whoever guesses codes, and keeps the code for the others', async () => {
  const { code } = door.codes.make();
  // Avoids the one case in which the fixed guess would happen to be the right code.
  const wrong = JSON.stringify({ code: code === '000000' ? '000001' : '000000' });
  const statuses: number[] = [];
  for (let tries = 0; tries < 4; tries++) statuses.push((await ask('/pair', { method: 'POST', body: wrong })).status);
  expect(statuses).toEqual([403, 403, 403, 429]);
  expect(door.codes.get()?.code).toBe(code);
  // Even a body of another shape gets 429, so the slowing does not depend on what is sent.
  expect((await ask('/pair', { method: 'POST', body: '{"code":1,"key":"AA"}' })).status).toBe(429);
});

it('counts a device that can’t prove the code as a wrong guess, and takes each proof once', async () => {
  const { code } = door.codes.make();
  const { answer } = await pairWith(code === '000000' ? '000001' : '000000');
  expect(answer).toMatchObject({ status: 403, refused: expect.stringContaining('2') });
  // Opens a round with a share made from the code `1`, which is not the one on offer, so no proof
  // for it can fit.
  const { json } = await ask('/pair', {
    method: 'POST',
    body: JSON.stringify({ share: exchangeByCode('1', 'device').share }),
  });
  const proof = (text: string) =>
    ask('/pair', { method: 'POST', body: JSON.stringify({ round: json.round, proof: text }) });
  // The first proof uses the round up. The second is told that there is no pairing code, although
  // one is still on offer.
  expect([(await proof('a')).status, (await proof('b')).json.error]).toEqual([
    403,
    expect.stringContaining('还没有配对码'),
  ]);
  // One wrong guess comes from `pairWith` and one from proof `a`. Proof `b` met a spent round and
  // does not count.
  expect(door.codes.get()?.wrong).toBe(2);
  expect((await ask('/pair', { method: 'POST', body: '{"share":"AAAA"}' })).status).toBe(400);
});

it('answers a signed request once, and only as it was signed', async () => {
  const phone = await pair();
  const good = signature(phone, 'GET', '/check');
  expect((await ask('/check', { headers: good })).status).toBe(200);
  // The same header again: its nonce is spent, and the refusal names no reason.
  expect((await ask('/check', { headers: good })).json).toEqual({});
  // The query is part of the signed target, so adding `?x=1` breaks the signature.
  expect((await ask('/check?x=1', { headers: signature(phone, 'GET', '/check') })).status).toBe(401);
  // Five minutes are too far off. The answer carries the computer's own time, by which the phone
  // can sign again.
  const late = await ask('/check', { headers: signature(phone, 'GET', '/check', now() - 300_000) });
  expect(late.json).toEqual({ error: 'skew', t: expect.any(Number) });
  const token = { authorization: `Bearer ${phone.token}` };
  // The pairing's token is no longer accepted once the device has signed a request.
  expect((await ask('/check', { headers: token })).json).toEqual({ error: 'v1-locked' });
});

it('refuses what was signed before this start, and strangers without telling why', async () => {
  const phone = await pair();
  const early = signature(phone, 'GET', '/check', door.login.since() - 500);
  // The reason lets the phone sign once more, by the computer's clock.
  expect(await ask('/check', { headers: early })).toMatchObject({ status: 401, json: { error: 'skew' } });
  const stranger = { ...phone, device: 'f'.repeat(16) };
  expect(await ask('/check', { headers: signature(stranger, 'GET', '/check') })).toMatchObject({
    status: 401,
    json: {},
  });
  // Six requests with an empty token must not use up the patience for a phone that signs properly,
  // as the next line checks.
  for (let tries = 0; tries < 6; tries++) await ask('/check', { headers: { authorization: 'Bearer ' } });
  expect((await ask('/check', { headers: signature(phone, 'GET', '/check') })).status).toBe(200);
  let last = await ask('/check', { headers: { authorization: 'JX2 junk' } });
  // Tries until the limit shows itself, with a bound of twelve so that a missing limit fails the
  // test instead of looping on.
  for (let tries = 0; tries < 12 && last.status !== 429; tries++)
    last = await ask('/check', { headers: { authorization: 'JX2 junk' } });
  expect(Number(last.headers['retry-after'])).toBeGreaterThanOrEqual(1);
});

it('knows its phones after the computer’s clock was set back', async () => {
  const phone = await pair();
  // An hour back puts the clock before both the pairing and the server's start, yet a fresh
  // signature must still pass.
  ahead = -3_600_000;
  expect((await ask('/check', { headers: signature(phone, 'GET', '/check') })).status).toBe(200);
});

it('tells an idle and a removed device what became of them, and proves itself to both', async () => {
  const phone = await pair();
  // One minute past thirty days without use.
  ahead = 30 * DAY + 60_000;
  expect((await ask('/check', { headers: signature(phone, 'GET', '/check') })).json).toEqual({ error: 'expired' });
  door.devices.remove(phone.device);
  expect((await ask('/check', { headers: signature(phone, 'GET', '/check') })).json).toEqual({ error: 'revoked' });
  // Only a signature earns the reason `revoked`; the token of the same device gets a bare refusal.
  expect((await ask('/check', { headers: { authorization: `Bearer ${phone.token}` } })).json).toEqual({});
  const nonce = 'n'.repeat(22);
  const proofOf = async (id: string) => {
    const { json } = await ask(`/ping?d=${id}&n=${nonce}`);
    // Known, removed and malformed ids all get the same fields, so the shape of the answer does
    // not tell which devices exist.
    expect(Object.keys(json).sort()).toEqual(['app', 'host', 'hostId', 'proof', 't']);
    return json.proof === macOf(kdOf(phone.rv), pingMsg(nonce, phone.hostId, id, json.t));
  };
  // The device was removed above, and its proof still matches: the key is kept so that the
  // computer can prove itself. For the other two ids the proof does not match the phone's key.
  expect([await proofOf(phone.device), await proofOf('0'.repeat(16)), await proofOf('junk')]).toEqual([
    true,
    false,
    false,
  ]);
  expect(Object.keys((await ask('/ping', { method: 'POST' })).json)).toEqual(['app', 'host']);
});

it('opens one socket for each ticket, to the page that signed for it', async () => {
  const phone = await pair();
  // `cid` goes into the address and `sign` into the MAC. They differ only in the last check, which
  // imitates a ticket taken over by another page.
  const connect = async (cid: string, sign = cid) => {
    const { ticket } = (await ask('/ticket', { method: 'POST', headers: signature(phone, 'POST', '/ticket') })).json;
    const s = macOf(kdOf(phone.rv), wsMsg(ticket, sign, phone.device, phone.hostId));
    const address = `ws://127.0.0.1:${door.server.state().port}/ws?ticket=${ticket}&cid=${cid}&last=7&s=${s}`;
    const outcome = () => {
      const socket = new WebSocket(address);
      return new Promise<string>((resolve) => {
        socket.on('open', () => resolve('open'));
        socket.on('error', (error) => resolve(error.message));
      });
    };
    // Uses the same address twice, one after the other; the second finds the ticket spent.
    return [await outcome(), await outcome()];
  };
  expect(await connect('page')).toEqual(['open', 'Unexpected server response: 401']);
  expect(opened).toHaveBeenCalledExactlyOnceWith(expect.anything(), expect.objectContaining({ id: phone.device }), {
    cid: 'page',
    last: 7,
    apart: false,
  });
  expect((await connect('page', 'other'))[0]).toBe('Unexpected server response: 401');
});

it('hands out the rest of what a page was told to fetch, where the page can sign only to its device, and once', async () => {
  // Offset 199,997 leaves three bytes, and 199,997 modulo 10 is 7, hence `789`.
  expect((await ask('/bytes/name?from=199997')).text).toBe('789');
  const packed = await fetch(`http://127.0.0.1:${door.server.state().port}/bytes/name?from=10`);
  // `x-bytes` gives the length before packing, 200,000 less the 10 skipped, as the packed length
  // says nothing about it.
  expect([packed.headers.get('content-encoding'), packed.headers.get('x-bytes')]).toEqual(['gzip', '199990']);
  expect(Buffer.from(await packed.arrayBuffer()).equals(BYTES.subarray(10))).toBe(true);
  const statuses = ['/bytes/other', '/bytes/name?from=200001', '/bytes/name?from=-1', '/bytes/name?from=x'].map(
    async (path) => (await ask(path)).status,
  );
  expect(await Promise.all(statuses)).toEqual([404, 404, 404, 404]);
  const [phone, other] = [await pair(), await pair()];
  signer = phone.device;
  const headers = signature(phone, 'GET', '/bytes/name?from=199999');
  const get = async (by?: Record<string, string>) =>
    (await ask('/bytes/name?from=199999', by && { headers: by })).status;
  // Without a signature the answer is 401, while a valid one from the wrong phone gets 404, as if
  // the name did not exist.
  expect([await get(), await get(signature(other, 'GET', '/bytes/name?from=199999'))]).toEqual([401, 404]);
  expect([await get(headers), await get(headers)]).toEqual([200, 401]);
  open = false;
  expect((await ask('/bytes/name')).status).toBe(404);
});

it('breaks a download off with the page that it is for', async () => {
  const answer = await fetch(`http://127.0.0.1:${door.server.state().port}/bytes/large`);
  // The headers have arrived but the body is far from complete, so the abort must cut the
  // connection and `arrayBuffer` rejects.
  page.abort();
  await expect(answer.arrayBuffer()).rejects.toThrow();
});

it('computes a query’s vector, for the very words that were signed', async () => {
  const phone = await pair();
  // The digest is both signed and sent as a header. Passing the digest of other words keeps the
  // signature valid, so only the comparison with the body can refuse it.
  const embed = (body: string, digest = sha256Hex(body)) =>
    ask('/embed', {
      method: 'POST',
      body,
      headers: { ...signature(phone, 'POST', '/embed', now(), digest), [BODY_SHA_HEADER]: digest },
    });
  expect((await embed('{"q":"词"}')).json).toEqual({ modelKey: 'm', v: 'AACAPw==' });
  expect(await embed('{"q":"x"}', sha256Hex('other'))).toMatchObject({ status: 400, json: { error: 'body' } });
  expect((await embed('x'.repeat(20_001))).status).toBe(413);
});

it('serves the phone’s page and its files, and nothing else', async () => {
  const found = async (path: string, headers = {}) => {
    const { status, text, headers: sent } = await ask(path, { headers });
    // Empties error texts, so the checks compare status and caching and not the wording.
    return [status, text.includes('error') ? '' : text, sent['cache-control']];
  };
  const gzip = { 'accept-encoding': 'br, gzip' };
  expect(await found('/', gzip)).toEqual([200, 'phone page', 'no-store']);
  // The body comes from the `.gz` neighbour. A name that carries a hash may be cached for a year,
  // while files with plain names below must be checked again each time.
  expect(await found('/assets/a-12345678.js', gzip)).toEqual([200, 'packed', 'public, max-age=31536000, immutable']);
  // `q=0` means that gzip is not accepted, so merely finding the word in the header would be
  // wrong.
  expect((await found('/assets/a-12345678.js', { 'accept-encoding': 'gzip;q=0' }))[1]).toBe('plain');
  expect(await found('/pdfjs/map.bcmap')).toEqual([200, 'map', 'no-cache']);
  expect(await found('/download/samples/tea.zip')).toEqual([200, 'tea', 'no-cache']);
  for (const path of ['/index.html', '/pair', '/ticket', '/%2e%2e/secret.png', '/%ff', '/assets/'])
    expect((await found(path))[0], path).toBe(404);
  // `%2f` hides the slash until the path is decoded. Even files that exist in `pages` are refused
  // when reached by climbing out of `assets`.
  for (const path of ['..%2fsecret.png', 'remote.html', 'widget-host.html', 'index.html'])
    expect((await found(`/assets/..%2f${path}`))[0], path).toBe(403);
  expect((await ask('/', { method: 'PUT' })).status).toBe(405);
  expect((await ask('/')).headers['x-frame-options']).toBe('DENY');
  expect((await ask('/widget-host.html')).headers['content-security-policy']).toBe('sandbox allow-scripts');
  expect((await ask('/ping', { headers: { host: 'evil.example' } })).status).toBe(421);
  expect((await ask('/check', { headers: { origin: 'null' } })).status).toBe(403);
});

// With the door closed, signed requests get 503, but the page still loads and a code still pairs;
// otherwise a first phone could not come in.
it('answers only pairings while nothing but a code is offered', async () => {
  const phone = await pair();
  open = false;
  expect((await ask('/check', { headers: signature(phone, 'GET', '/check') })).status).toBe(503);
  expect((await ask('/')).status).toBe(200);
  await pair();
});

it('names the program’s port when another one has it', async () => {
  const { port } = door.server.state();
  const second = setUp();
  // The port is taken by the first server. `start` resolves all the same, and the failure is found
  // in `state()`.
  await second.server.start(port);
  expect(second.server.state()).toEqual({ running: false, port: 0, error: expect.stringContaining(String(port)) });
});

it('lets a device with a wrong clock in, which gives nothing to another computer at the same address', async () => {
  const { device: d, rv, hostId } = await pair();
  const sent: string[] = [];
  const client = createHostClient({
    send(url, request) {
      // Drops the query, since the ping's nonce differs each time.
      sent.push(url.replace(/\?.*/, ''));
      return fetch(`http://127.0.0.1:${door.server.state().port}${url}`, request);
    },
    // A whole day behind, far beyond what a signature may be off, so the client must learn the
    // computer's time first.
    now: () => Date.now() - DAY,
    randomBytes: (count) => crypto.getRandomValues(new Uint8Array(count)),
  });
  expect(await client.requestTicket('', { d, rv, hostId }, 'page', 1000)).toMatchObject({ s: expect.any(String) });
  const body = '{"q":"words"}';
  expect(await client.hostRequest('', { d, rv, hostId }, '/embed', 1000, { method: 'POST', body })).toMatchObject({
    res: { status: 200 },
  });
  // One ping is enough: the request to `/embed` uses the time learnt before the ticket.
  expect(sent).toEqual(['/ping', '/ticket', '/embed']);
  // The ping's proof does not fit the host id `x`, so the client stops there. The last address
  // stays `/ping`, which shows that no signed request went out.
  expect(await client.hostRequest('', { d, rv, hostId: 'x' }, '/check', 1000)).toEqual({ refused: 'imposter' });
  expect(sent.at(-1)).toBe('/ping');
});

/** Opens a connection to the bots, says this first, and waits for its end. */
function knock(first?: string): { socket: WebSocket; end: Promise<number> } {
  const socket = new WebSocket(`ws://127.0.0.1:${door.server.state().port}/bot`);
  // Without a listener, the error of a refused connection would be thrown and end the test run.
  socket.on('error', () => {});
  // With no first message the connection stays silent and keeps its place among those waiting for
  // a login.
  socket.on('open', () => first !== undefined && socket.send(first));
  return { socket, end: new Promise((resolve) => socket.on('close', resolve)) };
}
/**
 * By default the nonce that is sent is also the one signed. Any other `signedFor` signs a
 * different nonce, so the message is well formed but its MAC does not fit.
 */
const botLogin = ({ device, rv, hostId }: Pairing, t = now(), signedFor = 'nonce') => {
  const n = `nonce${Math.random()}`.replace('.', '');
  const s = macOf(kdOf(rv), botMsg(t, signedFor === 'nonce' ? n : signedFor, device, hostId));
  return JSON.stringify({ auth2: { d: device, t, n, s } });
};

it('hands a connection to the bots over once its device has proved itself, and ends it with the pairing', async () => {
  const phone = await pair('operate');
  // Nobody takes connections yet, so even a good login ends with 1013, the code for trying again
  // later.
  expect(await knock(botLogin(phone)).end).toBe(1013);
  const taken = Promise.withResolvers<Parameters<BotSocketHandler>>();
  door.host.take = (...given) => taken.resolve(given);
  const login = botLogin(phone);
  const { end } = knock(login);
  const [, device] = await taken.promise;
  expect(device).toMatchObject({ id: phone.device, rv: phone.rv });
  expect([device.perm(), door.bots.isOnline(phone.device)]).toEqual(['operate', true]);
  // Who has listened gets nothing by saying it again.
  expect(await knock(login).end).toBe(4401);
  // Removing takes the device from the settings and revoking closes its connection. `perm()` reads
  // the settings at each call, so the handler's old device object drops to `view` at once.
  door.devices.remove(phone.device);
  door.bots.revoke(phone.device);
  expect(await end).toBe(4401);
  expect([device.perm(), door.bots.isOnline(phone.device)]).toEqual(['view', false]);
});

it.each<[string, (phone: Pairing) => string]>([
  ['a signature for something else', (phone) => botLogin(phone, now(), 'other')],
  ['an old signature', (phone) => botLogin(phone, now() - 300_000)],
  ['the token of a device that signs', ({ token }) => JSON.stringify({ auth: token })],
  ['a long message', (phone) => botLogin(phone) + ' '.repeat(5000)],
  ['no login', () => '[]'],
])('refuses a connection to the bots that begins with %s', async (_, first) => {
  const phone = await pair();
  door.host.take = () => {};
  // A second connection of the same phone stays open beside the refused one, which shows that a
  // bad login does not throw the device out.
  const admitted = knock(botLogin(phone));
  expect(await knock(first(phone)).end).toBe(4401);
  expect(admitted.socket.readyState).toBe(WebSocket.OPEN);
});

it('lets strangers hold few connections to the bots, and send little', async () => {
  const flood = knock('x'.repeat(70_000));
  // 70,000 bytes exceed the 65,536 allowed before login. The stream is cut without a closing
  // frame, which the client reports as 1006.
  expect(await flood.end).toBe(1006);
  const silent = Array.from({ length: 32 }, () => knock());
  // Each of the 32 must be open before the next knock, or a place might still be free.
  await Promise.all(silent.map(({ socket }) => new Promise((resolve) => socket.on('open', resolve))));
  expect(await knock().end).toBe(1006);
  silent[0]!.socket.terminate();
  await silent[0]!.end;
  const next = knock('[]');
  // The code 4401 is a refusal of the login, not a cut connection, so the place that was freed has
  // been given to this one.
  expect(await next.end).toBe(4401);
});
