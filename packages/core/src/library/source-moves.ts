import { isFromAgent, type SetMeta } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { VaultError } from './errors.ts';
import { moveSourceFile, nameTaken } from './moving.ts';
import { cleanName, freeFileName, isSameName, withoutReserved } from './names.ts';
import { extOf, joinPath } from './paths.ts';
import { copyPicturesOf } from './pictures.ts';
import { listWell } from './reading.ts';
import { addFolder, followSource, relocate } from './relocate.ts';
import { changeMeta } from './set-meta.ts';
import {
  addEntry,
  assertTakesFiles,
  dropEntry,
  folderPath,
  inSources,
  needSet,
  needSource,
  noteAdded,
  noteAgents,
} from './source-list.ts';
import { sourceAt } from './source-scan.ts';
import type { SourceEntry } from './types.ts';
import type { Vault } from './vault.ts';

export function renameSource(vault: Vault, set: string, path: string, newName: string): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const source = needSource(vault, set, path);
    const ext = extOf(source.name);
    let stem = withoutReserved(newName);
    if (ext && stem.toLowerCase().endsWith(`.${ext}`)) stem = stem.slice(0, -ext.length - 1).trim();
    if (stem === '' || stem.startsWith('.')) throw new VaultError(tx('名字不能为空，也不能以点开头'));
    const wanted = ext ? `${stem}.${ext}` : stem;
    const name = cleanName(wanted);
    if ([name, wanted].includes(source.name)) return source;
    const others = needSet(vault, set).sources.filter((other) => other !== source);
    if (others.some((other) => isSameName(other.name, name))) throw nameTaken(name);
    const to = joinPath('sources', source.folder ?? '', name);
    await relocate(vault, set, [[path, to]]);
    vault.announce();
    return needSource(vault, set, to);
  });
}

export function moveSource(vault: Vault, set: string, path: string, target?: string): Promise<SourceEntry> {
  return inSources(vault, set, async () => {
    const source = needSource(vault, set, path);
    const folder = folderPath(target);
    if (folder && !needSet(vault, set).folders.includes(folder)) await addFolder(vault, set, folder);
    const to = joinPath('sources', folder, source.name);
    await relocate(vault, set, [[path, to]]);
    vault.announce();
    return needSource(vault, set, to);
  });
}

/** Lists a source whose file has moved to another set in that one. */
export function followToSet(vault: Vault, source: SourceEntry, arrived: SourceEntry): void {
  dropEntry(vault, source);
  addEntry(vault, arrived);
  followSource(vault, joinPath(source.set, source.path), joinPath(arrived.set, arrived.path));
  vault.announce();
}

export async function moveSourceToSet(vault: Vault, set: string, path: string, target: string): Promise<SourceEntry> {
  const source = needSource(vault, set, path);
  needSet(vault, target);
  if (set === target) return source;
  return inSources(vault, set, () =>
    inSources(vault, target, async () => {
      await assertTakesFiles(vault, target);
      await copyPicturesOf(vault, source, target);
      await vault.fs.mkdir(joinPath(target, 'sources'));
      const there = await listWell(vault.fs, joinPath(target, 'sources'));
      const taken = [...needSet(vault, target).sources, ...there].map((entry) => entry.name);
      const name = freeFileName(source.name, taken);
      const entry = sourceAt(target, joinPath('sources', name)) as SourceEntry;
      const fromAgent = isFromAgent(needSet(vault, set).meta, source.name);
      if (fromAgent) await noteAgents(vault, target, name);
      await moveSourceFile(vault.fs, joinPath(set, path), joinPath(target, entry.path));
      followToSet(vault, source, entry);
      await changeMeta(vault, set, (meta) => withoutSource(meta, source.name));
      if (!fromAgent) await noteAdded(vault, target, name);
      vault.announce();
      return entry;
    }),
  );
}

function withoutSource(meta: SetMeta, name: string): SetMeta {
  const { [name]: added, ...others } = meta.sourceAdded ?? {};
  const ordered = meta.sourceOrder?.includes(name);
  if (added === undefined && !ordered) return meta;
  const { [added ?? '']: maker, ...made } = meta.agentSources ?? {};
  return {
    ...meta,
    ...(ordered && { sourceOrder: meta.sourceOrder?.filter((other) => other !== name) }),
    sourceAdded: others,
    ...(maker !== undefined && { agentSources: made }),
  };
}
