import { readFileSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import { setMetaToJson } from '@lumivane/core/formats';
import type { Page } from 'playwright-core';
import type { Application, Files } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

const read = (name: string): Buffer => readFileSync(new URL(`files/${name}`, import.meta.url));

/** One of the files that LibreOffice wrote. The deck is kept packed, since it holds a large blank preview. */
export const fixture = (name: string): Buffer => (name.endsWith('.ppt') ? gunzipSync(read(`${name}.gz`)) : read(name));

const renewed = renewedApplication();

/** Starts inside a set that holds these sources. */
export async function startWith(sources: Files): Promise<Application> {
  const created = new Date().toISOString();
  const files: Files = { 'data/Library/Books/.set.json': setMetaToJson({ name: 'Books', created, opened: created }) };
  for (const [name, content] of Object.entries(sources)) files[`data/Library/Books/sources/${name}`] = content;
  const application = await renewed({ files });
  await application.page.setViewportSize({ width: 1400, height: 800 });
  await application.page.locator('main').getByText('Books', { exact: true }).first().click();
  return application;
}

export const openSource = (page: Page, name: string): Promise<void> =>
  page
    .locator('.sidebar')
    .getByText(name.replace(/\.\w+$/, ''))
    .click();

/** Where a text of the document stands in the window; null while it is out of sight. */
export const boxInSight = (page: Page, text: string) =>
  page.evaluate((wanted) => {
    const view = document.querySelector('.doc-view');
    const walker = view && document.createTreeWalker(view, NodeFilter.SHOW_TEXT);
    for (let node = walker?.nextNode() as Text | null; node; node = walker?.nextNode() as Text | null) {
      const at = node.data.indexOf(wanted);
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + wanted.length);
      const [{ left, right, top, bottom }, room] = [range.getBoundingClientRect(), view!.getBoundingClientRect()];
      const shows =
        right > left && left >= room.left && right <= room.right && top >= room.top && bottom <= room.bottom;
      return shows ? { left, right, middle: (top + bottom) / 2 } : null;
    }
    return null;
  }, text);
