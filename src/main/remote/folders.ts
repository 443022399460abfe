/*
 * Lists the subfolders of one folder and answers errors as data, so that the picker can still go
 * up or home from a folder it cannot read.
 */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import type { FolderListing } from '@lumivane/core/channels';
import { langTag } from '@lumivane/core/i18n';

/** The folders in a folder, for the phone's project picker. */
export async function listFolders(path: unknown, hidden: boolean): Promise<FolderListing> {
  const home = homedir();
  const asked = typeof path === 'string' && path.trim() ? path : home;
  // `~/a` starts at home, `~bob` stays a plain name. A function gives the replacement, because `$`
  // in a string would have a special meaning.
  const folder = resolve(asked.replace(/^~(?=$|[/\\])/, () => home));
  const parent = dirname(folder);
  // The root is its own parent, which ends the way up with null.
  const place = { path: folder, parent: parent === folder ? null : parent, home };
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    const dirs = names.filter((name) => hidden || !name.startsWith('.')).sort(new Intl.Collator(langTag()).compare);
    return { ...place, dirs };
  } catch (error) {
    const { code = '' } = error as { code?: string };
    // Whatever is not a missing path counts as denied.
    return { ...place, dirs: [], error: ['ENOENT', 'ENOTDIR'].includes(code) ? 'missing' : 'denied' };
  }
}
