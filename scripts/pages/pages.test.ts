/*
 * Checks two steps of the page build on small inputs. One test writes a built folder with two
 * pages and assets of chosen lengths, lets `preparePhonePage` change it, and reads back the hints
 * and compressed copies. The other sends one rule through `touchStyles` and compares the resulting
 * CSS.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import postcss from 'postcss';
import { expect, it } from 'vitest';
import { preparePhonePage } from './phone-page.ts';
import { touchStyles } from './touch-styles.ts';

it('lets a phone fetch the whole interface early, compressed where it is worth it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lumivane-pages-'));
  mkdirSync(join(folder, 'assets'));
  // The lengths lie on both sides of the limit of 1024 bytes: `shared.js` just reaches it and is
  // compressed, `interface.js` misses it by one.
  const assets = { 'shared.js': 1024, 'interface.js': 1023, 'interface.css': 5000, 'phone.js': 10, 'other.js': 5000 };
  for (const [name, length] of Object.entries(assets)) writeFileSync(join(folder, 'assets', name), 'x'.repeat(length));
  const script = (name: string) => `<script type="module" crossorigin src="./assets/${name}"></script>`;
  const style = '<link rel="stylesheet" crossorigin href="./assets/interface.css">';
  writeFileSync(join(folder, 'index.html'), `<head>${script('shared.js')}${script('interface.js')}${style}</head>`);
  writeFileSync(join(folder, 'remote.html'), `<head>${script('shared.js')}${script('phone.js')}</head>`);

  await preparePhonePage(folder, ['assets/shared.js', 'assets/other.js']);

  const phone = readFileSync(join(folder, 'remote.html'), 'utf8');
  // The larger style sheet (5000) comes before `interface.js` (1023), though the page names it
  // last; `other.js`, passed as needed later, follows. `shared.js` gets no hint, because the phone
  // page loads it already.
  expect(phone.match(/<link[^>]*>/g)).toEqual([
    '<link rel="preload" as="style" fetchpriority="low" crossorigin href="./assets/interface.css">',
    '<link rel="modulepreload" fetchpriority="low" crossorigin href="./assets/interface.js">',
    '<link rel="modulepreload" fetchpriority="low" crossorigin href="./assets/other.js">',
  ]);
  const compressed = readdirSync(join(folder, 'assets')).filter((name) => name.endsWith('.gz'));
  expect(compressed.sort()).toEqual(['interface.css.gz', 'other.js.gz', 'shared.js.gz']);
  expect(gunzipSync(readFileSync(join(folder, 'assets/shared.js.gz'))).length).toBe(1024);
  rmSync(folder, { recursive: true });
});

it('turns hover styles into active ones on touch screens only', async () => {
  const { css } = await postcss([touchStyles()]).process('a:hover, a:focus { color: red }', { from: undefined });
  // White space is removed first, so only the content counts. The selector without hover stays
  // outside both media queries.
  expect(css.replace(/\s/g, '')).toBe(
    'a:focus{color:red}' +
      '@medianotalland(hover:none)and(pointer:coarse){a:hover{color:red}}' +
      '@media(hover:none)and(pointer:coarse){a:active{color:red}}',
  );
});
