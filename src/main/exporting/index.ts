/*
 * Saves exported bytes to a path the user picks, and turns HTML into PDF bytes by way of a
 * temporary file. A PDF request leaves its abort controller in a shared map under the caller's id,
 * where a cancel request finds it until the print has ended.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getFolder, type PrintOptions, printHtml, showSaveDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { saveFile } from '../save/index.ts';
import { pdfLayout } from './layout.ts';

const printing = new Map<string, AbortController>();

async function htmlToPdf(html: string, options: PrintOptions): Promise<Uint8Array> {
  const folder = await mkdtemp(join(getFolder('temp'), 'lumivane-export-'));
  try {
    const file = join(folder, 'document.html');
    await writeFile(file, html);
    // Without `await`, `finally` would remove the folder while the document may still be printing.
    return await printHtml(file, options);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

export function registerExport(): void {
  handle('export:save', async ({ window }, name, bytes) => {
    // `report.tar.gz` gives `gz`; a name without a dot, or ending in one, gets no filter.
    const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
    const filters = extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : undefined;
    const path = await showSaveDialog(window, { defaultPath: name, filters });
    if (path) await saveFile(path, bytes);
    return path || null;
  });
  handle('export:pdf', ({ window }, html, options) => {
    const cancelling = new AbortController();
    const id = options?.id ?? '';
    // A print without an id runs too, but no cancel request can reach it.
    if (id) printing.set(id, cancelling);
    const untrusted = window?.role === 'phone';
    const layout = { ...pdfLayout(options), signal: cancelling.signal, untrusted };
    return htmlToPdf(html, layout).finally(() => printing.delete(id));
  });
  handle('export:cancel', (_, id) => printing.get(id)?.abort());
}
