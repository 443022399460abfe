import { parseSetMeta, SET_FILE } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { baseName, cleanName, isAnnotationPath, nameWithEnding, type Vault } from '@lumivane/core/library';
import { formatMoment } from '../../versions/index.ts';

export const TRASH = '.trash';

/** What was deleted at one moment. */
export interface Trashed {
  /** Its folder in the trash. */
  folder: string;
  label: string;
  /** Absent for what nobody knows how to put back. */
  restore?: () => Promise<unknown>;
}

/** The set's folder, a word for documents, and the moment. */
const PARTS = /^(.*?)(( 原文)? ?(\d{4}-\d\d-\d\dT\d\d)-(\d\d)-(\d\d)-\d+Z)$/;

/** What is written over a document goes along with it. */
async function documentsIn(vault: Vault, folder: string): Promise<string[]> {
  const found = (await vault.fs.list(folder)).filter(({ name }) => !isAnnotationPath(name));
  const paths = found.map(({ name, dir }) => (dir ? documentsIn(vault, `${folder}/${name}`) : [`${folder}/${name}`]));
  return (await Promise.all(paths)).flat();
}

export async function trashedIn(vault: Vault, folder: string): Promise<Trashed> {
  const [, start = '', ending = '', isSource, hour, minute, second] = PARTS.exec(folder) ?? [];
  if (!hour) return { folder, label: folder };
  const time = formatMoment(Date.parse(`${hour}:${minute}:${second}Z`));
  const labelled = (...names: string[]) => [...names, time].filter(Boolean).join(' · ');
  const place = `${TRASH}/${folder}`;
  // Beside the moment there is no room for all of a very long name.
  const wholeName = (ids: string[]) => ids.find((id) => nameWithEnding(id, ending) === folder) ?? start;
  if (!isSource) {
    const meta = parseSetMeta((await vault.fs.readText(`${place}/${SET_FILE}`)) ?? '', start);
    if (!meta) return { folder, label: labelled(start) };
    const set = wholeName([cleanName(meta.name)]);
    return { folder, label: labelled(meta.name || set), restore: () => vault.restoreSet(folder, set) };
  }
  const set = wholeName([...vault.sets.keys()]);
  const paths = await documentsIn(vault, place);
  const home = vault.sets.get(set)?.meta.name || set;
  return {
    folder,
    label: labelled(paths.map(baseName).join(tx('、')), home),
    restore: async () => {
      for (const path of paths) await vault.restoreSource(set, path, path.replace(place, 'sources'));
    },
  };
}
