import { tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { onFilesChanged, useAppStore } from '../../../frame/app/index.ts';
import type { SourceDoc } from '../sections/source-doc.ts';
import { AS_LINES, converterFor } from './registry.ts';

interface Loaded {
  place: string;
  version: number;
  doc: Promise<SourceDoc>;
  /** About what it takes, in bytes. */
  size: number;
  holders: number;
}

/** Documents that nobody reads any more stay for coming back to them, as long as they take no more together. */
const IDLE_BYTES = 40_000_000;
/** What an element takes, and how much larger than its file a document gets whose sections are made one by one. */
const ELEMENT = 200;
const UNPACKED = 10;

/** By library path and view, the latest use at the end. A pending conversion is shared as well. */
const loaded = new Map<string, Loaded>();
let owner: Vault | null = null;
let following = false;

const dispose = ({ doc }: Loaded) =>
  void doc.then(
    (converted) => converted.dispose(),
    () => {},
  );

/** Has the next reader convert the source anew. Whoever holds the document keeps it. */
function drop(key: string): void {
  const entry = loaded.get(key);
  loaded.delete(key);
  if (entry?.holders === 0) dispose(entry);
}

function dropIdle(): void {
  let room = IDLE_BYTES;
  for (const [key, { holders, size }] of [...loaded].reverse()) {
    if (holders > 0) continue;
    if (size > room) drop(key);
    else room -= size;
  }
}

/** Another library, or a file that was changed elsewhere, makes what was converted worthless. */
function keepFresh(vault: Vault): void {
  if (owner !== vault) for (const key of loaded.keys()) drop(key);
  owner = vault;
  if (following) return;
  following = true;
  onFilesChanged(
    () => true,
    (paths) => {
      const hasChanged = (place: string) => paths.some((path) => place === path || place.startsWith(`${path}/`));
      for (const [key, { place }] of [...loaded]) if (hasChanged(place)) drop(key);
    },
  );
}

async function convert(entry: Loaded, vault: Vault, set: string, path: string, view?: string): Promise<SourceDoc> {
  const source = vault.sets.get(set)?.sources.find((one) => one.path === path);
  const [bytes, converter] = source
    ? await Promise.all([vault.readSource(set, path), converterFor(source.kind)])
    : [undefined, undefined];
  if (!source || !bytes) throw new Error(tx('找不到原文：{path}', { path }));
  if (!converter) throw new Error(tx('暂不支持的格式：{name}', { name: source.name }));
  const fileSize = bytes.length;
  // Whoever jots something down ends lines on purpose.
  const isNotes = vault.sets.get(set)?.meta.chatNotes === true;
  const doc = await converter(bytes, source.name, view ?? (isNotes ? AS_LINES : undefined), { set, path });
  const [only, ...others] = doc.sections;
  const isMade = only && others.length === 0;
  entry.size = isMade ? fileSize + ELEMENT * only.el.querySelectorAll('*').length : UNPACKED * fileSize;
  return doc;
}

function find(vault: Vault, set: string, path: string, view?: string): Loaded {
  keepFresh(vault);
  const place = joinPath(set, path);
  const key = JSON.stringify([place, view]);
  const version = vault.sourceVersion(set, path);
  if (loaded.get(key)?.version !== version) drop(key);
  const known = loaded.get(key);
  // The latest use stands at the end.
  loaded.delete(key);
  const entry = known ?? ({ place, version, size: 0, holders: 0 } as Loaded);
  loaded.set(key, entry);
  if (known) return known;
  entry.doc = convert(entry, vault, set, path, view);
  entry.doc.then(dropIdle, () => loaded.get(key) === entry && loaded.delete(key));
  return entry;
}

export interface HeldDoc {
  /** There as soon as its first section can be read; for the others there is `readyRest`. */
  doc: Promise<SourceDoc>;
  letGo(): void;
}

/**
 * A source as a document for reading, converted once for each version of its file and each view. Until it is let go of,
 * its pictures can be shown.
 */
export function holdSourceDoc(set: string, path: string, view?: string): HeldDoc {
  const { vault } = useAppStore.getState();
  if (!vault) return { doc: Promise.reject(new Error(tx('找不到原文：{path}', { path }))), letGo() {} };
  const entry = find(vault, set, path, view);
  let isHeld = true;
  entry.holders++;
  return {
    doc: entry.doc,
    letGo() {
      if (!isHeld) return;
      isHeld = false;
      entry.holders--;
      if (entry.holders > 0) return;
      if ([...loaded.values()].includes(entry)) dropIdle();
      else dispose(entry);
    },
  };
}

/** Lends a source's document to `read`, with all of its sections. */
export async function loadSourceDoc<Result>(
  set: string,
  path: string,
  read: (doc: SourceDoc) => Result | Promise<Result>,
  view?: string,
): Promise<Result> {
  const { doc, letGo } = holdSourceDoc(set, path, view);
  try {
    const converted = await doc;
    await converted.readyRest?.();
    return await read(converted);
  } finally {
    letGo();
  }
}

/** Milliseconds in which a reader that is still being loaded comes for its document. */
const ON_ITS_WAY = 10_000;

/** Has a source converted for a reader that will soon ask for it. */
export const prepareSourceDoc = (set: string, path: string, view?: string): void =>
  void setTimeout(holdSourceDoc(set, path, view).letGo, ON_ITS_WAY);
