import { createDecipheriv, hkdfSync } from 'node:crypto';
import { x25519 } from '@noble/curves/ed25519.js';
import { expect, test } from 'vitest';
import type { InputEvent } from '../bots/index.ts';
import {
  type Announcement,
  answerSealer,
  botSealing,
  exchangeByCode,
  framePieces,
  jx2Header,
  kdOf,
  macOf,
  openAnnouncement,
  openFrame,
  parseJx2,
  reqMsg,
  sealAnnouncement,
  wsMsg,
} from './index.ts';

const frameText = (frame: unknown) =>
  framePieces(frame, 'a mark')
    .map((piece) => (typeof piece === 'string' ? piece : Buffer.from(piece).toString('base64')))
    .join('');
const fromBase64 = (text: string) => Uint8Array.from(Buffer.from(text, 'base64'));

test('a frame brings bytes over, only those a view shows, and keeps members without a value', () => {
  const bytes = new Uint8Array([9, 1, 2, 9]).subarray(1, 3);
  const text = frameText({ a: [bytes, Buffer.from('hi'), undefined], v: { gone: undefined } });
  expect(JSON.parse(text)).toEqual({ a: [{ $b: 'AQI=' }, { $b: 'aGk=' }, null], v: { gone: null } });
  expect(openFrame(text, fromBase64)).toEqual({
    a: [new Uint8Array([1, 2]), new Uint8Array([104, 105]), null],
    v: { gone: null },
  });
  expect(openFrame('{', fromBase64)).toBeUndefined();
});

test('only a login header that is right in every detail is read', () => {
  const good = { d: '0123456789abcdef', t: 1_700_000_000_000, n: 'AbC-_1', s: 'xyz' };
  expect(parseJx2(jx2Header(good))).toEqual(good);
  expect(parseJx2('JX2 s=xyz,n=AbC-_1 , z=ignored,t=1700000000000, d=0123456789abcdef')).toEqual(good);
  for (const bad of [
    'JX2 junk',
    `${jx2Header(good)}, d=0123456789abcdef`,
    jx2Header({ ...good, d: '0123456789ABCDEF' }),
    jx2Header({ ...good, t: 0 }),
    jx2Header({ ...good, t: 2 ** 53 }),
    jx2Header({ ...good, n: '' }),
    jx2Header({ ...good, s: 'a+b' }),
    jx2Header({ ...good, s: 'x'.repeat(400) }),
    `Bearer ${good.s}`,
  ]) {
    expect(parseJx2(bad), bad).toBeNull();
  }
});

test('a signature holds for one request only', () => {
  const signed = { method: 'GET', target: '/check', t: 5, n: 'n', d: 'd', hostId: 'h' };
  const mac = macOf(kdOf('rv'), reqMsg(signed));
  expect(mac).toMatch(/^[\w-]{43}$/);
  expect(macOf(kdOf('rv'), reqMsg({ ...signed, bodySha: 'no digest' }))).toBe(mac);
  for (const other of [{ method: 'POST' }, { target: '/check?x=1' }, { hostId: 'i' }, { bodySha: 'a'.repeat(64) }]) {
    expect(macOf(kdOf('rv'), reqMsg({ ...signed, ...other }))).not.toBe(mac);
  }
  expect(wsMsg('t', 'a","b', 'd', 'h')).not.toBe(wsMsg('t', 'a', 'b","d', 'h'));
});

test('a page of an older version opens the answer to its pairing', () => {
  const page = x25519.keygen();
  const key = Buffer.from(page.publicKey).toString('base64url');
  const { key: host, sealed } = answerSealer(key)('{"rv":"秘密"}');
  const shared = x25519.getSharedSecret(page.secretKey, Buffer.from(host, 'base64url'));
  const secret = Buffer.from(hkdfSync('sha256', shared, `${key}.${host}`, 'lumivane pairing v1', 32));
  const opened = createDecipheriv('aes-256-gcm', secret, Buffer.alloc(12)).update(sealed, 'base64url').subarray(0, -16);
  expect(opened.toString()).toBe('{"rv":"秘密"}');
  expect(() => answerSealer('A'.repeat(43))).toThrow();
});

test('two sides agree on a key by the same code alone, and nobody who has heard all can', () => {
  const [device, host, wrong] = [
    exchangeByCode('123 456', 'device'),
    exchangeByCode('123456', 'host'),
    exchangeByCode('123457', 'host'),
  ];
  const agreed = device.agree(host.share);
  const sealed = host.agree(device.share).seal('秘密');
  expect([agreed.proof, agreed.open(sealed)]).toEqual([host.agree(device.share).proof, '秘密']);
  expect(wrong.agree(device.share).proof).not.toBe(agreed.proof);
  expect(() => device.agree(wrong.share).open(sealed)).toThrow();
  for (const none of ['', 'A'.repeat(43), '_'.repeat(43)]) expect(() => device.agree(none)).toThrow();
});

test('an announcement opens for its own device only', () => {
  const said: Announcement = { u: null, l: ['http://192.168.1.5:47615'], t: null, at: 7 };
  const sealed = sealAnnouncement('rv', said);
  expect(openAnnouncement('rv', sealed)).toEqual(said);
  expect(openAnnouncement('other', sealed)).toBeNull();
  expect(openAnnouncement('rv', 'no base64!')).toBeNull();
});

test('opens what a person typed for a bot only where and when it was meant', () => {
  const sent = botSealing('rv');
  const host = botSealing('rv');
  const events: InputEvent[] = [{ t: 'text', text: '密码' }];
  const input = sent.sealInput('session', 1, 'b_one', events);
  expect(host.openInput('session', 1, 'b_one', input)).toEqual(events);
  const secret = sent.sealSecret('b_one', 'card', '密码');
  expect(host.openSecret('b_one', 'card', secret)).toBe('密码');
  for (const elsewhere of [
    host.openInput('another', 1, 'b_one', input),
    host.openInput('session', 2, 'b_one', input),
    host.openInput('session', 1, 'b_two', input),
    botSealing('other').openInput('session', 1, 'b_one', input),
    host.openInput('session', 1, 'b_one', 'no text of ours!'),
  ])
    expect(elsewhere).toBeUndefined();
  expect(host.openSecret('b_one', 'other card', secret)).toBeNull();
  expect(host.openSecret('b_one', 'card', input)).toBeNull();
});
