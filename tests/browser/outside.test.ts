// What the system's real browser makes and does for ours.
import { execFileSync } from 'node:child_process';
import { createPublicKey, hash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { findBrowser, type GuestCookie } from '@lumivane/runtime/guests';
import { chromium } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { createExtensions } from '../../src/main/browser/extensions.ts';
import { chromeLogin } from '../../src/main/site-sign-in/chrome.ts';
import { createSandbox } from '../harness/index.ts';

it('installs a package that its author signed, and keeps it when an update is forged or cut', async () => {
  const sandbox = createSandbox();
  sandbox.write({ 'own/manifest.json': '{"manifest_version":3,"name":"Own","version":"2"}', 'own/js/a.js': 'run()' });
  const packing = ['--headless', '--no-sandbox', `--pack-extension=${sandbox.path('own')}`];
  execFileSync(findBrowser(), packing, { env: sandbox.env, stdio: 'ignore' });
  const key = createPublicKey(readFileSync(sandbox.path('own.pem'))).export({ type: 'spki', format: 'der' });
  const id = [...hash('sha256', key).slice(0, 32)].map((digit) => 'abcdefghijklmnop'[Number(`0x${digit}`)]).join('');
  const crx = readFileSync(sandbox.path('own.crx'));

  let served = crx;
  const engine = {
    version: '1',
    loadExtension: async () => 'copy',
    disableExtension: async () => {},
    removeExtension: async () => {},
  };
  const folder = sandbox.path('extensions');
  const extensions = createExtensions({ folder, session: async () => engine, fetch: async () => new Response(served) });
  await extensions.loadAll(engine);
  await expect(extensions.install('a'.repeat(32))).rejects.toThrow('签名不对');
  await extensions.install(`https://store.test/detail/own/${id}?hl=en`);
  for (served of [crx.subarray(0, -1), crx.subarray(12 + crx.readUInt32LE(8))])
    await expect(extensions.install(id)).rejects.toThrow('签名不对');
  expect(await extensions.list()).toMatchObject([{ id, name: 'Own', version: '2' }]);
  expect(readFileSync(`${folder}/${id}/js/a.js`, 'utf8')).toMatch(
    /^\/\* lumivane-shim \*\/(?!.*lumivane-shim).*\nrun\(\)$/s,
  );
});

it('brings over Google’s cookies, and no others, once the user has signed in there', async () => {
  const sandbox = createSandbox();
  await using server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  const offline = `--headless --remote-debugging-port=${port} --password-store=basic --host-resolver-rules='MAP * ~NOTFOUND'`;
  sandbox.install({ chrome: `#!/bin/sh\necho "$@" > ${sandbox.path('flags')}\nexec ${findBrowser()} ${offline} "$@"` });
  const written: GuestCookie[] = [];
  const former = ['.google.de', 'google.evil.com'].map((domain) => ({ domain, name: 'old' }) as GuestCookie);
  const session = {
    cookies: async () => former,
    setCookies: async (cookies: GuestCookie[]) => void written.push(...cookies),
  };
  const ports = { program: sandbox.path('bin/chrome'), profile: sandbox.path('profile'), session: async () => session };
  const result = chromeLogin({ ...ports, status() {} }, { continueUrl: 'javascript:1' });

  const flags = () => readFileSync(sandbox.path('flags'), 'utf8');
  const connect = () => chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const user = await vi.waitFor(connect, 40_000);
  const page = user.contexts()[0]!.pages()[0]!;
  expect(await page.evaluate('navigator.webdriver')).toBe(false);
  const cookies = ['.google.com', '.notgoogle.com'].map((domain) => ({ domain, name: 'SID', value: '1', path: '/' }));
  await user.contexts()[0]!.addCookies(cookies);
  expect(await result).toEqual({ ok: true, cookies: 1, added: false });
  expect(written).toMatchObject([{ domain: '.google.de', expires: 1 }, { domain: '.google.com' }]);
  expect([/javascript|debugging-port/.test(flags()), user.isConnected()]).toEqual([false, false]);
});
