// A phone ends pages that it doesn't show, and what waits for the line to the computer would go with them.
import { type Card, cardKey, isRecord, parseJson, textsOfCard } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { extOf, setOf, type Vault, type VaultPatch } from '@lumivane/core/library';
import { mergeTexts } from '@lumivane/core/text';
import { lockOfThisPage, openPages } from '../../../kit/platform/index.ts';
import { useAppStore } from '../app-store.ts';
import { keepSaving, saveFields, type TypedFile, useUnsaved } from './unsaved.ts';

const PREFIX = 'kq:unwritten:';
const PAUSE = 1000;

interface Unwritten {
  library: string;
  patches: VaultPatch[];
  files?: TypedFile[];
}

/** The library's changes under way, and what is still being typed into its cards. */
function changesOf(vault: Vault): VaultPatch[] {
  const patches = vault.unwritten;
  const cards = new Map(patches.flatMap((patch) => (patch.kind === 'card' ? [[patch.key, patch]] : [])));
  const now = (key: string): Card | undefined => cards.get(key)?.after ?? vault.card(key);
  for (const { inCard } of useUnsaved.getState().values()) {
    const after = inCard?.(vault, now);
    const key = after && cardKey(after);
    if (!key || after === now(key)) continue;
    cards.set(key, { kind: 'card', key, before: cards.has(key) ? cards.get(key)!.before : vault.card(key)!, after });
  }
  return [...patches.filter(({ kind }) => kind !== 'card'), ...cards.values()];
}

const typedFiles = (): TypedFile[] => [...useUnsaved.getState().values()].flatMap(({ inFile }) => inFile?.() ?? []);

let isGivenUp = false;

/** Loads the page anew without what could not be saved, and without making it again. */
export function discardUnwritten(): void {
  isGivenUp = true;
  localStorage.removeItem(PREFIX + lockOfThisPage());
  location.reload();
}

/** Keeps in the device's storage what the library's disk has yet to take. Gives the function that ends this. */
function keepUnwritten(vault: Vault, library: string): () => void {
  const name = PREFIX + lockOfThisPage();
  let isKept = false;
  const keep = () => {
    if (isGivenUp) return;
    const patches = changesOf(vault);
    const files = typedFiles();
    const isAny = patches.length + files.length > 0;
    if (!isAny && !isKept) return;
    isKept = isAny;
    try {
      if (isKept) localStorage.setItem(name, JSON.stringify({ library, patches, files } satisfies Unwritten));
      else localStorage.removeItem(name);
    } catch {
      // Without room for it, it lives as long as the page. An older state must not come back.
      localStorage.removeItem(name);
    }
  };
  const leave = () => {
    if (document.hidden) saveFields();
    // After the fields that save what is typed into them at this moment.
    queueMicrotask(keep);
  };
  const timer = setInterval(keep, PAUSE);
  const end = new AbortController();
  window.addEventListener('pagehide', leave, { signal: end.signal });
  document.addEventListener('visibilitychange', leave, { signal: end.signal });
  const stopFollowing = vault.subscribe(() => document.hidden && keep());
  return () => {
    keep();
    clearInterval(timer);
    end.abort();
    stopFollowing();
  };
}

const wordsOf = ({ kind, after }: VaultPatch): string =>
  kind === 'card' && after ? [after.title, ...textsOfCard(after)].filter(Boolean).join('\n') : '';

/** Whether others have deleted what the change was made to. */
const isHomeless = (vault: Vault, { kind, key, before }: VaultPatch): boolean =>
  !vault.sets.has(setOf(key)) || (before !== null && kind === 'card' && !vault.known.card(key));

async function makeAgain(vault: Vault, patches: VaultPatch[]): Promise<void> {
  const homeless = patches.filter((patch) => isHomeless(vault, patch));
  const make = (made: VaultPatch[]) => vault.makeAgain(tx('补上没送到电脑的改动'), made);
  const others = patches.filter((patch) => !homeless.includes(patch));
  const staying = others.filter(({ after }) => after);
  await make(others).catch((error) => {
    if (staying.length === others.length) throw error;
    // Others have written in what was deleted here.
    return make(staying);
  });
  for (const patch of homeless.filter(wordsOf))
    void keepSaving(`${patch.key} unwritten`, {
      save: () => Promise.reject(new Error(tx('这张卡片在别处被删掉了'))),
      text: () => wordsOf(patch),
      isHomeless: () => true,
    });
}

type MergeTexts = (before: string, mine: string, theirs: string) => string;

const merges = new Map<string, () => Promise<MergeTexts>>();

/** For text files with this extension that can't be merged line by line. */
export function registerMerge(extension: string, load: () => Promise<MergeTexts>): void {
  merges.set(extension, load);
}

/** Others may have written in the file since. */
async function typeAgain(vault: Vault, file: TypedFile): Promise<void> {
  const { key, before, after } = file;
  const set = setOf(key);
  const path = key.slice(set.length + 1);
  const save = async () => {
    if (!vault.sets.has(set)) throw new Error(tx('找不到原文：{path}', { path }));
    const merge = (await merges.get(extOf(path))?.()) ?? mergeTexts;
    for (let isWritten = false; !isWritten; ) {
      const now = await vault.readSourceText(set, path);
      if (now === after) return;
      isWritten = await vault.replaceSourceText(set, path, merge(before, after, now ?? before), now);
    }
  };
  await keepSaving(`${key} typed`, { save, text: () => after, inFile: () => file, isHomeless: () => true });
}

/**
 * Makes the changes again that earlier pages could not hand over to this library, and keeps those of this one.
 */
export function followUnwritten(vault: Vault, library: string): () => void {
  const restore = async () => {
    const open = await openPages();
    const own = lockOfThisPage();
    for (const name of Object.keys(localStorage)) {
      const page = name.startsWith(PREFIX) && name.slice(PREFIX.length);
      if (!page || page === own || open.has(page)) continue;
      const kept = parseJson(localStorage.getItem(name) ?? '') as Unwritten | undefined;
      if (!isRecord(kept) || kept.library !== library) continue;
      await vault.read();
      await makeAgain(vault, kept.patches);
      for (const file of kept.files ?? []) await typeAgain(vault, file);
      localStorage.removeItem(name);
    }
    const typed = useAppStore.getState().platform?.viaRemote?.takeTyped?.(open) ?? [];
    // All at once, since each is in the device's storage again as soon as it is asked.
    for (const [at, { words, save }] of typed.entries())
      void keepSaving(`typed before ${at}`, { save, text: () => words, isHomeless: () => true });
  };
  restore().catch(console.warn);
  return keepUnwritten(vault, library);
}
