import { Readable } from 'node:stream';
import { refusal } from '../../engine/index.ts';
import type { Catalogue, CatalogueFile, CataloguePack } from './catalogue.ts';
import { type Contents, digestWithin } from './contents.ts';
import { Turns } from './digest.ts';

/** A pack of the catalogue in what somebody has dropped. */
export interface Match {
  pack: CataloguePack;
  /** Everything in it that is there as the catalogue knows it. */
  same: CatalogueFile[];
  missing: CatalogueFile[];
  /** Other content under the same name, with its digest when it is as long as the listed one. */
  changed: (CatalogueFile & { found: string | undefined })[];
  /** What stands before the pack's own paths, such as the folder that an archive wraps around everything. */
  root: string;
}

const DEEPEST_ROOT = 4;
const READS_AT_ONCE = 4;

/** The folders that hold everything, from the outermost. */
function rootsOf({ files }: Contents): string[] {
  let common: string[] | undefined;
  for (const path of files.keys()) {
    const parts = path.split('/', DEEPEST_ROOT + 1).slice(0, -1);
    common ??= parts;
    const other = common.findIndex((part, index) => part !== parts[index]);
    if (other >= 0) common = common.slice(0, other);
    if (common.length === 0) break;
  }
  return ['', ...(common ?? []).map((_, index) => `${common?.slice(0, index + 1).join('/')}/`)];
}

/** Texts, such as a licence, are the same in many packs. */
const isItsOwn = ({ neededBy, bytes }: CatalogueFile) => neededBy !== 'all' && bytes > 0;

function bestRoot(contents: Contents, files: readonly CatalogueFile[]) {
  const found = rootsOf(contents).map((root) => ({
    root,
    there: files.filter(({ path }) => contents.files.has(root + path)),
  }));
  return found.reduce((best, one) => (one.there.length > best.there.length ? one : best));
}

async function compare(contents: Contents, pack: CataloguePack, files: readonly CatalogueFile[]) {
  const { root, there } = bestRoot(contents, files);
  const sizeOf = ({ path }: CatalogueFile) => contents.files.get(root + path)?.bytes;
  if (!there.some((file) => isItsOwn(file) && sizeOf(file) === file.bytes)) return undefined;
  const digests = new Map<string, string | undefined>();
  const comparable = there.filter((file) => sizeOf(file) === file.bytes);
  const turns = new Turns(READS_AT_ONCE);
  const read = async ({ path, bytes }: CatalogueFile) => {
    const content = await contents.files.get(root + path)?.read();
    digests.set(path, content && (await digestWithin(content, bytes)));
  };
  // What can't be unpacked is other content too.
  await Promise.all(comparable.map((file) => turns.take(() => read(file)).catch(() => undefined)));
  const isSame = ({ path, sha256 }: CatalogueFile) => digests.get(path) === sha256;
  const same = there.filter(isSame);
  // Recordings of one singer are called like those of another, and somebody's own sounds may have a few from a pack.
  if (!same.some(isItsOwn) || same.length * 10 < files.length) return undefined;
  const known = new Set(there);
  return {
    pack,
    root,
    same,
    missing: files.filter((file) => !known.has(file)),
    changed: there.filter((file) => !isSame(file)).map((file) => ({ ...file, found: digests.get(file.path) })),
  };
}

const faults = ({ missing, changed }: Match) => missing.length + changed.length;

/** The packs that somebody's folder or archive is, the best match first. */
export async function recognise(contents: Contents, catalogue: Catalogue): Promise<Match[]> {
  const matches: Match[] = [];
  for (const pack of await catalogue.packs()) {
    const match = await compare(contents, pack, await catalogue.files(pack));
    if (match) matches.push(match);
  }
  return matches.sort((a, b) => faults(a) - faults(b) || b.same.length - a.same.length);
}

/** Packs with terms of which most files are here by name, whatever they hold. */
export async function resembling(contents: Contents, catalogue: Catalogue): Promise<CataloguePack[]> {
  const found: CataloguePack[] = [];
  for (const pack of (await catalogue.packs()).filter(({ tier }) => tier === 3)) {
    const files = (await catalogue.files(pack)).filter(isItsOwn);
    if (bestRoot(contents, files).there.length * 2 > files.length) found.push(pack);
  }
  return found;
}

async function* limited(content: Readable, bytes: number) {
  let length = 0;
  for await (const chunk of content) {
    length += chunk.length;
    if (length > bytes) throw refusal('source_changed', '文件比应有的长', 'The file is longer than it should be');
    yield chunk;
  }
}

/** Gives the content of a recognised pack's files, and of none more than the catalogue lists. */
export const sourceOf =
  ({ files }: Contents, { root }: Match) =>
  async ({ path, bytes }: CatalogueFile): Promise<Readable | undefined> => {
    const content = await files.get(root + path)?.read();
    return content && Readable.from(limited(content, bytes));
  };
