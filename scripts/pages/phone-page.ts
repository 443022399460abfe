import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { Plugin, Rolldown } from 'vite';
import { source } from './few-files.ts';
import { withScript } from './policy.ts';

const shortestCompressed = 1024;

/** The scripts and style sheets below `assets` that a page names, in its order. */
function assetsOf(html: string): string[] {
  const named = html.matchAll(/\b(?:src|href)="(?:\.?\/)?(assets\/[^"]+\.(?:js|css))"/g);
  return [...new Set([...named].map(([, path]) => path as string))];
}

/** Of low priority: over a phone's few connections the page's login would otherwise wait for all of these. */
const hint = (path: string): string =>
  path.endsWith('.js')
    ? `<link rel="modulepreload" fetchpriority="low" crossorigin href="./${path}">`
    : `<link rel="preload" as="style" fetchpriority="low" crossorigin href="./${path}">`;

/** A phone's first screen, and what fetches its last chat: it shows nothing before both are there. */
const firstScreen = ['zarize/index.ts', 'chat/turns/receiver.ts'].map((path) =>
  source(`packages/ui/src/agents/${path}`),
);

/** The files of the first screen, with all that they import. */
function firstScreenFiles(bundle: Rolldown.OutputBundle): string[] {
  const parts = Object.values(bundle).filter((part) => part.type === 'chunk');
  const chunks = new Set(parts.filter(({ moduleIds }) => moduleIds.some((id) => firstScreen.includes(id))));
  for (const { imports } of chunks) for (const part of parts) if (imports.includes(part.fileName)) chunks.add(part);
  return [...chunks].flatMap(({ fileName, viteMetadata }) => [fileName, ...(viteMetadata?.importedCss ?? [])]);
}

async function compress(path: string): Promise<void> {
  const text = await readFile(path);
  if (text.length >= shortestCompressed) await writeFile(`${path}.gz`, await promisify(gzip)(text, { level: 9 }));
}

/**
 * Puts hints into the phone page for what it loads `later`, so that a phone fetches all that while its user still signs
 * in, and compressed copies beside all scripts and style sheets.
 */
export async function preparePhonePage(folder: string, later: string[]): Promise<void> {
  const phone = join(folder, 'remote.html');
  const html = await readFile(phone, 'utf8');
  const known = assetsOf(html);
  const frame = assetsOf(await readFile(join(folder, 'index.html'), 'utf8'));
  const sizes = await Promise.all(frame.map(async (path) => ({ path, ...(await stat(join(folder, path))) })));
  // The largest take the longest to read.
  const largestFirst = sizes.sort((a, b) => b.size - a.size).map(({ path }) => path);
  const all = [...largestFirst, ...later];
  const hints = [...new Set(all)].filter((path) => !known.includes(path)).map(hint);
  await writeFile(
    phone,
    html.replace('</head>', () => `${hints.join('')}</head>`),
  );
  const assets = join(folder, 'assets');
  const texts = (await readdir(assets)).filter((name) => /\.(js|css)$/.test(name));
  await Promise.all(texts.map((name) => compress(join(assets, name))));
}

/**
 * A phone that changes its network loses what it was fetching. Without one of its first scripts the page would stay
 * blank: it then starts anew, as soon as the computer answers.
 */
const startingAnew =
  `{let isLost=false;const again=(event)=>{` +
  `if(event.target.tagName!=='SCRIPT'&&!/module|preload/i.test(event.reason)` +
  `||document.getElementById('root')?.childElementCount)return;` +
  `event.preventDefault();if(!isLost)wait();isLost=true};` +
  `const wait=()=>setTimeout(look,1000);` +
  `const look=()=>fetch('/',{method:'HEAD',cache:'no-store',signal:AbortSignal.timeout(5000)})` +
  `.then(()=>location.reload(),wait);` +
  `addEventListener('error',again,true);addEventListener('unhandledrejection',again)}`;

export const phonePage = (): Plugin => ({
  name: 'phone-page',
  transformIndexHtml: {
    order: 'post',
    handler: (html, { path }) => (path.endsWith('/remote.html') ? withScript(html, startingAnew) : html),
  },
  async writeBundle({ dir = '' }, bundle) {
    await preparePhonePage(dir, firstScreenFiles(bundle));
  },
});
