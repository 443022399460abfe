import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { downloadAddress, downloadSite } from '../../kit/download-site/index.ts';
import { dataAddress } from '../../kit/platform/index.ts';
import { FONTS, type FontFile, faceOf } from './catalogue.ts';
import { cardFonts } from './settings.ts';
import { cardFontStack } from './stack.ts';

interface FontDownloads {
  /** Id of the font that is being downloaded. */
  busy: string | null;
  /** In bytes. */
  got: number;
  total: number;
  error: string | null;
  /** Ids of the fonts whose files are all here. */
  have: string[];
}

export const useFontDownloads = create<FontDownloads>(() => ({ busy: null, got: 0, total: 0, error: null, have: [] }));

const openCache = () => caches.open('card-fonts');
const keyOf = (file: string) => `/fonts/${file}`;
const cached = async (file: string): Promise<Response | undefined> => (await openCache()).match(keyOf(file));

/** Looks which fonts were downloaded before. */
export async function findDownloadedFonts(): Promise<void> {
  const have: string[] = [];
  for (const [id, { files }] of Object.entries(FONTS)) {
    const found = await Promise.all(files.map(({ file }) => cached(file).catch(() => undefined)));
    if (found.every(Boolean)) have.push(id);
  }
  useFontDownloads.setState({ have });
}

const registered = new Map<string, Promise<boolean>>();

async function addFaces(id: string): Promise<void> {
  const font = FONTS[id]!;
  const faces: FontFace[] = [];
  for (const file of font.files) {
    const { family, range } = faceOf(font, file);
    const bytes = await (await cached(file.file))!.arrayBuffer();
    // A large one is read in one go, so the page gets to draw before the next.
    await new Promise((resolve) => setTimeout(resolve));
    faces.push(await new FontFace(family, bytes, { weight: file.weight, unicodeRange: range }).load());
  }
  for (const face of faces) document.fonts.add(face);
}

/** Makes a downloaded font known to this page. False when it is missing or damaged. */
export function registerFont(id: string): Promise<boolean> {
  if (!Object.hasOwn(FONTS, id)) return Promise.resolve(false);
  const usable =
    registered.get(id) ??
    addFaces(id).then(
      () => true,
      () => !registered.delete(id),
    );
  registered.set(id, usable);
  return usable;
}

/** What is kept is never fetched again, so it must not be the login page of a hotel's network. */
async function keep(file: string, font: Blob): Promise<void> {
  await new FontFace('downloaded', await font.arrayBuffer()).load().catch(() => {
    throw new Error(tx('下载到的不是字体文件，请稍后再试'));
  });
  await (await openCache()).put(keyOf(file), new Response(font));
}

async function fetchFont(file: string, signal: AbortSignal, progress: (bytes: number) => void): Promise<Blob> {
  const offline = () => {
    throw new Error(tx('连不上下载站，请检查网络'));
  };
  const reply = await fetch(downloadAddress(`fonts/${file}`), { cache: 'no-store', signal }).catch(offline);
  if (!reply.ok || !reply.body) throw new Error(tx('下载字体失败（{code}）', { code: reply.status }));
  let bytes = 0;
  const counting = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, out) {
      bytes += chunk.length;
      progress(bytes);
      out.enqueue(chunk);
    },
  });
  return new Response(reply.body.pipeThrough(counting)).blob().catch(offline);
}

/** Without a download site the computer gets the missing files from the font's package, all at once. */
async function fetchPackage(files: FontFile[], signal: AbortSignal, progress: (part: number) => void): Promise<void> {
  const found = await Promise.all(files.map(({ file }) => cached(file)));
  const missing = files.map(({ file }) => file).filter((_, at) => !found[at]);
  if (missing.length === 0) return;
  const { fetch, cancel, onProgress } = useAppStore.getState().platform!.fonts!;
  const stopped = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => {
      cancel().catch(() => {});
      reject(signal.reason);
    });
  });
  const unsubscribe = onProgress(progress);
  const fonts = await Promise.race([fetch(missing), stopped]).finally(unsubscribe);
  for (const [at, file] of missing.entries()) await keep(file, new Blob([fonts[at] as Uint8Array<ArrayBuffer>]));
}

/** Fetches the files of a font that are not here yet, and registers it. Failures are passed on. */
export async function downloadFont(id: string, signal = new AbortController().signal): Promise<void> {
  const { getState, setState } = useFontDownloads;
  if (!Object.hasOwn(FONTS, id) || getState().busy !== null) return;
  const { files } = FONTS[id]!;
  const total = files.reduce((sum, { size }) => sum + size, 0);
  setState({ busy: id, got: 0, total, error: null });
  try {
    if (downloadSite.get() === '') await fetchPackage(files, signal, (part) => setState({ got: part * total }));
    let done = 0;
    for (const { file, size } of files) {
      if (!(await cached(file)))
        await keep(file, await fetchFont(file, signal, (bytes) => setState({ got: done + Math.min(bytes, size) })));
      done += size;
      setState({ got: done });
    }
    setState(({ have }) => ({ have: [...new Set([...have, id])] }));
    await registerFont(id);
  } catch (error) {
    if (!signal.aborted) setState({ error: cleanErrorText(error) });
    throw error;
  } finally {
    setState({ busy: null });
  }
}

/** The downloaded fonts in use as style rules with their bytes inside, for pages that are printed elsewhere. */
export async function cardFontFaces(): Promise<string> {
  const faces: string[] = [];
  for (const id of cardFontStack(cardFonts.get().selection).dl) {
    const font = FONTS[id]!;
    for (const file of (await registerFont(id)) ? font.files : []) {
      const kept = await cached(file.file);
      if (!kept) continue;
      const { family, range } = faceOf(font, file);
      const source = `url(${await dataAddress(await kept.blob())})`;
      faces.push(`@font-face{font-family:"${family}";font-weight:${file.weight};unicode-range:${range};src:${source}}`);
    }
  }
  return faces.join('\n');
}
