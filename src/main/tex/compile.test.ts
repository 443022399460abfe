/*
 * Runs real TeX engines on small documents in fresh folders, through `compile` as the application
 * calls it. The cases cover results and error lines, names and settings that try to run commands,
 * the confinement to one folder, and a run that is stopped. Beside the result, `compileIn` checks
 * that the source folder holds just the files it began with.
 */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { TexEngine } from '@lumivane/core/channels';
import { describe, expect, it, type TestContext, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { needPeer } from '../../../tests/harness/peers.ts';
import { compile } from './compile.ts';
import { needsXelatex } from './engines.ts';

const article = (body: string) => `\\documentclass{article}\n\\begin{document}\n${body}\n\\end{document}\n`;

/** Compiles the first of the files, and makes sure that nothing was left beside it. */
async function compileIn(
  test: TestContext,
  name: TexEngine,
  files: Record<string, string>,
  cancel = AbortSignal.any([]),
) {
  const folder = folderWith(files);
  // The first key is the document; the others only lie beside it.
  const result = await compile(join(folder, Object.keys(files)[0]!), { name, path: needPeer(test, name) }, cancel);
  const left = readdirSync(folder, { recursive: true }).map(String);
  expect(left.filter((name) => statSync(join(folder, name)).isFile()).sort()).toEqual(Object.keys(files).sort());
  return result;
}

it.for(['latexmk', 'pdflatex'] as const)('%s makes a PDF, or names the line that it fails at', async (engine, test) => {
  const { pdf } = await compileIn(test, engine, {
    '论文 1.tex': article('\\input{part}\\include{parts/deep/one}'),
    'part.tex': 'Hello',
    'parts/deep/one.tex': 'One',
  });
  expect(String(pdf?.subarray(0, 5))).toBe('%PDF-');
  expect((await compileIn(test, engine, { 'OLD.TEX': article('Hello') })).ok).toBe(true);
  // `\oops` is the second line of the body, so TeX reports `l.4`. The page before it is already
  // finished, yet no PDF may be returned.
  const failed = await compileIn(test, engine, { 'a.tex': article('One page\\newpage\n\\oops') });
  expect(failed).toEqual({ ok: false, engine, log: expect.stringContaining('l.4 \\oops') });
});

it.for(['a.tex', '-pdflatex=touch X;.tex', 'a`touch X`.tex'])(
  'runs neither a settings file nor the name %s',
  async (name, test) => {
    // A command that ran would leave a file `X` in the source folder, and the check for leftovers
    // would fail. The name with backquotes is refused before latexmk starts.
    await compileIn(test, 'latexmk', { [name]: article('Hello'), latexmkrc: 'system("touch X");' });
  },
);

describe('for a phone', () => {
  // Refers to the embedded file's object from the PDF's catalog, so that it is part of the
  // document.
  const catalog = '\\pdfcatalog{/Found \\the\\pdflastobj\\space 0 R}';

  async function compileFrom(test: TestContext, body: string, name: TexEngine = 'latexmk') {
    // Uncompressed streams let the tests find embedded text by a plain search of the PDF's bytes.
    const home = folderWith({
      'secret.txt': 'found-it',
      'set/own.txt': 'own-text',
      'set/papers/a.tex': article(`\\pdfcompresslevel=0 Text ${body}`),
    });
    const engine = { name, path: needPeer(test, name) };
    const file = join(home, 'set/papers/a.tex');
    const { ok, pdf, log } = await compile(file, engine, AbortSignal.any([]), join(home, 'set'));
    return { ok, all: String(pdf && Buffer.from(pdf)) + log };
  }

  it.for([
    '\\input{../../secret.txt}',
    '\\newread\\r \\openin\\r=../../secret.txt \\read\\r to\\z \\message{\\meaning\\z}',
    `\\immediate\\pdfobj stream file {../../secret.txt}${catalog}`,
    '\\immediate\\write18{cat ../../secret.txt}',
  ])('reads nothing outside the source’s set by %s', async (body, test) => {
    // Set in the surrounding environment, this must not reach TeX: the confined one sets
    // `shell_escape` to `f`.
    vi.stubEnv('shell_escape', 't');
    expect((await compileFrom(test, body)).all).not.toContain('found-it');
  });

  it.for(['latexmk', 'pdflatex'] as const)(
    '%s reads the whole set, and TeX’s packages and fonts',
    async (engine, test) => {
      const body = `\\immediate\\pdfobj stream file {../own.txt}${catalog}\\input{../own.txt}`;
      expect(await compileFrom(test, body, engine)).toEqual({ ok: true, all: expect.stringContaining('own-text') });
    },
  );
});

it('takes no cut PDF from a run that was stopped', async (test) => {
  // `\a` expands to itself for ever after one page is out, so only the abort after three seconds
  // ends the run.
  const endless = article('One page\\newpage\\def\\a{\\a}\\a');
  expect(await compileIn(test, 'latexmk', { 'a.tex': endless }, AbortSignal.timeout(3000))).toMatchObject({
    ok: false,
  });
});

it('knows documents that need XeLaTeX', () => {
  // In the last source `ctex` stands after the closing brace, so it names no package.
  const sources = ['\\documentclass[UTF8]{ctexart}', '\\usepackage{amsmath,fontspec}', '\\usepackage{a} ctex'];
  expect(sources.map(needsXelatex)).toEqual([true, true, false]);
});
