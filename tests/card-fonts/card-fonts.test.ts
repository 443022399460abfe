import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { bookWith, openBook } from '../harness/book.ts';
import { createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { isRunning } from '../harness/processes.ts';

const font = readFileSync(new URL(import.meta.resolve('katex/dist/fonts/KaTeX_Typewriter-Regular.woff2')));
const cards = Array.from({ length: 5 }, (_, n) => ({
  title: n ? `Card ${n}` : 'iiii',
  note: '蓝光散射得最多。'.repeat(8),
}));
const files = bookWith({ 'sources/a.md': '# A' }, cards);

/** Stands for npm: offline at first, then very slow, then it installs any of our fonts. */
const npm = `#!/bin/sh
for last; do :; done
echo "$last" >> "$HOME/asked"
if [ "$(wc -l < "$HOME/asked")" = 1 ]; then
  echo "npm error code ENOTFOUND" >&2
  exit 1
fi
name=\${last#@fontsource/}
name=\${name%@*}
mkdir -p "node_modules/@fontsource/$name/files"
if [ "$(wc -l < "$HOME/asked")" = 2 ]; then
  head -c 1353832 /dev/zero > "node_modules/@fontsource/$name/files/half"
  sleep 600 &
  echo "$! $PWD" > "$HOME/slow"
  wait
fi
for part in latin-400 latin-ext-400 latin-700 latin-ext-700; do
  cp "$HOME/font.woff2" "node_modules/@fontsource/$name/files/$name-$part-normal.woff2"
done
`;

const openSettings = async (page: Page) => {
  await openBook(page, 'a.md');
  await page.keyboard.press('Control+,');
  await page.locator('.settings-pages').getByText('Reading').click();
};
const latinFont = (page: Page) => page.getByRole('combobox', { name: /^Latin/ });

const titleWidth = (page: Page) =>
  page.locator('#map-node-n0 .card-title > span').evaluate((title: HTMLElement) => title.offsetWidth);

it('has npm fetch a font, tells why that failed, can be stopped, and keeps it over a restart without a network', async () => {
  const sandbox = createSandbox();
  writeFileSync(sandbox.path('home/font.woff2'), font);
  const application = await startApplication({ sandbox, files, language: 'en', programs: { npm } });
  let { page } = application;
  await openSettings(page);
  const narrow = await titleWidth(page);
  await latinFont(page).selectOption('literata');
  await page.getByRole('alert').getByText("can't be reached").waitFor();
  expect(await latinFont(page).inputValue()).toBe('sans');
  await latinFont(page).selectOption('literata');
  const progress = page.getByRole('progressbar');
  await expect.poll(() => progress.evaluate((bar: HTMLProgressElement) => bar.position)).toBeCloseTo(0.5, 2);
  const [, pid, folder] = /^(\d+) (.+)\n/.exec(readFileSync(sandbox.path('home/slow'), 'utf8'))!;
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await expect.poll(() => isRunning(Number(pid)) || existsSync(folder!)).toBe(false);
  await latinFont(page).selectOption('literata');
  await expect.poll(() => titleWidth(page)).toBeGreaterThan(narrow * 1.5);
  ({ page } = await application.restart());
  await expect.poll(() => titleWidth(page), { timeout: 20_000 }).toBeGreaterThan(narrow * 1.5);
  expect(readFileSync(sandbox.path('home/asked'), 'utf8')).toMatch(/^(@fontsource\/literata@[\d.]+\n){3}$/);
}, 120_000);

it('downloads a font once, keeps it over a restart without the site, and prints with it', async (test) => {
  needPeer(test, 'pdftoppm');
  const asked: string[] = [];
  const replies = [font, 503, '<html>Please log in', font, font, font];
  const server = createServer(({ url = '' }, response) => {
    const reply = replies[asked.push(url) - 1];
    response.writeHead(typeof reply === 'number' ? reply : 200, { 'Access-Control-Allow-Origin': '*' });
    response.end(typeof reply === 'number' ? '' : reply);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const sandbox = createSandbox();
  const application = await startApplication({ sandbox, files, language: 'en' });
  let { page } = application;
  await openSettings(page);
  const narrow = await titleWidth(page);

  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await page.evaluate((address) => localStorage.setItem('kq:download-site', JSON.stringify(address)), site);
  await openSettings(page);
  for (const failure of ['(503)', 'not a font']) {
    await latinFont(page).selectOption('literata');
    await page.getByRole('alert').getByText(failure).waitFor();
    expect(await latinFont(page).inputValue()).toBe('sans');
  }
  await latinFont(page).selectOption('literata');
  await expect.poll(() => titleWidth(page)).toBeGreaterThan(narrow * 1.5);
  const parts = ['latin-400', 'latin-ext-400', 'latin-ext-400', 'latin-ext-400', 'latin-700', 'latin-ext-700'];
  expect(asked).toEqual(parts.map((part) => `/download/fonts/literata-${part}-normal.woff2`));

  const file = sandbox.path('home/map.pdf');
  ({ page } = await application.restart({ answers: [file] }));
  await expect.poll(() => titleWidth(page), { timeout: 20_000 }).toBeGreaterThan(narrow * 1.5);
  expect(asked).toHaveLength(parts.length);
  await page.locator('.map-pill:has(.lucide-download)').click();
  await page.getByRole('menuitem').nth(1).click();
  await page.locator('.toast', { hasText: 'map.pdf' }).waitFor();
  expect(execFileSync('pdffonts', [file], { encoding: 'utf8' })).toContain('Typewriter');
}, 120_000);

it('lays the map out anew for larger text, in every window', async () => {
  const application = await startApplication({ files });
  const { page } = application;
  await openBook(page, 'a.md');
  const other = await application.newWindow();
  await openBook(other, 'a.md');
  const [first, second] = [other.locator('#map-node-n2'), other.locator('#map-node-n3')];
  const before = (await first.boundingBox())!.height;
  await page.getByTitle(/^字号/).click();
  await page.getByRole('slider', { name: '字号' }).fill('18');
  await expect.poll(async () => (await first.boundingBox())!.height).toBeGreaterThan(before * 1.3);
  const gap = async () => {
    const [upper, lower] = [(await first.boundingBox())!, (await second.boundingBox())!];
    return lower.y - upper.y - upper.height;
  };
  await expect.poll(gap).toBeGreaterThan(0);
  await page.getByRole('button', { name: '恢复 13' }).click();
  await expect.poll(async () => (await first.boundingBox())!.height).toBeCloseTo(before, 0);
});
