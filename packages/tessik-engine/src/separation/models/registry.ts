/*
 * Keeps what is known of models in one JSON file, and turns the folders and tables that the user
 * names into a list of models. A search takes its turn in a queue, merges the given places into
 * the stored state, walks the folders, has the files inspected, and matches each original with its
 * conversion. The result goes to the caller and stays in `models`, from which `find` answers. All
 * methods share the one object that `read` resolves to and change it in place, so a change lasts
 * beyond this process only after `write`.
 */
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Texts } from '@lumivane/core/music';
import { createQueue } from '@lumivane/core/queue';
import type { Context } from '../../engine/index.ts';
import type { Inspected } from '../tasks.ts';
import { type Findings, inspectFiles, versionOf } from './inspection.ts';
import { issuesOf, type ModelIssue } from './issues.ts';
import { type Model, modelOf } from './model.ts';
import { plainName, readJson, readTables } from './parameters.ts';
import { findProgram, searchFolder } from './search.ts';

/** Where the user says that models lie. */
export interface Places {
  /**
   * A folder named here is added to those known before, while each of the other places replaces
   * its predecessor. A place that is left out changes nothing.
   */
  modelsDir?: string | undefined;
  uvrDir?: string | undefined;
  conversionsDir?: string | undefined;
  tableFiles?: string[] | undefined;
}

/** A stem that was made before, as long as nobody has changed its file. */
export interface KeptStem {
  name: string;
  path: string;
  /**
   * Compared with what `versionOf` gives for the file now; a difference means that the stem no
   * longer counts.
   */
  version: string;
}

/**
 * The content of the file at `path`. `search` hands the whole object to `inspectFiles` as the
 * findings and afterwards reads `files` from it.
 */
interface Stored extends Findings {
  modelsDirs: string[];
  uvrDir?: string;
  conversionsDir?: string;
  tableFiles: string[];
  /** The most that a run of a model has taken. */
  memoryMb: Record<string, number>;
  /**
   * The order of the keys tells the age of the runs, the oldest first; `keepStems` relies on it
   * when it drops some.
   */
  runs: Record<string, KeptStem[]>;
}

export interface Listing {
  models: Model[];
  /**
   * These files could be read, but `modelOf` gave a reason instead of a model. Those in `skipped`
   * have no digest, because reading them failed.
   */
  unrecognized: { path: string; sha256?: string; why: Texts }[];
  skipped: { path: string; why: Texts }[];
  attached: { dir: string; error?: Texts }[];
  /**
   * `uvrDir` is the place that was found without the user's help, even when the search went by one
   * that the user named.
   */
  discovered: { tableFiles: string[]; uvrDir: string | null; conversionsDir: null; searched: string[] };
  issues: ModelIssue[];
}

/**
 * Counts the run that is being added: 199 older ones stay beside it.
 */
const MOST_RUNS = 200;

/**
 * Other model files count as originals, which need a conversion beside them to become a network.
 */
const isNetwork = (path: string) => /\.onnx$/i.test(path);

const CLOSED: Texts = { zh: '打不开这个文件夹', en: 'This folder can’t be opened' };

/** The models that the user has, and what is known of them. It is read once, and written after each change. */
export class Registry {
  readonly path: string;
  private readonly save: Context['ports']['save'];
  /**
   * Holds the promise and not its value, so that callers who come during the first read share it
   * and end up with the same object.
   */
  private stored: Promise<Stored> | undefined;
  private readonly inTurn = createQueue();
  /**
   * The end of the chain of writes, to which the next one is attached.
   */
  private written: Promise<void> = Promise.resolve();
  /**
   * Undefined until a search has gone through; `find` then starts one itself.
   */
  private models: Model[] | undefined;

  constructor({ ports }: Pick<Context, 'ports'>) {
    // With `||`, an empty variable counts as one that isn't set.
    this.path = join(process.env.TESSIK_SEP_HOME || join(ports.cacheFolder, 'separate'), 'registry.json');
    this.save = ports.save;
  }

  private read(): Promise<Stored> {
    // `readJson` gives undefined for a file that is absent or broken, and spreading that adds
    // nothing, so the empty defaults remain. They also fill in keys that a file lacks.
    this.stored ??= readJson(this.path).then((found) => ({
      modelsDirs: [],
      tableFiles: [],
      files: {},
      memoryMb: {},
      runs: {},
      ...(found as Partial<Stored> | undefined),
    }));
    return this.stored;
  }

  /** One after the other, so that the newest stays. */
  private write(): Promise<void> {
    const write = async () => {
      await mkdir(dirname(this.path), { recursive: true });
      // The state is turned into text when the turn comes, not when the write was asked for, so it
      // includes changes made while waiting.
      await this.save(this.path, Buffer.from(JSON.stringify(await this.read())));
    };
    // Passed twice so that a failed write doesn't stop those after it. Whoever waits for the
    // failed one still gets its error.
    this.written = this.written.then(write, write);
    return this.written;
  }

  /** Looks for models in all folders that were ever named. One search at a time. */
  list(places: Places, signal: AbortSignal): Promise<Listing> {
    return this.inTurn(() => this.search(places, signal));
  }

  /** A model that can be named in a request. */
  async find(sha256: string, signal: AbortSignal): Promise<Model | undefined> {
    // Once there is a listing, the answer comes from it without another look at the disk.
    const models = this.models ?? (await this.list({}, signal)).models;
    return models.find((model) => model.sha256 === sha256);
  }

  async memoryOf({ sha256 }: Model): Promise<number | null> {
    return (await this.read()).memoryMb[sha256] ?? null;
  }

  /** The stems of an earlier run whose files are still as they were written. */
  async stemsOf(key: string): Promise<KeptStem[]> {
    const stems = (await this.read()).runs[key] ?? [];
    // `Promise.all` keeps the order, so the index below joins each stem with its own version. The
    // result may hold fewer stems than were kept.
    const versions = await Promise.all(stems.map(({ path }) => versionOf(path)));
    return stems.filter(({ version }, index) => version === versions[index]);
  }

  async noteMemory({ sha256 }: Model, memoryMb: number): Promise<void> {
    (await this.read()).memoryMb[sha256] = memoryMb;
    await this.write();
  }

  async keepStems(key: string, stems: KeptStem[]): Promise<void> {
    const stored = await this.read();
    // Without this, a key that is known already would keep its old place and be dropped early,
    // although its run is the newest.
    delete stored.runs[key];
    stored.runs = Object.fromEntries([...Object.entries(stored.runs).slice(1 - MOST_RUNS), [key, stems]]);
    await this.write();
  }

  private async search(places: Places, signal: AbortSignal): Promise<Listing> {
    const stored = await this.read();
    // Taken before anything changes the stored object, to tell at the end whether a write is
    // needed.
    const before = JSON.stringify(stored);
    const { modelsDir, uvrDir, conversionsDir, tableFiles } = places;
    if (modelsDir && !stored.modelsDirs.includes(modelsDir)) stored.modelsDirs.push(modelsDir);
    if (uvrDir) stored.uvrDir = uvrDir;
    if (conversionsDir) stored.conversionsDir = conversionsDir;
    // An empty list counts too, and so clears the tables that were named before.
    if (tableFiles) stored.tableFiles = tableFiles;

    const program = await findProgram();
    const programDir = stored.uvrDir ?? program.uvrDir;
    const folders = [...stored.modelsDirs, ...(programDir ? [join(programDir, 'models')] : [])];
    const attached: Listing['attached'] = [];
    const paths = new Set<string>();
    const tablePaths = new Set<string>();
    // A folder that can't be read is reported in `attached` and doesn't end the search.
    const look = async (dir: string) => {
      const found = await searchFolder(dir).catch(() => undefined);
      attached.push({ dir, ...(!found && { error: CLOSED }) });
      for (const path of found?.models ?? []) paths.add(path);
      for (const path of found?.tables ?? []) tablePaths.add(path);
      return found?.models ?? [];
    };
    // One folder after the other, since the order in which tables are found decides which of them
    // wins for a key.
    for (const folder of new Set(folders)) await look(folder);
    // Copied before the folder of conversions adds its own files to `paths`.
    const originals = [...paths];
    const conversions = stored.conversionsDir ? await look(stored.conversionsDir) : [];

    // Has to come before `stored.files` is read below, for the conversions as well as for the
    // list.
    await inspectFiles([...paths], stored, signal);
    const tables = await readTables([...stored.tableFiles, ...tablePaths]);
    const converted = new Map<string, Inspected>();
    for (const path of conversions) if (isNetwork(path)) converted.set(plainName(path), stored.files[path]);

    const listing = { unrecognized: [], skipped: [], attached, issues: [] } as Pick<
      Listing,
      'unrecognized' | 'skipped' | 'attached' | 'issues'
    >;
    const models = new Map<string, Model>();
    const originalNames = new Set(originals.filter((path) => !isNetwork(path)).map(plainName));
    for (const path of paths) {
      const file = stored.files[path];
      // Joined by name without the ending: `voice.onnx` among the conversions belongs to
      // `voice.pth`. With no such original, the conversion is listed as a model of its own.
      const conversion = converted.get(plainName(path));
      // It is listed as what it was made from.
      if (conversion?.path === path && originalNames.has(plainName(path))) continue;
      if (!file.sha256) {
        listing.skipped.push({ path, why: { zh: `读不了：${file.error}`, en: `It can’t be read: ${file.error}` } });
        continue;
      }
      const isOriginal = !isNetwork(path);
      // Parameters are looked for beside the file that will run: for `voice.pth` with a conversion
      // that is the `voice.json` next to the converted `voice.onnx`. The digest remains that of
      // the original.
      const network = isOriginal && conversion ? conversion.path : path;
      const beside = await readJson(network.replace(/\.[^.]+$/, '.json'));
      const model = modelOf(file, tables, { beside, converted: isOriginal ? conversion : undefined });
      // Of files with the same digest the first counts, unless it has no recipe; then a later one
      // takes its place.
      if ('why' in model) listing.unrecognized.push({ path, sha256: file.sha256, why: model.why });
      else if (!models.get(model.sha256)?.recipe) models.set(model.sha256, model);
    }
    this.models = [...models.values()];
    listing.issues = issuesOf(this.models, tables.unreadable, stored.isSlow === true);
    if (JSON.stringify(stored) !== before) await this.write();
    const discovered = {
      tableFiles: [...tablePaths],
      uvrDir: program.uvrDir ?? null,
      conversionsDir: null,
      searched: program.searched,
    };
    return { ...listing, models: this.models, discovered };
  }
}
