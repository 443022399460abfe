import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { LibraryError, SoundRestriction } from '@lumivane/core/music';
import type { Context } from '../../engine/index.ts';
import { Refused } from '../refused.ts';

export interface Bilingual {
  zh: string;
  en: string;
}

export interface License {
  label: string;
  url: string;
}

/** One sound of a pack that can be installed. */
export interface CatalogueInstrument {
  /** Its file, relative to the pack; songs store it. */
  entry: string;
  names: Bilingual;
  type: 'sfz' | 'sf2' | 'drums' | 'utau';
  family: string;
  /** MIDI pitches, lowest and highest. */
  range: [number, number] | null;
  velocityLayers: number | null;
  articulations: string[];
  gmProgram?: number;
  /** Where they differ from those of the pack. */
  license?: License;
  authors?: string[];
  /** When it is installed alone. */
  bytes: number;
}

export interface CataloguePack {
  id: string;
  names: Bilingual;
  description: Bilingual;
  kind: 'instrument' | 'drumkit' | 'voicebank';
  family: string[];
  /** 1 asks for nothing, 2 for credit, 3 has terms to be confirmed. */
  tier: 1 | 2 | 3;
  languages: string[];
  license: License;
  authors: string[];
  homepage: string;
  terms?: Bilingual;
  restrictions?: SoundRestriction[];
  /** Other packs without which it doesn't sound. */
  requires?: string[];
  /** Ends in a slash; a file lies at it and its path, each part encoded. */
  base?: string;
  /** Where people get a pack without `base`, which they then drop into the library. */
  page?: string;
  /** Of a pack without `base`. */
  version?: string;
  bytes: number;
  files: number;
  instruments: CatalogueInstrument[];
}

export interface CatalogueFile {
  path: string;
  bytes: number;
  sha256: string;
  /** Places in the pack's `instruments` that need it. */
  neededBy: 'all' | readonly number[];
}

const FOLDER = join(import.meta.dirname, '../../../catalogue');

/** The version of a pack: mostly the commit that its address names. */
export const versionOf = ({ base, version }: CataloguePack): string => version ?? base?.split('/').at(-2) ?? '';

/** Why a pack can't be downloaded from here; nothing when it can. */
export function sourceFault({ id, base, page, homepage }: CataloguePack): LibraryError | null {
  if (base !== undefined) return null;
  return page === undefined
    ? { code: 'no_source', message: id, homepage }
    : { code: 'manual_download', message: id, pageUrl: page, homepage };
}

export function addressOf(pack: CataloguePack, path: string): string {
  const fault = sourceFault(pack);
  if (fault) throw Refused.of(fault);
  return pack.base + path.split('/').map(encodeURIComponent).join('/');
}

/** Of each line: who needs the file, who would use it later, size, digest, path. */
export function readFiles(table: string): CatalogueFile[] {
  return table.split('\n').flatMap((line) => {
    const [needed, , bytes, sha256, path] = line.split('\t');
    if (!needed || !path) return [];
    return [{ path, bytes: Number(bytes), sha256, neededBy: needed === '*' ? 'all' : needed.split(',').map(Number) }];
  });
}

/** Those that the given sounds need; all when none are given. */
export function filesFor(
  { instruments }: { instruments: readonly { entry: string }[] },
  files: readonly CatalogueFile[],
  entries?: readonly string[] | null,
): CatalogueFile[] {
  if (!entries || entries.length === 0) return [...files];
  const wanted = new Set(entries.map((entry) => instruments.findIndex((one) => one.entry === entry)));
  return files.filter(({ neededBy }) => neededBy === 'all' || neededBy.some((place) => wanted.has(place)));
}

/** Songs name a recorded voice by its folder. */
const asSung = (pack: CataloguePack): CataloguePack => ({
  ...pack,
  instruments: pack.instruments.map((one) => (one.type === 'utau' ? { ...one, entry: dirname(one.entry) } : one)),
});

/** One state of the list. */
interface Edition {
  serial: number;
  /** `update` is a newer list that was downloaded. */
  source: 'builtin' | 'update';
  packs: CataloguePack[];
  tableOf(pack: string): Promise<string>;
}

/** Rises whenever the list that comes with the engine changes: an older update no longer counts then. */
const BUILT_IN_SERIAL = 1;

/** The packs that can be downloaded. */
export class Catalogue {
  private readonly context: Pick<Context, 'options'>;
  private edition: Promise<Edition> | undefined;

  constructor(context: Pick<Context, 'options'>) {
    this.context = context;
  }

  private async builtIn(): Promise<Edition> {
    const folder = this.context.options.libraryDev?.catalogDir ?? FOLDER;
    return {
      serial: BUILT_IN_SERIAL,
      source: 'builtin',
      packs: JSON.parse(await readFile(join(folder, 'packs.json'), 'utf8')).map(asSung),
      tableOf: async (pack) => String(await promisify(gunzip)(await readFile(join(folder, 'files', `${pack}.tsv.gz`)))),
    };
  }

  private async load(): Promise<Edition> {
    const { official, trusted } = await this.keys();
    const keys = [...official, ...trusted];
    if (keys.length > 0) {
      const { storedRelease } = await import('./updates.ts');
      const release = await storedRelease(this.context, keys);
      if (release && release.serial > BUILT_IN_SERIAL) {
        const { serial, packs, files } = release;
        return { serial, source: 'update', packs: packs.map(asSung), tableOf: async (pack) => files[pack] };
      }
    }
    return this.builtIn();
  }

  private current(): Promise<Edition> {
    this.edition ??= this.load().catch((error) => {
      this.forget();
      throw error;
    });
    return this.edition;
  }

  /** Public keys with which updates may be signed: those of the makers, and those named for development. */
  async keys(): Promise<{ official: string[]; trusted: string[] }> {
    const official = JSON.parse(await readFile(join(FOLDER, 'official-keys.json'), 'utf8'));
    return { official, trusted: this.context.options.libraryDev?.trustedKeys ?? [] };
  }

  async about() {
    const { serial, source, packs } = await this.current();
    return { serial, version: String(serial), source, packs: packs.length };
  }

  async packs(): Promise<CataloguePack[]> {
    return (await this.current()).packs;
  }

  async pack(id: string): Promise<CataloguePack | undefined> {
    return (await this.packs()).find((one) => one.id === id);
  }

  /** The files of a pack as `readFiles` takes them. */
  async table({ id }: CataloguePack): Promise<string> {
    return (await this.current()).tableOf(id);
  }

  async files(pack: CataloguePack): Promise<CatalogueFile[]> {
    return readFiles(await this.table(pack));
  }

  /** Reads everything anew at the next question. */
  forget(): void {
    this.edition = undefined;
  }
}
