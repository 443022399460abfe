import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { openPath } from '@lumivane/runtime';
import type { Guest, GuestFrame, GuestSession } from '@lumivane/runtime/guests';
import { downloads } from '../downloads/index.ts';

const WORLD = 'print';

/** No browser stands behind the keys that such a page gets. Its own scripts go first. */
const PRINT_ON_KEY = `addEventListener('keydown', (event) => {
  const { keyCode, altKey, shiftKey, ${process.platform === 'darwin' ? 'metaKey' : 'ctrlKey'}: held } = event;
  if (keyCode === 80 && held && !altKey && !shiftKey) setTimeout(() => event.defaultPrevented || print());
})`;

/** A frame can only be printed as a page of its own. */
async function pageOf(frame: GuestFrame): Promise<Guest> {
  const html = await frame.evaluate(
    `'<!doctype html><base href="' + document.baseURI.replaceAll('"', '%22') + '">' + document.documentElement.outerHTML`,
  );
  const copy = await frame.guest.session.open();
  await copy.send('Emulation.setScriptExecutionDisabled', { value: true });
  const { frameTree } = await copy.send('Page.getFrameTree');
  await copy.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html });
  const ready = 'Promise.all(Array.from(document.images, (image) => image.decode().catch(() => {}))).then(() => {})';
  await copy.evaluate(ready, { world: WORLD });
  return copy;
}

async function print(frame: GuestFrame, folder: string): Promise<void> {
  const { guest } = frame;
  // The state of a page that prints itself as it loads still has the address for a title.
  const title = String((await guest.evaluate('document.title', { world: WORLD }).catch(() => '')) || guest.state.title);
  const { url } = guest.state;
  const name = `${title.replace(/[\\/:*?"<>|\p{Cc}]+/gu, ' ').slice(0, 60) || tx('网页')}.pdf`;
  const list = await downloads();
  const entry = list.externalDownload(url, name, () => {});
  try {
    const page = frame.isMain ? guest : await pageOf(frame);
    const { data } = await page
      .send('Page.printToPDF', { printBackground: true, preferCSSPageSize: true })
      .finally(() => page !== guest && page.close());
    const staged = join(folder, randomUUID());
    await writeFile(staged, data);
    const path = await list.uniquePath(name);
    await list.deliver(staged, path);
    const { length: size } = data;
    entry.finish('completed', { path, filename: basename(path), received: size, total: size });
    await openPath(path);
  } catch (error) {
    entry.finish('interrupted', { note: (error as Error).message });
  }
}

/** Where a page has no window that could show the system's dialog, it becomes a PDF, which any viewer prints. */
export function printAsPdf(session: GuestSession, folder: string, isAllowed: (guest: Guest) => Promise<boolean>): void {
  if (session.canDock) return;
  const printing = new Set<Guest>();
  session.addScript({
    world: WORLD,
    // A frame often prints itself as soon as it has loaded.
    early: `addEventListener('beforeprint', () => { globalThis.isWanted = true; globalThis.post?.(''); });
      ${PRINT_ON_KEY}`,
    source: () => `if (globalThis.isWanted) post('')`,
    async onMessage(_, frame) {
      // Making the PDF tells the page that it is being printed, too.
      if (printing.has(frame.guest)) return;
      printing.add(frame.guest);
      try {
        if (await isAllowed(frame.guest)) await print(frame, folder);
      } finally {
        printing.delete(frame.guest);
      }
    },
  });
}
