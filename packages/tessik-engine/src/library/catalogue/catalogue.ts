import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { Context } from '../../engine/index.ts';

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
  restrictions?: string[];
  /** Ends in a slash; a file lies at it and its path, each part encoded. */
  base: string;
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

/** The version of a pack: the commit that its address names. */
export const versionOf = ({ base }: CataloguePack): string => base.split('/').at(-2) ?? '';

export const addressOf = ({ base }: CataloguePack, path: string): string =>
  base + path.split('/').map(encodeURIComponent).join('/');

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
  { instruments }: CataloguePack,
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

/** The packs that can be downloaded. */
export class Catalogue {
  private readonly context: Pick<Context, 'options'>;
  private stored: Promise<CataloguePack[]> | undefined;
  private readonly tables = new Map<string, Promise<CatalogueFile[]>>();

  constructor(context: Pick<Context, 'options'>) {
    this.context = context;
  }

  private get folder(): string {
    return this.context.options.libraryDev?.catalogDir ?? FOLDER;
  }

  packs(): Promise<CataloguePack[]> {
    this.stored ??= readFile(join(this.folder, 'packs.json'), 'utf8').then((text) => JSON.parse(text).map(asSung));
    return this.stored;
  }

  async about() {
    return { serial: 1, version: '1', source: 'builtin', packs: (await this.packs()).length };
  }

  async pack(id: string): Promise<CataloguePack | undefined> {
    return (await this.packs()).find((one) => one.id === id);
  }

  files({ id }: CataloguePack): Promise<CatalogueFile[]> {
    let table = this.tables.get(id);
    if (!table) {
      table = readFile(join(this.folder, 'files', `${id}.tsv.gz`))
        .then(promisify(gunzip))
        .then((bytes) => readFiles(bytes.toString()));
      this.tables.set(id, table);
    }
    return table;
  }

  /** Reads everything anew at the next question. */
  forget(): void {
    this.stored = undefined;
    this.tables.clear();
  }
}
