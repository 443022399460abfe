import { getLang, LANGS, type Lang, parsePack } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText, guardsLetGo, requireSaved, useAppStore } from '../../frame/app/index.ts';
import { choosePageLanguage, dropPagePack, keepPagePack, keptPagePacks, ownPacks } from '../../kit/platform/index.ts';

/**
 * Address of a folder with newer language packs than those that came with the application, which may be given when the pages
 * are built: `index.json`, with the size of each pack by language, and the packs, such as `fr.json`.
 */
const site: string = import.meta.env.VITE_LANGUAGE_PACKS ?? '';

interface LangPackStore {
  /** The language whose pack is being downloaded. */
  busy: Lang | null;
  /** Bytes; `total` is 0 while it is not known. */
  got: number;
  total: number;
  error: string | null;
  index: Partial<Record<Lang, { size: number }>>;
  /** Changes with the index and with the packs at hand. */
  rev: number;
}

export const useLangPackStore = create<LangPackStore>()(() => ({
  busy: null,
  got: 0,
  total: 0,
  error: null,
  index: {},
  rev: 0,
}));
const { getState: now, setState: set } = useLangPackStore;

const changed = (): void => set({ rev: now().rev + 1 });

/** A file from the folder with the language packs. */
export async function packFile(name: string): Promise<Response> {
  const reply = await fetch(new URL(name, site || ownPacks()), { cache: 'no-cache' });
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  return reply;
}

export async function refreshPackIndex(): Promise<void> {
  const index: unknown = await (await packFile('index.json')).json();
  if (typeof index !== 'object' || index === null) return;
  const sizes = Object.entries(index).filter(
    ([, pack]) => typeof (pack as { size?: unknown } | null)?.size === 'number',
  );
  set({ index: Object.fromEntries(sizes) });
  changed();
}

/** The languages that the interface can speak at once. */
export const installedLangs = (): Lang[] => ['zh', 'en', ...keptPagePacks()];

/** The languages that can be chosen. A site may have packs that its index could not tell. */
export const offeredLangs = () =>
  LANGS.filter(({ id }) => site !== '' || now().index[id] !== undefined || installedLangs().includes(id));

/** Reads the answer piece by piece, so that the progress shows. */
async function readAll(reply: Response, progress: (got: number) => void): Promise<string> {
  const reader = reply.body?.pipeThrough(new TextDecoderStream()).getReader();
  const encoder = new TextEncoder();
  let text = '';
  let got = 0;
  for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
    text += piece.value;
    got += encoder.encode(piece.value).length;
    progress(got);
  }
  return text;
}

async function download(lang: Lang): Promise<void> {
  set({ busy: lang, got: 0, total: now().index[lang]?.size ?? 0 });
  const reply = await packFile(`${lang}.json`);
  // A compressed answer tells the length of what was sent, not of the text.
  const length = reply.headers.get('content-encoding') ? 0 : Number(reply.headers.get('content-length'));
  set({ total: length || now().total });
  const json = await readAll(reply, (got) => set({ got }));
  parsePack(json);
  // The main process reads its copy when it starts in the language.
  await useAppStore.getState().platform?.savePack?.(lang, json);
  keepPagePack(lang, json);
  changed();
}

/**
 * Changes the interface language, which restarts the application. Downloads the language's pack first where it is
 * missing; when that fails, the language stays and the reason is in the store.
 */
export async function switchLang(lang: Lang): Promise<void> {
  if (now().busy !== null) return;
  set({ error: null });
  const former = getLang();
  try {
    if (!installedLangs().includes(lang)) await download(lang);
    await requireSaved();
    if (!(await guardsLetGo())) return;
    choosePageLanguage(lang);
    const { platform } = useAppStore.getState();
    if (!platform?.setLang) location.reload();
    else if ((await platform.setLang(lang, true)) === false) choosePageLanguage(former);
  } catch (error) {
    choosePageLanguage(former);
    set({ error: cleanErrorText(error) });
    throw error;
  } finally {
    set({ busy: null });
  }
}

export async function removePack(lang: Lang): Promise<void> {
  dropPagePack(lang);
  changed();
  await useAppStore.getState().platform?.deletePack?.(lang);
}
