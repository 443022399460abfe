import { execFile } from 'node:child_process';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { mt } from '@lumivane/core/i18n';
import picomatch from 'picomatch';
import { findProgram } from '../commands/index.ts';
import { requireRegular } from '../regular-files/index.ts';
import { inWorkspace, relativePath } from '../workspace/index.ts';
import { MAX_RESULT } from './read.ts';

const MAX_LISTED = 300;
const MAX_COLLECTED = 2000;
const MAX_HITS = 400;
const FILES_PER_SLICE = 100;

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
async function* matchesBelow(top: string, pattern: string, signal?: AbortSignal): AsyncGenerator<string> {
  const matches = picomatch(pattern, { nonegate: true });
  const maxDepth = pattern.includes('**') ? Number.POSITIVE_INFINITY : pattern.split('/').length;
  const namesHidden = /(^|[/{,(|])\.[^/]*\//.test(pattern);
  const folders = [{ prefix: '', depth: 1 }];
  for (const { prefix, depth } of folders) {
    signal?.throwIfAborted();
    for (const entry of await readdir(join(top, prefix), { withFileTypes: true }).catch(() => [])) {
      const path = prefix + entry.name;
      if (!entry.isDirectory()) {
        if (matches(path)) yield path;
      } else if (depth < maxDepth && !generated.has(entry.name) && (namesHidden || !entry.name.startsWith('.'))) {
        folders.push({ prefix: `${path}/`, depth: depth + 1 });
      }
    }
  }
}

/** Files by name, newest first. */
export async function globTool(pattern: string, root: string, dir = '.', signal?: AbortSignal): Promise<string> {
  // The folders before the first wildcard are a path like any other.
  const fixed = /^[^*?[{(]*\//.exec(pattern)?.[0] ?? '';
  const base = inWorkspace(dir, root);
  const top = inWorkspace(/^~|^\/|^\w:/.test(fixed) ? fixed : join(base, fixed), root);
  const files: { path: string; changedAt: number }[] = [];
  for await (const match of matchesBelow(top, pattern.slice(fixed.length) || '*', signal)) {
    const path = join(top, match);
    const stats = await stat(path).catch(() => null);
    if (stats?.isFile()) files.push({ path: relativePath(root, path), changedAt: stats.mtimeMs });
    if (files.length === MAX_COLLECTED) break;
  }
  files.sort((one, other) => other.changedAt - one.changedAt);
  return firstOf(files.map(({ path }) => path)) || mt('没有匹配的文件', 'No matching files');
}

function withoutRipgrep(): string {
  return process.platform === 'win32'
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
  output: string;
  /** Set unless ripgrep looked everywhere. */
  problem?: string;
  cutShort: boolean;
}

const ripgrep = (program: string, args: string[], cwd: string, signal?: AbortSignal) =>
  new Promise<Found>((resolve) => {
    const limits = { timeout: 30_000, maxBuffer: 10_000_000 };
    execFile(program, args, { cwd, signal, windowsHide: true, ...limits }, (error, output, complaint) => {
      resolve({
        output,
        problem: error && error.code !== 1 ? complaint.trim() || error.message : undefined,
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
  signal?: AbortSignal;
}

/** With `--null` a zero byte ends each name, which may itself hold colons and line breaks. */
async function hitsIn(output: string, folder: string, { filesOnly, isWithheld }: GrepOptions): Promise<string[]> {
  const withheld = new Map<string, boolean | undefined>();
  const hits: string[] = [];
  const isNotice = /(?<=^|\n)[^\0\n]*: WARNING: stopped searching binary file [^\n]*\n/g;
  const records = filesOnly
    ? output.matchAll(/([^\0]+)\0/gy)
    : output.replace(isNotice, '').matchAll(/([^\0]+)\0(.*?)\n/gsy);
  for (const [, file, line] of records) {
    if (!withheld.has(file)) {
      withheld.set(file, isWithheld?.(join(folder, file)));
      if (withheld.size % FILES_PER_SLICE === 0) await setImmediate();
    }
    if (!withheld.get(file)) hits.push(filesOnly ? file : `${file}:${line}`);
  }
  return hits;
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

  const [folder, target] = stats.isDirectory()
    ? [base, ['--null', '.']]
    : [dirname(base), ['-H', `./${basename(base)}`]];
  const args = ['--color=never', '--max-columns=300', '--max-count=50', options.filesOnly ? '-l' : '-n'];
  if (options.ignoreCase) args.push('-i');
  if (options.glob) args.push('-g', options.glob);
  const { output, problem, cutShort } = await ripgrep(
    program,
    [...args, '-e', pattern, ...target],
    folder,
    options.signal,
  );
  options.signal?.throwIfAborted();
  const hits = stats.isDirectory() ? await hitsIn(output, folder, options) : output.split('\n').filter(Boolean);
  if (hits.length === 0) return problem ? failed(problem) : mt('没有匹配', 'No matches');

  // The other tools take paths from the root.
  const below = relativePath(root, folder);
  const text = hits
    .slice(0, MAX_HITS)
    .map((hit) => (below ? `./${below}${hit.slice(1)}` : hit))
    .join('\n');
  const notes = [
    text.length > MAX_RESULT && mt('\n…（太长已截断）', '\n…(too long; truncated)'),
    hits.length > MAX_HITS &&
      mt(
        `\n…（共 ${hits.length} 行，只列前 ${MAX_HITS} 行）`,
        `\n…(${hits.length} lines in total; only the first ${MAX_HITS} are listed)`,
      ),
    cutShort &&
      mt(
        '\n…（搜索没做完就被中止了，结果不全；请缩小范围）',
        '\n…(the search was cut short, so matches are missing; narrow it down)',
      ),
  ]
    .filter(Boolean)
    .join('');
  return text.slice(0, MAX_RESULT - notes.length).toWellFormed() + notes;
}
