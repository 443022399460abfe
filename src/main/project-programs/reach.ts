import { createHash } from 'node:crypto';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { isFolder, readRegular, readRegularNow, statOf } from '../regular-files/index.ts';
import { createDefinitions } from './definitions.ts';
import { createNames } from './names.ts';

const MOST_FILES = 500;
const LARGEST_READ = 1_000_000;

/** What no program runs, whoever names it. */
const INERT =
  /\.(?:md|mdc|txt|rst|adoc|log|csv|tsv|jsonl|ndjson|sqlite3?|db|pdf|png|jpe?g|gif|webp|svg|ico|woff2?|css|scss|html?)$/i;
/** They may name what is run, but programs also keep their data in such files. */
const SETTINGS = /^\.[^.]+$|\.(?:jsonc?|json5|ya?ml|toml|ini|cfg|conf|env|lock|sum|mod|xml|properties)$/i;
/** Under these names a folder is a program. */
const ENTRY = /^(?:index|main|mod|__init__|__main__|package)\./;
/** They load each file by its path; elsewhere a folder can be loaded as a whole. */
const BY_PATH = /^\.[cm]?[jt]sx?$/;
/** A script of commands; one without an ending may be one. */
const SCRIPT = /(?:\.(?:sh|bash|zsh|fish|ps1|cmd|bat)|[/\\][^./\\]+)$/i;
const LOADING = /^[ \t]*(?:pub |export )?(?:import|from|mod|use|require\w*|include|load|source)\b.*/gm;

export const isInert = (path: string): boolean => INERT.test(path);
const isSettings = (path: string) => SETTINGS.test(basename(path));

export const digestOf = (content: Buffer | string): string =>
  createHash('sha256').update(content).digest('base64url').slice(0, 22);

const withoutComments = (text: string) => text.replace(/^\s*(?:#(?!include)|\/\/).*/gm, '');
const placesIn = (text: string) => text.match(/[\p{L}\p{N}_@+.\-/\\]+/gu) ?? [];
const wordsIn = (text: string) => new Set(text.match(/[^\s"'`;|&()<>,=[\]{}]+/g));

/** Names in a program's text that may be those of files: paths, and the modules that it loads. */
const loadedBy = (text: string) =>
  new Set([
    ...placesIn(text).filter((place) => /[./\\]/.test(place)),
    ...placesIn((text.match(LOADING) ?? []).join('\n')),
  ]);

/** What a project's commands run of its files. */
export function createReach(root: string, commands: string[]) {
  const names = createNames();
  const rootNames = names.in(root).filter((name) => !isInert(name));
  const meaningsOf = createDefinitions(
    root,
    rootNames.filter((name) => isSettings(name) || !extname(name)),
  );
  const nameOf = (path: string) => relative(root, path).split(sep).join('/');
  const words = new Set<string>();
  const meanings = new Map<string, string>();
  const files = new Set<string>();

  /** A command may be the project's own name for another one, or a script full of them. */
  function follow(command: string, folder = root): void {
    const places = placesIn(command);
    // It may be run in one of the folders that it names.
    const inside = places.flatMap((place) => names.find([folder, root], place)).filter(isFolder);
    for (const place of places)
      for (const path of names.find([folder, root, ...(place.includes('.') ? inside : [])], place)) {
        if (files.has(path)) continue;
        files.add(path);
        const script = SCRIPT.test(path) && readRegularNow(path);
        if (script && script.length <= LARGEST_READ) follow(withoutComments(script.toString()), dirname(path));
      }
    for (const word of wordsIn(command)) {
      if (words.has(word)) continue;
      words.add(word);
      for (const [name, meaning] of meaningsOf(word)) {
        meanings.set(name, meaning);
        follow(meaning);
      }
    }
  }
  for (const command of commands) follow(command);

  /** A tool finds its settings by its own name: `.prettierrc`, `eslint.config.js`, `Makefile`. */
  function toolSettings(): string[] {
    const tools = [...words, ...(words.has('npx') ? ['npm'] : [])].filter((word) => /^\w{2,}$/.test(word));
    const isOfTool = (name: string) =>
      tools.some((tool) => name.replace(/^\./, '').toLowerCase().startsWith(tool.toLowerCase()));
    return rootNames.filter(isOfTool).map((name) => join(root, name));
  }

  return {
    /** Digests of the files that the commands name, and of what their words mean in this project. */
    async named(): Promise<Map<string, string>> {
      const digests = new Map([...meanings].map(([name, meaning]) => [name, digestOf(meaning)]));
      for (const path of files) {
        const info = statOf(path);
        if (!info?.isFile() || isInert(path) || isSettings(path)) continue;
        const content = info.size <= LARGEST_READ ? await readRegular(path).catch(() => null) : null;
        digests.set(nameOf(path), digestOf(content ?? `${info.size} ${info.ctimeMs}`));
      }
      return digests;
    },

    /**
     * All that these may load or start in turn, with the digests of programs. Nobody can know that for certain, so whatever
     * a program's text names counts. Not whole when there is too much to look at.
     */
    async all(): Promise<{ files: Map<string, string>; isWhole: boolean }> {
      const found = new Map<string, string>();
      const seen = new Set<string>();
      const waiting = [...files, ...toolSettings()];
      for (let path = waiting.pop(); path; path = waiting.pop()) {
        if (seen.has(path) || isInert(path)) continue;
        if (seen.size >= MOST_FILES) return { files: found, isWhole: false };
        seen.add(path);
        const info = statOf(path);
        if (info?.isDirectory())
          waiting.push(
            ...names
              .in(path)
              .filter((name) => ENTRY.test(name))
              .map((name) => join(path, name)),
          );
        if (!info?.isFile()) continue;
        const content = !isSettings(path) && info.size <= LARGEST_READ && (await readRegular(path).catch(() => null));
        found.set(nameOf(path), content ? digestOf(content) : '');
        if (!content) continue;
        const [folder, kind] = [dirname(path), extname(path)];
        for (const place of loadedBy(withoutComments(content.toString())))
          for (const next of names.find([folder, root], place)) {
            waiting.push(next);
            if (!BY_PATH.test(kind) && statOf(next)?.isDirectory())
              waiting.push(
                ...names
                  .in(next)
                  .filter((name) => extname(name) === kind)
                  .map((name) => join(next, name)),
              );
          }
      }
      return { files: found, isWhole: true };
    },
  };
}
