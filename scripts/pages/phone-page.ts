import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';

const shortestCompressed = 1024;

/** The scripts and style sheets below `assets` that a page names, in its order. */
function assetsOf(html: string): string[] {
  const named = html.matchAll(/\b(?:src|href)="(?:\.?\/)?(assets\/[^"]+\.(?:js|css))"/g);
  return [...new Set([...named].map(([, path]) => path as string))];
}

const hint = (path: string): string =>
  path.endsWith('.js')
    ? `<link rel="modulepreload" crossorigin href="./${path}">`
    : `<link rel="preload" as="style" crossorigin href="./${path}">`;

/**
 * Lets a phone fetch the whole interface while its user still signs in: hints in the phone page for what only the
 * entry page loads, and compressed copies of all that the phone page names.
 */
export async function preparePhonePage(folder: string): Promise<void> {
  const [entry, phone] = [join(folder, 'index.html'), join(folder, 'remote.html')];
  if (!existsSync(entry) || !existsSync(phone)) return;
  const html = await readFile(phone, 'utf8');
  const known = assetsOf(html);
  const missing = assetsOf(await readFile(entry, 'utf8')).filter((path) => !known.includes(path));
  if (missing.length > 0)
    await writeFile(
      phone,
      html.replace('</head>', () => `${missing.map(hint).join('')}</head>`),
    );
  for (const path of [...known, ...missing]) {
    const text = await readFile(join(folder, path), 'utf8');
    if (text.length >= shortestCompressed)
      await writeFile(join(folder, `${path}.gz`), await promisify(gzip)(text, { level: 9 }));
  }
}
