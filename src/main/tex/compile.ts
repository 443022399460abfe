/*
 * Compiles one TeX file by running an engine's passes one after another, with all output going to
 * a temporary folder that is removed at the end. The PDF is returned as bytes, or else the end of
 * the log says why there is none. Each pass can be ended by the caller's signal, the time limit or
 * too much output, and a stopped pass never yields a PDF. With `only`, the command line and
 * environment come from the confinement instead.
 */
import { spawn } from 'node:child_process';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, delimiter, dirname, join, sep } from 'node:path';
import type { TexResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ownGroup, which } from '../commands/index.ts';
import { readRegular } from '../regular-files/index.ts';
import { type Confinement, confineTo } from './confine.ts';
import { type Engine, EXTRA_PATHS, needsXelatex, passesOf } from './engines.ts';

const TIME_LIMIT = 5 * 60_000;
/**
 * Bytes, counted for stdout and stderr separately.
 */
const OUTPUT_LIMIT = 20_000_000;
const LOG_LINES = 60;

/** latexmk hands the file's name to a shell, between double quotes. */
const SHELL_SIGNS = /["`$\\]/;

interface Pass {
  code: number;
  log: string;
  /** It did not end by itself, so a PDF that it left is cut off. */
  stopped: boolean;
}

function runPass(
  program: string,
  args: string[],
  folder: string,
  env: NodeJS.ProcessEnv,
  cancel: AbortSignal,
): Promise<Pass> {
  // A signal that is already aborted fires no event, so the listener below would miss it.
  cancel.throwIfAborted();
  const { child, kill } = ownGroup(() =>
    spawn(program, args, {
      cwd: folder,
      env: { ...env, PATH: [...EXTRA_PATHS, process.env.PATH].filter(Boolean).join(delimiter) },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
    }),
  );
  let stopped = false;
  const stop = () => {
    stopped = true;
    kill();
  };
  const timer = setTimeout(stop, TIME_LIMIT);
  cancel.addEventListener('abort', stop);
  const outputs = [child.stdout, child.stderr].map((stream) => {
    const chunks: Buffer[] = [];
    let size = 0;
    stream.on('data', (chunk: Buffer) => {
      size += chunk.length;
      // Chunks past the limit are dropped, so memory stays bounded while the program is being
      // ended.
      if (size > OUTPUT_LIMIT) stop();
      else chunks.push(chunk);
    });
    return chunks;
  });
  return new Promise<Pass>((resolve, reject) => {
    child.on('error', reject).on('close', (code) => {
      const printed = outputs.map((chunks) => Buffer.concat(chunks)).join('\n');
      // Node gives a null code when a signal ended the program, which counts as stopped too,
      // whoever sent it.
      resolve({
        code: code ?? 1,
        log: printed.trim().split('\n').slice(-LOG_LINES).join('\n'),
        stopped: stopped || code === null,
      });
    });
  }).finally(() => {
    // The same signal serves the next pass, so a listener left on it would act on a program that
    // has ended.
    clearTimeout(timer);
    cancel.removeEventListener('abort', stop);
    kill();
  });
}

/** For each included part LaTeX writes a file of its own, in a folder like the part's, which it does not make. */
async function makePartFolders(source: string, output: string): Promise<void> {
  // `\include{parts/deep/one}` gives `parts/deep`; `\include{one}` has no folder and doesn't
  // match.
  for (const [, folder = ''] of source.matchAll(/\\include\s*\{([^{}\p{Cc}]+)\/[^{}/]*\}/gu)) {
    const place = join(output, folder);
    // `join` resolves `..`, so a part such as `../x/one` falls outside the output and gets no
    // folder.
    if (place.startsWith(output + sep)) await mkdir(place, { recursive: true }).catch(() => {});
  }
}

/** Compiles a TeX file in its own folder, and leaves nothing there. With `only`, TeX reads no other folder of the user's. */
export async function compile(
  file: string,
  engine: Engine | null,
  cancel: AbortSignal,
  only?: string,
): Promise<TexResult> {
  if (!engine)
    return { ok: false, log: tx('没有找到 LaTeX 引擎。可以安装 Tectonic（brew install tectonic）或 MacTeX。') };
  const name = basename(file);
  const failure = (log: string): TexResult => ({ ok: false, log, engine: engine.name });
  const source = String(await readRegular(file));
  const xelatex = needsXelatex(source);
  if (engine.name === 'latexmk' && SHELL_SIGNS.test(name))
    return failure(tx('文件名里有引号、反引号、反斜杠或 $，不能编译。请先改名。'));

  const output = await mkdtemp(join(tmpdir(), 'kq-tex-'));
  try {
    const confined = only === undefined ? undefined : await confineTo(only, output, engine.path);
    // Undefined means that no confinement was asked for, null that the system can't provide it.
    // Then nothing is run.
    if (confined === null) return failure(tx('这台电脑没法限制 LaTeX 能读哪些文件，所以只能在电脑上编译'));
    const lineOf: Confinement['line'] = confined?.line ?? ((program, args) => [program, args]);
    await makePartFolders(source, output);
    // Starts as a success, so that the first pass runs; a later one runs only if the one before
    // ended well.
    let last: Pass = { code: 0, log: '', stopped: false };
    for (const args of passesOf(engine.name, name, output, xelatex))
      if (last.code === 0 && !last.stopped)
        last = await runPass(...lineOf(engine.path, args), dirname(file), confined?.env ?? process.env, cancel);
    // The engine names its PDF after the source: `OLD.TEX` gives `OLD.pdf`.
    const pdf = last.stopped ? null : await readFile(join(output, name.replace(/\.tex$/i, '.pdf'))).catch(() => null);
    if (pdf) return { ok: true, pdf, log: last.log, engine: engine.name };
    // Looked into only once there is no PDF, since a missing XeLaTeX explains the failure better
    // than the log does.
    if (xelatex && engine.name !== 'tectonic' && !which('xelatex', EXTRA_PATHS))
      return failure(tx('这份文档要用 XeLaTeX 编译。请先安装它（Debian：texlive-xetex 和 texlive-lang-chinese）。'));
    return failure(last.log || tx('编译失败（退出码 {code}）', { code: last.code }));
  } finally {
    void rm(output, { recursive: true, force: true }).catch(() => {});
  }
}
