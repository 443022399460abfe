import { isUtf8 } from 'node:buffer';
import type { Dirent } from 'node:fs';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Splice } from '@lumivane/core/ink';
import { headIn, isUnreadableFile, type ListEntry } from '@lumivane/core/library';
import {
  patiently,
  readPromptly,
  readRegular,
  requireFolder,
  versionOf,
  WrittenMeanwhile,
} from '../regular-files/index.ts';
import type { SaveOptions, Writing } from '../save/index.ts';
import { type TextFile, textFile, withText } from '../text-file/index.ts';
import { readPacked } from './read.ts';
import type { PageLoad, Roots } from './roots.ts';

export type WriteKind = 'write' | 'remove' | 'rename';
/** Runs after the write that it was returned for. */
export type AfterWrite = () => unknown;

export interface FilePorts<A extends PageLoad> {
  roots: Roots;
  inOrder<T>(paths: string[], job: (writing: Writing) => Promise<T>): Promise<T>;
  makeFolder(path: string): Promise<void>;
  fromDiskName(name: string): string;
  /** Sees each write before it happens, with the paths as the library names them. */
  before(asker: A, paths: string[], kind: WriteKind): Promise<AfterWrite | null>;
  changed(asker: A, paths: string[]): void;
  /** Copies a file aside. */
  setAside(path: string): void;
  /** Keeps what the application does itself from being reported as done outside. */
  markOwn(paths: string[], isMade?: boolean): void;
}

const batch = 32;
const orNull = <T>(result: Promise<T>): Promise<T | null> => result.catch(() => null);

/** Null when there is no such file, undefined when it can't be read. */
const textAt = (place: string): Promise<string | null | undefined> =>
  patiently(() => readRegular(place)).then(String, (error) => (error.code === 'ENOENT' ? null : undefined));

/** The condition that a file has this text, null for no file; none without `expected`. */
const stillHolds = (expected?: string | null) =>
  expected === undefined ? undefined : async (place: string) => (await textAt(place)) === expected;

const versionAt = (place: string): Promise<string | null> => orNull(stat(place, { bigint: true }).then(versionOf));

/** For a save that may replace only the version that the file has now. */
async function onlyOverPresent(place: string): Promise<SaveOptions> {
  const version = await versionAt(place);
  return {
    async beforeReplacing() {
      if ((await versionAt(place)) !== version) throw new WrittenMeanwhile();
    },
  };
}

async function isAnother(source: string, target: string): Promise<boolean> {
  const [own, there] = await Promise.all([source, target].map((path) => orNull(stat(path, { bigint: true }))));
  return !!there && !(own?.ino === there.ino && own?.dev === there.dev);
}

/** What pages ask about library files. Reads never fail: what cannot be read is null, or an empty list. */
export function libraryFiles<A extends PageLoad>(ports: FilePorts<A>) {
  const { roots, inOrder, makeFolder } = ports;
  /** The text that was written last into a file that is not in plain UTF-8. */
  let inOldEncoding: { place: string; file: TextFile } | undefined;

  function placeOrNull(asker: A, path: string): string | null {
    try {
      return roots.place(path, asker);
    } catch {
      return null;
    }
  }
  const readBinary = (asker: A, path: string) => orNull(Promise.try(() => readPromptly(roots.place(path, asker))));
  const readText = async (asker: A, path: string) => (await readBinary(asker, path))?.toString() ?? null;

  async function entry(folder: string, found: Dirent, times: boolean): Promise<ListEntry> {
    const listed = { name: ports.fromDiskName(found.name), dir: found.isDirectory() };
    const examined = times ? await orNull(stat(join(folder, found.name))) : null;
    return examined ? { ...listed, mtime: examined.mtimeMs } : listed;
  }

  /** A library whose disk is away must not be begun anew: all that it held would look deleted. */
  const requireRoot = (asker: A) => requireFolder(roots.place('', asker));

  /**
   * One change of the library, in its turn; told to the others once it has happened. A save with the options that the
   * job is given replaces nothing but what `mayStart` has looked at.
   */
  async function change(
    { asker, kind, paths }: { asker: A; kind: WriteKind; paths: string[] },
    job: (writing: Writing, places: string[], options?: SaveOptions) => Promise<unknown>,
    mayStart?: (place: string) => Promise<boolean>,
  ): Promise<boolean> {
    const places = paths.map((path) => roots.placeBelow(path, asker));
    return inOrder(places, async (writing) => {
      requireRoot(asker);
      const options = mayStart && (await onlyOverPresent(places[0]!));
      if (mayStart && !(await mayStart(places[0]!))) return false;
      const after = await ports.before(asker, paths, kind);
      try {
        await job(writing, places, options);
      } catch (error) {
        if (error instanceof WrittenMeanwhile) return false;
        throw error;
      }
      await after?.();
      ports.changed(asker, paths);
      return true;
    });
  }

  /** Whoever replaces or removes a card, map or other record that can't be read does not know what it holds. */
  async function keepUnreadable(path: string, place: string, isReplaced = false): Promise<void> {
    if (!/\/cards\/[^/]+\.md$|\.json$/.test(path)) return;
    const bytes = await patiently(() => readRegular(place)).catch((error) => {
      if (isReplaced && error.code !== 'ENOENT') throw error;
      return null;
    });
    if (bytes?.length && (!isUtf8(bytes) || isUnreadableFile(path, bytes.toString()))) ports.setAside(place);
  }

  function put(asker: A, path: string, content: string | Uint8Array, expected?: string | null): Promise<boolean> {
    return change(
      { asker, kind: 'write', paths: [path] },
      async ({ save }, [target], options) => {
        await makeFolder(dirname(target!));
        if (typeof content === 'string') await keepUnreadable(path, target!, true);
        await save(target!, content, options);
      },
      stillHolds(expected),
    );
  }

  async function readTexts(asker: A, paths: string[]) {
    const fits = Array.isArray(paths) && paths.length <= batch && paths.every((path) => typeof path === 'string');
    if (!fits) throw new Error('Invalid read batch');
    return Promise.all(paths.map((path) => readText(asker, path)));
  }

  return {
    readText,
    readTexts,

    async readHeads(asker: A, paths: string[]) {
      const texts = await readTexts(asker, paths);
      // Other requests of the same moment have their turn in between.
      await nextTurn();
      return texts.map((text, at) => (text === null ? null : headIn(paths[at]!, text)));
    },

    /**
     * Writes what `compose` makes once the file's turn has come, and gives its version. Null leaves the file alone, and
     * comes back also where another program wrote it meanwhile.
     */
    async write(asker: A, path: string, compose: (place: string) => Promise<Uint8Array[] | null>) {
      let content: Uint8Array[] | null;
      let version: string | null = null;
      await change(
        { asker, kind: 'write', paths: [path] },
        async ({ save }, [target], options) => {
          await makeFolder(dirname(target!));
          await save(target!, content!, options);
          version = versionOf(await stat(target!, { bigint: true }));
        },
        async (target) => {
          content = await compose(target);
          return content !== null;
        },
      );
      return version;
    },

    readPacked: (asker: A, paths: string[]) => readPacked(paths.map((path) => placeOrNull(asker, path))),
    readBinary,

    async list(asker: A, path: string, options?: { times?: boolean }): Promise<ListEntry[]> {
      try {
        const folder = roots.place(path, asker);
        const found = await readdir(folder, { withFileTypes: true });
        return await Promise.all(found.map((one) => entry(folder, one, options?.times === true)));
      } catch {
        return [];
      }
    },

    /** With `expected` only while the file still holds that text, null for no file; false when it doesn't. */
    writeText: (asker: A, path: string, text: string, expected?: string | null) => put(asker, path, text, expected),
    async spliceText(asker: A, path: string, splice: Splice) {
      const { applySplice } = await import('@lumivane/core/ink');
      const former = await readText(asker, path);
      const text = former === null ? null : applySplice(former, splice);
      return text !== null && put(asker, path, text, former);
    },
    replaceText(asker: A, path: string, text: string, former: string | null) {
      let content: string | Uint8Array = text;
      return change(
        { asker, kind: 'write', paths: [path] },
        async ({ save }, [target], options) => {
          await makeFolder(dirname(target!));
          await save(target!, content, options);
        },
        async (target) => {
          if (former === null) return (await textAt(target)) === null;
          const bytes = await orNull(readRegular(target));
          if (!bytes) return false;
          const known = inOldEncoding?.place === target && bytes.equals(inOldEncoding.file.bytes);
          const file = known ? inOldEncoding!.file : textFile(bytes);
          if (file.text.replace(/\r\n?/g, '\n') !== former) return false;
          const isPlain = file.encoding.name === 'utf-8' && file.encoding.mark === 0 && !file.text.includes('\r');
          if (isPlain) return true;
          content = withText(file, text);
          // While somebody deletes words, too few may be left to tell the encoding by.
          const after = textFile(content, file.encoding);
          const isKept = after.text.replace(/\r\n?/g, '\n') === text;
          inOldEncoding = isKept ? { place: target, file: after } : undefined;
          return true;
        },
      );
    },
    writeBinary: async (asker: A, path: string, bytes: Uint8Array, anew = false) =>
      put(asker, path, bytes, anew ? null : undefined),

    /** With `expected` only while the file holds that text; false when it doesn't. */
    remove: (asker: A, path: string, expected?: string) =>
      change(
        { asker, kind: 'remove', paths: [path] },
        async (_, [target], options) => {
          await keepUnreadable(path, target!);
          await options?.beforeReplacing?.();
          await patiently(() => rm(target!, { recursive: true, force: true, maxRetries: 2 }));
        },
        stillHolds(expected),
      ),

    async makeFolder(asker: A, path: string) {
      const folder = roots.place(path, asker);
      requireRoot(asker);
      ports.markOwn([path], true);
      await makeFolder(folder);
    },

    /**
     * The target is checked first. What stands there is replaced, or with `anew` stays, for which it gives false; other
     * letters of the same name are no other file.
     */
    async rename(asker: A, from: string, to: string, anew = false): Promise<boolean> {
      const target = roots.placeBelow(to, asker);
      return change({ asker, kind: 'rename', paths: [from, to] }, async (_, [source]) => {
        if (anew && (await isAnother(source!, target))) throw new WrittenMeanwhile();
        await makeFolder(dirname(target));
        await patiently(() => rename(source!, target));
      });
    },
  };
}
