import { baseName, type FileCopy, joinPath, parentOf, type VaultFS } from '@lumivane/core/library';
import { CONFLICTS } from '@lumivane/core/sync';

/** What a copy's name has more than that of the file. */
const ADDED = / \(\d{4}-\d\d-\d\d \w{8}(?: \d+)?\)(?=(?:\.\w+)*$)/;
/** Copies bear only so many letters of a long name. */
const MOST_LETTERS = 50;

type Lists = Pick<VaultFS, 'list'>;

async function originalOf(fs: Lists, copy: string): Promise<string> {
  const [beginning = '', ending = ''] = copy.split(ADDED);
  const [folder, name] = [parentOf(beginning), baseName(beginning)];
  if ([...name].length < MOST_LETTERS) return beginning + ending;
  const names = (await fs.list(folder)).map((entry) => entry.name);
  const fitting = names.filter((one) => one.startsWith(name) && one.endsWith(ending));
  return fitting.length === 1 ? joinPath(folder, fitting[0]!) : beginning + ending;
}

async function copiesIn(fs: Lists, folder: string): Promise<(FileCopy & { time: number })[]> {
  const entries = await fs.list(folder, { times: true });
  const found = entries
    .filter(({ name }) => name !== '.DS_Store')
    .map(async ({ name, dir, mtime: time = 0 }) => {
      const path = joinPath(folder, name);
      if (dir) return copiesIn(fs, path);
      return [{ path, of: await originalOf(fs, path.slice(CONFLICTS.length + 1)), time }];
    });
  return (await Promise.all(found)).flat();
}

/** The versions that lost a conflict, the latest first, with the file that each is one of, as far as its name tells. */
export async function listCopies(fs: Lists): Promise<FileCopy[]> {
  const copies = (await copiesIn(fs, CONFLICTS)).sort((a, b) => b.time - a.time);
  return copies.map(({ path, of }) => ({ path, of }));
}
