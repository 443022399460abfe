/*
 * Checks updating against a local download site: the link to the download page, a broken download
 * that is resumed, a wrong checksum, and a skipped version. The `site` object is shared with the
 * request handler, so a test changes what is published by assigning to it, and reads from `ranges`
 * how the installer was requested.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';

const installer = Buffer.alloc(200_000, 'installer');

/** A download site whose connections break once, halfway through an installer. */
async function openSite() {
  const site = {
    version: '0.2.0',
    sha256: createHash('sha256').update(installer).digest('hex'),
    ranges: [] as unknown[],
  };
  const server = createServer(({ url, headers }, response) => {
    if (url?.includes('latest.json')) {
      const file = { url: 'setup.bin', size: installer.length, sha256: site.sha256 };
      const keys = ['linux', 'mac', 'win'].map((system) => `${system}-${process.arch}`);
      response.end(
        JSON.stringify({ version: site.version, files: Object.fromEntries(keys.map((key) => [key, file])) }),
      );
      return;
    }
    site.ranges.push(headers.range);
    // Without a `Range` header this is 0 and the download starts afresh. `bytes=100000-` gives
    // 100000, and the answer is then `bytes 100000-199999/200000` with status 206.
    const from = Number(/\d+/.exec(headers.range ?? '0')?.[0]);
    const range = `bytes ${from}-${installer.length - 1}/${installer.length}`;
    response.writeHead(from > 0 ? 206 : 200, { 'Content-Range': range });
    // A resumed request gets the remaining 100,000 bytes and a proper end. One from the start gets
    // the first half and is cut off 100 ms after it was written.
    if (from > 0) response.end(installer.subarray(from));
    else response.write(installer.subarray(0, 100_000), () => setTimeout(() => response.destroy(), 100));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return { site, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/download/` };
}

it.runIf(process.platform === 'linux')(
  'leads to the download page, fetches only what is published, and forgets a skipped version for good',
  async () => {
    const { site, address } = await openSite();
    const sandbox = createSandbox();
    const temporary = sandbox.path('tmp');
    const opened = sandbox.path('home/opened');
    const programs = { 'xdg-open': '#!/bin/sh\necho "$1" > "$HOME/opened"' };
    const start = async () => {
      const shown = await startApplication({ sandbox, programs, language: 'en', env: { KQ_UPDATE_URL: address } });
      const { page } = shown;
      await page.getByRole('button', { name: 'Settings' }).click();
      await page.getByRole('button', { name: 'Check for updates' }).click();
      await page.getByText('Version 0.2.0 is available').waitFor();
      return { shown, page };
    };

    const { shown, page } = await start();
    await page.getByRole('button', { name: 'Go to the download page' }).click();
    // The leading slash drops the `/download/` path of the address, and the line break comes from
    // `echo` in the `xdg-open` script.
    await expect
      .poll(() => existsSync(opened) && readFileSync(opened, 'utf8'))
      .toBe(`${new URL('/#download', address)}\n`);
    const install = () => page.evaluate(() => window.kq.updater.install().catch((error: Error) => error.message));
    // Here the download is all there is to it: nothing is started.
    expect(await install()).toContain('This system can’t update by itself');
    // The first request had no range and broke halfway; the second asks for just the rest, so the
    // first half was kept.
    expect(site.ranges).toEqual([undefined, 'bytes=100000-']);
    expect(readdirSync(join(temporary, 'lumivane-update'))).toEqual(['setup.bin']);

    // No installer here has this checksum, so the download must be refused and its folder removed.
    Object.assign(site, { version: '0.2.1', sha256: 'f'.repeat(64) });
    expect(await install()).toContain('not the published one');
    expect(existsSync(join(temporary, 'lumivane-update'))).toBe(false);

    // `start` waits for version 0.2.0, so it has to be published again. Checking by hand still
    // names the skipped version after the restart, but the banner must stay away.
    site.version = '0.2.0';
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Don’t mention this version again' }).click();
    await shown.quit();
    const again = await start();
    expect(await again.page.locator('.update-banner').count()).toBe(0);
  },
);
