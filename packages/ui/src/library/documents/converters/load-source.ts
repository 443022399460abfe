import { tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { onFilesChanged, useAppStore } from '../../../frame/app/index.ts';
import type { SourceDoc } from '../sections/source-doc.ts';
import { AS_LINES, converterFor } from './registry.ts';

interface Loaded {
  version: number;
  /** By the name of the view. */
  docs: Map<string | undefined, Promise<SourceDoc>>;
}

/** By library path. A pending conversion is shared as well. */
const loaded = new Map<string, Loaded>();
let owner: Vault | null = null;
let following = false;

function drop(key: string): void {
  const entry = loaded.get(key);
  loaded.delete(key);
  for (const pending of entry?.docs.values() ?? [])
    pending.then(
      (doc) => doc.dispose(),
      () => {},
    );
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
      const changed = (key: string) => paths.some((path) => key === path || key.startsWith(`${path}/`));
      for (const key of [...loaded.keys()].filter(changed)) drop(key);
    },
  );
}

async function convert(vault: Vault, set: string, path: string, view?: string): Promise<SourceDoc> {
  const source = vault.sets.get(set)?.sources.find((entry) => entry.path === path);
  const [bytes, converter] = source
    ? await Promise.all([vault.readSource(set, path), converterFor(source.kind)])
    : [undefined, undefined];
  if (!source || !bytes) throw new Error(tx('找不到原文：{path}', { path }));
  if (!converter) throw new Error(tx('暂不支持的格式：{name}', { name: source.name }));
  // Whoever jots something down ends lines on purpose.
  const isNotes = vault.sets.get(set)?.meta.chatNotes === true;
  return converter(bytes, source.name, view ?? (isNotes ? AS_LINES : undefined), { set, path });
}

/** A source as a document for reading; converted once for each version of its file and each view. */
export async function loadSourceDoc(set: string, path: string, view?: string): Promise<SourceDoc> {
  const doc = await beginSourceDoc(set, path, view);
  await doc.readyRest?.();
  return doc;
}

/** The same as soon as its first section can be read; for the others there is `readyRest`. */
export function beginSourceDoc(set: string, path: string, view?: string): Promise<SourceDoc> {
  const { vault } = useAppStore.getState();
  if (!vault) return Promise.reject(new Error(tx('找不到原文：{path}', { path })));
  keepFresh(vault);
  const key = joinPath(set, path);
  const version = vault.sourceVersion(set, path);
  if (loaded.get(key)?.version !== version) drop(key);
  const docs: Loaded['docs'] = loaded.get(key)?.docs ?? new Map();
  loaded.set(key, { version, docs });
  const known = docs.get(view);
  if (known) return known;
  const doc = convert(vault, set, path, view);
  docs.set(view, doc);
  doc.catch(() => docs.delete(view));
  return doc;
}
