/*
 * Remembers in `voices.json` which voices and encoders were found on this computer, which voices
 * the user has agreed to and which came to no end. `look` finds the networks at a place, has each
 * inspected in a separate process, gathers what lies beside a voice and records the result.
 * `known` and `encoderFor` then answer from that record alone, but compare it with the files as
 * they are now, so a replaced voice is no longer found. Changes go into memory first, then `save`
 * tells the listener and writes.
 */
import { readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { decodeText } from '@lumivane/core/text';
import { digestOf } from '@lumivane/downloads';
import { type Context, refusal } from '../engine/index.ts';
import { versionOf } from '../material/index.ts';
import { patienceFor } from '../networks/index.ts';
import { readLicense } from '../singer/index.ts';
import type { VoiceFile } from './files.ts';
import { UNAVAILABLE } from './problems.ts';
import { newConverter } from './process.ts';

/** A voice that the user has. */
export interface Voice {
  path: string;
  version: string;
  /**
   * Digest of the file's content. Voices are stored and agreed to under it, so consent follows the
   * content and not the path.
   */
  sha256: string;
  form: Extract<VoiceFile, { kind: 'voice' }>;
  table?: string;
  name: string;
  owner: string;
  license: string;
  /** What its makers ask for. */
  terms: string;
  speakers: { id: number; name: string }[];
}

interface Stored {
  /** By the digests of their files. */
  voices: Record<string, Voice>;
  /**
   * Where `features` is null, the encoder counts as fitting a voice of any size.
   */
  encoders: { path: string; features: number | null }[];
  /** The voices whose use the user has agreed to on this computer. */
  agreed: string[];
  /** Voices whose networks came to no end, until a file of theirs changes. */
  endless: string[];
}

/**
 * Counted in characters after decoding, so the file is still read whole.
 */
const MOST_TEXT = 20_000;
const readText = (path: string) => readFile(path).then((bytes) => decodeText(bytes).slice(0, MOST_TEXT).trim());
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** What lies beside a voice and tells of it. */
async function describe(folder: string, files: readonly string[]) {
  // `look` passes the names sorted, so the first match wins: `license.txt` is taken before
  // `readme.txt`, but `README.md` before both, as capitals sort first.
  const written = files.find((file) => /^(readme|license|licence|terms)(\.(txt|md))?$/i.test(file));
  const text = written ? await readText(join(folder, written)).catch(() => '') : '';
  const numbers: unknown = files.includes('params.json')
    ? await readFile(join(folder, 'params.json'), 'utf8')
        .then(JSON.parse)
        .catch(() => undefined)
    : undefined;
  // `Object(undefined)` is an empty object, so an absent or unreadable `params.json` leaves each
  // field undefined instead of throwing here.
  const { name, credit, termsOfUseUrl, speakers } = Object(numbers) as Record<string, unknown>;
  const url = textOf(termsOfUseUrl);
  // A recognised license gives its label, otherwise the address of the terms stands in. Speakers
  // need an id of one to six digits: `{"12": ""}` becomes id 12 with the name "12", while a key
  // such as "a1" is left out.
  return {
    name: textOf(name),
    owner: textOf(credit),
    license: readLicense(text)?.label ?? url,
    terms: [text, url].filter(Boolean).join('\n\n'),
    speakers: Object.entries(Object(speakers)).flatMap(([id, title]) =>
      /^\d{1,6}$/.test(id) ? [{ id: Number(id), name: textOf(title) || id }] : [],
    ),
  };
}

/** The voices and encoders that were ever loaded, and what the user has agreed to. */
export class Collection {
  private readonly context: Context;
  private readonly file: string;
  private readonly stored: Stored;
  private readonly onChange: () => void;
  /**
   * What inspections found, by path and for this run. Null is kept too: such a file is neither
   * voice nor encoder and needn't be opened again until its version changes.
   */
  private readonly seen = new Map<string, { version: string | undefined; form: VoiceFile | null }>();
  private saving: Promise<void> = Promise.resolve();

  constructor(context: Context, onChange: () => void) {
    const { options, ports } = context;
    this.context = context;
    this.onChange = onChange;
    this.file = join(options.libraryRoot || ports.cacheFolder, 'voices.json');
    // The empty lists come first, so a file that lacks one of them still gives a complete record.
    this.stored = { voices: {}, encoders: [], agreed: [], endless: [], ...this.read() };
  }

  private read(): Partial<Stored> {
    try {
      return JSON.parse(readFileSync(this.file, 'utf8')) as Partial<Stored>;
    } catch {
      return {};
    }
  }

  private save(): Promise<void> {
    this.onChange();
    // The record is turned into text only when its turn has come, so a write also carries changes
    // made while it waited.
    const write = async () => {
      await mkdir(dirname(this.file), { recursive: true });
      await this.context.ports.save(this.file, Buffer.from(JSON.stringify(this.stored)));
    };
    // Writes follow one another and never overlap. `write` stands for both outcomes, so one failed
    // save doesn't keep the next from being tried; its error still reaches whoever awaits that
    // save.
    this.saving = this.saving.then(write, write);
    return this.saving;
  }

  /** A voice as it was when it was loaded; undefined once its file has changed. */
  known(sha256: string): Voice | undefined {
    // The digest may come from a song, so a text like "constructor" must not find an inherited
    // member.
    const voice = Object.hasOwn(this.stored.voices, sha256) ? this.stored.voices[sha256] : undefined;
    return voice && versionOf(voice.path) === voice.version ? voice : undefined;
  }

  encoderFor({ path, form }: Voice): string | undefined {
    const fitting = this.stored.encoders.filter(
      (one) => (one.features ?? form.features) === form.features && versionOf(one.path),
    );
    // An encoder beside the voice is preferred, else the one recorded last. With encoders in /a
    // and then /b, a voice in /a takes the first and a voice in /c the second.
    return (fitting.find((one) => dirname(one.path) === dirname(path)) ?? fitting.at(-1))?.path;
  }

  isAgreed = (sha256: string): boolean => this.stored.agreed.includes(sha256);

  async agree(sha256: string): Promise<void> {
    if (this.isAgreed(sha256)) return;
    this.stored.agreed.push(sha256);
    await this.save();
  }

  /**
   * This version is not that of one file: callers pass a digest made of voice, encoder and table
   * together, so a change of one of them lifts the mark.
   */
  isEndless = (version: string): boolean => this.stored.endless.includes(version);

  noteEndless(version: string): void {
    if (this.isEndless(version)) return;
    this.stored.endless.push(version);
    // Nobody waits for this write. If it fails, the mark still holds in memory for this run.
    this.save().catch((error) => this.context.ports.log(`voices: ${error}`));
  }

  /** Looks into a file, a folder or a pack of the library. Refuses what can't be used, with the reason. */
  async load(model: string, folder: string, signal: AbortSignal): Promise<Voice | 'encoder'> {
    const found = await this.look(model, folder, signal);
    if (found) return found;
    throw refusal(UNAVAILABLE, `这里没有音色模型：${model}`, `There is no voice model here: ${model}`);
  }

  /** Undefined where there is neither a voice nor an encoder. */
  async look(model: string, folder: string, signal: AbortSignal): Promise<Voice | 'encoder' | undefined> {
    // A path is tried from the given folder first, then from the library.
    const own = resolve(folder, model);
    const isThere = await stat(own).catch(() => undefined);
    const place = isThere ? own : resolve(this.context.options.libraryRoot, model);
    // Undefined means that neither place exists, false that it is a file.
    const isFolder = (isThere ?? (await stat(place).catch(() => undefined)))?.isDirectory();
    if (isFolder === undefined) return undefined;
    const home = isFolder ? place : dirname(place);
    const files = (await readdir(home)).sort();
    // For a single file just that one is inspected, but `files` still lists its neighbours, so its
    // readme and table are found.
    const networks = (isFolder ? files : [basename(place)]).filter((file) => /\.onnx$/i.test(file));
    if (networks.length === 0 && (isFolder ? files : [place]).some((file) => /\.pth$/i.test(file)))
      throw refusal(
        UNAVAILABLE,
        '这是 PyTorch 的模型（.pth）：先用训练它的程序导出成 ONNX',
        'This is a PyTorch model (.pth): export it as ONNX first, with the program that trained it',
      );
    let voice: Voice | undefined;
    let hasEncoder = false;
    let fault: unknown;
    for (const file of networks) {
      const path = join(home, file);
      // An abort must end the whole search, so it is thrown before the error could count as a
      // fault of this file. Of several faults the first is kept.
      const form = await this.formOf(path, signal).catch((error) => {
        signal.throwIfAborted();
        fault ??= error;
      });
      if (form?.kind === 'encoder') {
        hasEncoder = true;
        // Taking the path out and adding it at the end avoids duplicates and makes it the latest,
        // which `encoderFor` falls back to.
        const others = this.stored.encoders.filter((one) => one.path !== path);
        this.stored.encoders = [...others, { path, features: form.features }];
      }
      // The first voice by name wins. The loop still goes on, since an encoder may come after it.
      if (form?.kind === 'voice') voice ??= await this.describe(path, files, form, signal);
    }
    if (voice) this.stored.voices[voice.sha256] = voice;
    // Saved before a fault is thrown, so an encoder found beside a damaged file is kept.
    if (voice || hasEncoder) await this.save();
    // Beside a good voice a damaged one does no harm.
    if (!voice && fault) throw fault;
    return voice ?? (hasEncoder ? 'encoder' : undefined);
  }

  /** A stranger's file is opened in a process of its own, and only once. */
  private async formOf(path: string, signal: AbortSignal): Promise<VoiceFile | null> {
    // Read before the inspection: if the file changes meanwhile, the stored version no longer
    // matches and the next call looks again.
    const version = versionOf(path);
    const seen = this.seen.get(path);
    if (seen && seen.version === version) return seen.form;
    const inspector = newConverter();
    try {
      const form = await inspector.ask('inspect', { path }, { signal, limitMs: patienceFor(0) });
      // Reached only on success, so a file whose inspection failed or was aborted is inspected
      // again next time.
      this.seen.set(path, { version, form });
      return form;
    } finally {
      await inspector.stop();
    }
  }

  private async describe(path: string, files: readonly string[], form: Voice['form'], signal: AbortSignal) {
    const folder = dirname(path);
    const title = basename(path, extname(path));
    const tables = files.filter((file) => /\.index$/i.test(file));
    // For `alto.onnx`, `added_alto.index` is chosen over `a.index`; without a matching name the
    // first table is taken.
    const table = tables.find((file) => file.includes(title)) ?? tables[0];
    const told = await describe(folder, files);
    const version = versionOf(path)!;
    // An unchanged file at the same path keeps its digest, which saves reading it whole again.
    const known = Object.values(this.stored.voices).find((voice) => voice.path === path && voice.version === version);
    return {
      ...told,
      path,
      version,
      sha256: known?.sha256 ?? (await digestOf(path, signal)),
      form,
      ...(table && { table: join(folder, table) }),
      name: told.name || title,
    };
  }
}
