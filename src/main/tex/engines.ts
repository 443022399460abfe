import { homedir } from 'node:os';
import { join } from 'node:path';
import type { TexEngine } from '@lumivane/core/channels';
import { which } from '../commands/index.ts';

export interface Engine {
  name: TexEngine;
  path: string;
}

/** Where TeX is installed without being on the path of an application that was started from the desktop. */
export const EXTRA_PATHS = [
  ...(process.platform === 'win32'
    ? [
        join(process.env.LOCALAPPDATA ?? join(homedir(), 'AppData', 'Local'), 'Programs\\MiKTeX\\miktex\\bin\\x64'),
        'C:\\Program Files\\MiKTeX\\miktex\\bin\\x64',
        ...[2026, 2025, 2024, 2023].map((year) => `C:\\texlive\\${year}\\bin\\windows`),
      ]
    : ['/opt/homebrew/bin', '/usr/local/bin', '/Library/TeX/texbin', '/usr/texbin']),
  join(homedir(), '.cargo', 'bin'),
];

/** The first fetches missing packages by itself. */
const ENGINES: TexEngine[] = ['tectonic', 'latexmk', 'xelatex', 'pdflatex'];

/** It is a script in Perl. TeX Live brings that on Windows, MiKTeX doesn't. */
const lacksPerl = ({ name, path }: Engine) => name === 'latexmk' && /\\miktex\\/i.test(path) && !which('perl', []);

export function findEngine(): Engine | null {
  for (const name of ENGINES) {
    const path = which(name, EXTRA_PATHS);
    if (path && !lacksPerl({ name, path })) return { name, path };
  }
  return null;
}

export const needsXelatex = (source: string): boolean =>
  /\\(?:usepackage|documentclass)\s*(?:\[[^\]]{0,2000}\])?\s*\{[^}]{0,2000}(?:ctex|xeCJK|fontspec)/.test(source);

/** The arguments of each pass. Neither the file's name nor a settings file beside it may run a command. */
export function passesOf(engine: TexEngine, name: string, output: string, xelatex: boolean): string[][] {
  const file = `./${name}`;
  const batch = ['-interaction=nonstopmode', '-halt-on-error'];
  if (engine === 'tectonic') return [['--keep-logs', '--outdir', output, file]];
  if (engine === 'latexmk') return [['-norc', xelatex ? '-xelatex' : '-pdf', ...batch, `-outdir=${output}`, file]];
  const pass = [...batch, `-output-directory=${output}`, file];
  return [pass, pass];
}
