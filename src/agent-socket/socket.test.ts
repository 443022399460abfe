/*
 * Checks how messages are cut into lines, where the socket is placed and who may reach its folder,
 * using this process's real file system, environment and file mask. Stubbed variables are restored
 * after each test, so a chosen socket path can't leak into the next.
 */
import { chmodSync, mkdtempSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import {
  type ExtMsg,
  extPrivateSocketDir,
  extSocketPath,
  frame,
  lineReader,
  listenPrivate,
  privateDirTrusted,
} from './index.ts';

afterEach(() => vi.unstubAllEnvs());

it('reads messages however they are cut, skips what is none, and refuses an endless line', () => {
  const call: ExtMsg = { t: 'call', id: 1, tool: 'x', args: { text: '概率\n🎲' } };
  // The first five lines hold no record and vanish, `\r` is whitespace to `JSON.parse`, and the
  // tail `{"t":` stays pending. Cuts of one byte split the emoji, which the decoder must join.
  const bytes = Buffer.from(`123\n[1]\nnull\nnot json\n \n{"t":"list"}\r\n${frame(call)}{"t":`);
  for (const size of [1, 7, bytes.length]) {
    const got: ExtMsg[] = [];
    const read = lineReader((message) => got.push(message));
    for (let at = 0; at < bytes.length; at += size) read(bytes.subarray(at, at + size));
    expect(got).toEqual([{ t: 'list' }, call]);
  }
  const read = lineReader(() => {}, 100);
  read('x'.repeat(60));
  expect(() => read('x'.repeat(60))).toThrow('message too large');
});

it('moves the socket to a private folder when the data folder is too deep, unless it was chosen by hand', () => {
  expect(extSocketPath('/tmp/data')).toBe('/tmp/data/agent.sock');
  expect(extPrivateSocketDir('/tmp/data/agent.sock')).toBeNull();
  // Bytes count, not characters: 5 + 40 × 3 + 11 = 136 is above the limit of 100, though the path
  // has just 56 characters.
  const far = extSocketPath(`/tmp/${'书'.repeat(40)}`);
  expect(far).toMatch(/\/lumivane-[0-9a-f]{12}\/agent\.sock$/);
  expect(extPrivateSocketDir(far)).toBe(dirname(far));
  vi.stubEnv('LUMIVANE_SOCKET', far);
  expect([extSocketPath('/tmp/data'), extPrivateSocketDir(far)]).toEqual([far, null]);
});

it('trusts only a real folder that is closed to others', () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-'));
  symlinkSync(folder, `${folder}.link`);
  // `lstatSync` looks at the link itself, which is no directory; for the missing path it throws,
  // which counts as false.
  expect([folder, `${folder}.link`, `${folder}.none`].map(privateDirTrusted)).toEqual([true, false, false]);
  chmodSync(folder, 0o755);
  expect(privateDirTrusted(folder)).toBe(false);
});

it('narrows the file mask for the listen call alone', () => {
  const usual = process.umask();
  // Throwing from inside `listen` reports the mask in force at that moment and also proves that it
  // is restored after a failure.
  const listen = () => {
    throw new Error(`mask ${process.umask().toString(8)}`);
  };
  expect(() => listenPrivate({ listen }, '', () => {})).toThrow('mask 77');
  expect(process.umask()).toBe(usual);
});
