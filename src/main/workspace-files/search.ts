import { isUtf8 } from 'node:buffer';
import { execFile } from 'node:child_process';
import type { Dirent } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { mt } from '@lumivane/core/i18n';
import { decodeText, encodingOf } from '@lumivane/core/text';
import picomatch from 'picomatch';
import { findProgram } from '../commands/index.ts';
import { requireRegular } from '../regular-files/index.ts';
import { inWorkspace, relativePath } from '../workspace/index.ts';
import { MAX_RESULT } from './read.ts';

const MAX_LISTED = 300;
const MAX_COLLECTED = 2000;
const MAX_HITS = 400;
const FILES_PER_SLICE = 100;
/** Of larger files the encoding is not looked at. */
const MAX_DECODED = 2 ** 26;

const generated = new Set(['node_modules', '.git', 'dist', 'out', 'build', '.next', '.venv', '__pycache__']);

function firstOf(lines: string[]): string {
  const { length } = lines;
  const note = mt(
    `\n…（共 ${length} 个，只列前 ${MAX_LISTED} 个）`,
    `\n…(${length} in total; only the first ${MAX_LISTED} are listed)`,
  );
  return lines.slice(0, MAX_LISTED).join('\n') + (length > MAX_LISTED ? note : '');
}

export async function wsList(dir: string, root: string): Promise<string> {
  const folder = inWorkspace(dir, root);
  const entries = (await readdir(folder, { withFileTypes: true })).filter(
    ({ name }) => !name.startsWith('.git') && name !== 'node_modules' && name !== '.DS_Store',
  );
  const lines = entries.map(async (entry, index) => {
    if (entry.isDirectory()) return `${entry.name}/`;
    const target = index < MAX_LISTED ? await stat(join(folder, entry.name)).catch(() => null) : null;
    return target ? `${entry.name}  (${target.size} B)` : entry.name;
  });
  return `${relativePath(root, folder) || '.'}:\n${firstOf(await Promise.all(lines)) || mt('（空）', '(empty)')}`;
}

/** Paths below a folder that match a pattern, relative to it. Links to folders are not entered. */
async function* matchesBelow(
  top: string,
  pattern: string,
  signal?: AbortSignal,
  entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }),
): AsyncGenerator<string> {
  const matches = picomatch(pattern, { nonegate: true });
  const maxDepth = pattern.includes('**') ? Number.POSITIVE_INFINITY : pattern.split('/').length;
  const namesHidden = /(^|[/{,(|])\.[^/]*\//.test(pattern);
  const folders = [{ prefix: '', depth: 1 }];
  for (const { prefix, depth } of folders) {
    signal?.throwIfAborted();
    for (const entry of await entriesOf(join(top, prefix)).catch(() => [])) {
      const path = prefix + entry.name;
      if (!entry.isDirectory()) {
        if (matches(path)) yield path;
      } else if (depth < maxDepth && !generated.has(entry.name) && (namesHidden || !entry.name.startsWith('.'))) {
        folders.push({ prefix: `${path}/`, depth: depth + 1 });
      }
    }
  }
}

const isWindows = process.platform === 'win32';

/** Models write paths of Windows as its users do, while in a pattern a backslash takes a sign literally. */
const withSlashes = (pattern: string) => (isWindows ? pattern.replaceAll('\\', '/') : pattern);

/** Files by name, newest first. */
export async function globTool(
  given: string,
  root: string,
  dir = '.',
  signal?: AbortSignal,
  entriesOf?: (folder: string) => Promise<Dirent[]>,
): Promise<string> {
  const pattern = withSlashes(given);
  // The folders before the first wildcard are a path like any other.
  const fixed = /^[^*?[{(]*\//.exec(pattern)?.[0] ?? '';
  const base = inWorkspace(dir, root);
  const top = inWorkspace(/^~|^\/|^\w:/.test(fixed) ? fixed : join(base, fixed), root);
  // A mistaken folder must not pass for one without such files.
  await readdir(base);
  const files: { path: string; changedAt: number }[] = [];
  for await (const match of matchesBelow(top, pattern.slice(fixed.length) || '*', signal, entriesOf)) {
    const path = join(top, match);
    const stats = await stat(path).catch(() => null);
    if (stats?.isFile()) files.push({ path: relativePath(root, path), changedAt: stats.mtimeMs });
    if (files.length === MAX_COLLECTED) break;
  }
  files.sort((one, other) => other.changedAt - one.changedAt);
  return firstOf(files.map(({ path }) => path)) || mt('没有匹配的文件', 'No matching files');
}

function withoutRipgrep(): string {
  return isWindows
    ? mt(
        '本机没有 ripgrep（rg），请用 bash 工具运行 PowerShell 的 Select-String -Path … -Pattern …（或先 winget install BurntSushi.ripgrep.MSVC）',
        'ripgrep (rg) is not installed on this machine; use the bash tool to run PowerShell Select-String -Path … -Pattern … (or run winget install BurntSushi.ripgrep.MSVC first)',
      )
    : mt(
        '本机没有 ripgrep（rg），请用 bash 工具运行 grep -rn',
        'ripgrep (rg) is not installed on this machine; use the bash tool to run grep -rn',
      );
}

interface Found {
  /** Each character is a byte, since a file's lines come in its own encoding. */
  output: string;
  /** Set unless ripgrep looked everywhere. */
  problem?: string;
  cutShort: boolean;
}

/** Ripgrep gives a line as it lies in the file, or in UTF-8 if it was told the file's encoding. */
function textOf(line: string, encoding = 'utf-8'): string {
  const bytes = Buffer.from(line, 'latin1');
  return new TextDecoder(isUtf8(bytes) ? 'utf-8' : encoding).decode(bytes);
}

const ripgrep = (program: string, args: string[], cwd: string, signal?: AbortSignal) =>
  new Promise<Found>((resolve) => {
    const limits = { timeout: 30_000, maxBuffer: 10_000_000 };
    const options = { cwd, signal, encoding: 'latin1', windowsHide: true, ...limits } as const;
    execFile(program, args, options, (error, output, complaint) => {
      resolve({
        output,
        problem: error && error.code !== 1 ? textOf(complaint).trim() || error.message : undefined,
        cutShort: error !== null && typeof error.code !== 'number',
      });
    });
  });

interface GrepOptions {
  /** A folder or one file. */
  path?: string;
  glob?: string;
  ignoreCase?: boolean;
  filesOnly?: boolean;
  /** Gets absolute paths. The answer does not show whether such a file matched. */
  isWithheld?(file: string): boolean;
  /** Reads a file anew, where a program may have led the search elsewhere: only lines that stand in it are shown. */
  readAgain?(file: string): Promise<Buffer>;
  signal?: AbortSignal;
}

interface Hit {
  file: string;
  /** Number and content, as bytes; absent where only files are listed. */
  line?: string;
}

/** With `--null` a zero byte ends each name, which may itself hold colons and line breaks. */
async function hitsIn(output: string, folder: string, { filesOnly, isWithheld }: GrepOptions): Promise<Hit[]> {
  const files = new Map<string, string | undefined>();
  const hits: Hit[] = [];
  const isNotice = /(?<=^|\n)[^\0\n]*: WARNING: stopped searching binary file [^\n]*\n/g;
  const records = filesOnly
    ? output.matchAll(/([^\0]+)\0/gy)
    : output.replace(isNotice, '').matchAll(/([^\0]+)\0(.*?)\r?\n/gsy);
  for (const [, name, line] of records) {
    if (!files.has(name)) {
      const file = Buffer.from(name, 'latin1').toString();
      files.set(name, isWithheld?.(join(folder, file)) ? undefined : file);
      if (files.size % FILES_PER_SLICE === 0) await setImmediate();
    }
    const file = files.get(name);
    if (file) hits.push({ file, line });
  }
  return hits;
}

/** Bytes that no text in UTF-8 has. */
const NOT_UTF8 = '(?-u:[\\xc0-\\xff](?:[^\\x80-\\xbf]|$)|(?:^|[\\x00-\\x7f])[\\x80-\\xbf])';

/** Looks up how files in older encodings are written; UTF-8 for all others. */
function encodings(folder: string, { readAgain = (file) => readFile(file) }: GrepOptions) {
  const known = new Map<string, Promise<string>>();
  async function look(file: string): Promise<string> {
    const { size } = await stat(join(folder, file));
    return size > MAX_DECODED ? 'utf-8' : encodingOf(await readAgain(join(folder, file))).name;
  }
  return (file: string): Promise<string> => {
    const found = known.get(file) ?? look(file).catch(() => 'utf-8');
    known.set(file, found);
    return found;
  };
}

async function confirmed(
  hits: Hit[],
  folder: string,
  { readAgain }: GrepOptions,
  encodingIn: (file: string) => Promise<string>,
): Promise<Hit[]> {
  if (!readAgain) return hits;
  const kept: Hit[] = [];
  let [known, texts]: [string?, string[]?] = [];
  for (const hit of hits) {
    if (hit.file !== known) {
      const bytes: Buffer = await readAgain(join(folder, hit.file)).catch(() => Buffer.alloc(0));
      [known, texts] = [hit.file, [bytes.toString('latin1'), decodeText(bytes)]];
    }
    const line = hit.line?.replace(/^\d+:/, '') ?? '';
    const [raw = '', text = ''] = texts ?? [];
    if (/^\[Omitted long /.test(line) || raw.includes(line) || text.includes(textOf(line, await encodingIn(hit.file))))
      kept.push(hit);
  }
  return kept;
}

/** Lines by content. A search that goes wrong says so in its answer. */
export async function grepTool(pattern: string, root: string, options: GrepOptions = {}): Promise<string> {
  const base = inWorkspace(options.path ?? '.', root);
  const program = findProgram('rg');
  if (!program) return withoutRipgrep();
  const failed = (message: string) => mt(`搜索出错：${message}`, `Search error: ${message}`).slice(0, MAX_RESULT);
  const stats = await stat(base).catch((error: Error) => error);
  if (stats instanceof Error) return failed(stats.message);
  if (!stats.isDirectory()) requireRegular(stats, base);

  const folder = stats.isDirectory() ? base : dirname(base);
  const only = stats.isDirectory() ? undefined : `./${basename(base)}`;
  // The user's own settings for ripgrep may hide files or print them in another form.
  const args = ['--no-config', '--color=never', '--crlf', '--max-columns=300', '--max-count=50'];
  args.push(options.filesOnly ? '-l' : '-n');
  if (options.ignoreCase) args.push('-i');
  if (options.glob) args.push('-g', withSlashes(options.glob));
  if (isWindows) args.push('--path-separator=/');
  const place = only ? ['--no-filename', only] : ['--null', '.'];
  const target = ['-e', pattern, ...place];

  async function search(wanted: string[], ...extra: string[]): Promise<Found & { hits: Hit[] }> {
    const found = await ripgrep(program!, [...args, ...extra, ...wanted], folder, options.signal);
    options.signal?.throwIfAborted();
    const lines = () => found.output.split(/\r?\n/).filter(Boolean);
    const hits = only ? lines().map((line) => ({ file: only, line })) : await hitsIn(found.output, folder, options);
    return { ...found, hits };
  }

  const encodingIn = encodings(folder, options);
  /** Ripgrep takes files in older encodings for broken UTF-8, in which it finds only words in ASCII. */
  async function searchOlderFiles(): Promise<(Found & { hits: Hit[] })[]> {
    const listed = await search(['-e', NOT_UTF8, ...place], '--encoding=none', '--max-count=1');
    const names = await Promise.all([...new Set(listed.hits.map(({ file }) => file))].map(encodingIn));
    const older = new Set(names.filter((name) => !name.startsWith('utf')));
    const searches: (Found & { hits: Hit[] })[] = [listed];
    for (const name of older) {
      const found = await search(target, `--encoding=${name}`);
      const isIn = await Promise.all(found.hits.map(async ({ file }) => (await encodingIn(file)) === name));
      searches.push({ ...found, hits: found.hits.filter((_, at) => isIn[at]) });
    }
    return searches;
  }

  const found = await search(target);
  const { problem } = found;
  const [listed, ...decoded] = /[^\0-\x7f]/.test(pattern) && !found.cutShort ? await searchOlderFiles() : [];
  const again = new Set(decoded.flatMap(({ hits }) => hits.map(({ file }) => file)));
  const all = [...found.hits.filter(({ file }) => !again.has(file)), ...decoded.flatMap(({ hits }) => hits)];
  const hits = await confirmed(all, folder, options, encodingIn);
  if (hits.length === 0) return problem ? failed(problem) : mt('没有匹配', 'No matches');

  // The other tools take paths from the root.
  const below = relativePath(root, folder);
  const shown = hits.slice(0, MAX_HITS).map(async ({ file, line }) => {
    const path = below ? `./${below}${file.slice(1)}` : file;
    if (options.filesOnly || line === undefined) return path;
    return `${path}:${textOf(line, isUtf8(Buffer.from(line, 'latin1')) ? undefined : await encodingIn(file))}`;
  });
  const text = (await Promise.all(shown)).join('\n');
  const notes = [
    text.length > MAX_RESULT && mt('\n…（太长已截断）', '\n…(too long; truncated)'),
    hits.length > MAX_HITS &&
      mt(
        `\n…（共 ${hits.length} 行，只列前 ${MAX_HITS} 行）`,
        `\n…(${hits.length} lines in total; only the first ${MAX_HITS} are listed)`,
      ),
    [found, listed, ...decoded].some((search) => search?.cutShort) &&
      mt(
        '\n…（搜索没做完就被中止了，结果不全；请缩小范围）',
        '\n…(the search was cut short, so matches are missing; narrow it down)',
      ),
  ]
    .filter(Boolean)
    .join('');
  return text.slice(0, MAX_RESULT - notes.length).toWellFormed() + notes;
}
