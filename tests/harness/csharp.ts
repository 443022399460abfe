import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import type { TestContext } from 'vitest';
import { needPeer } from './peers.ts';
import { createSandbox } from './sandbox.ts';

/**
 * Compiles a class as Windows PowerShell does, where a warning is an error, with a program that runs `body`. `windows` is C
 * that stands in for these libraries of Windows. Gives the command that runs the program.
 */
export function compileCSharp(
  test: TestContext,
  { source, body, windows, libraries }: { source: string; body: string; windows: string; libraries: string[] },
): [program: string, args: string[]] {
  const compiler = needPeer(test, 'mcs');
  const runner = needPeer(test, 'mono');
  const { path } = createSandbox();
  writeFileSync(path('windows.c'), windows);
  execFileSync(needPeer(test, 'cc'), ['-w', '-shared', '-fPIC', '-o', path('windows.so'), path('windows.c')]);
  writeFileSync(path('program.cs'), `${source}\nstatic class Program { static void Main(string[] args) { ${body} } }`);
  const strict = ['-langversion:5', '-warn:4', '-warnaserror+'];
  execFileSync(compiler, [...strict, `-out:${path('program.exe')}`, path('program.cs')], { stdio: 'pipe' });
  const maps = libraries.map((name) => `<dllmap dll="${name}.dll" target="${path('windows.so')}"/>`).join('');
  writeFileSync(path('program.exe.config'), `<configuration>${maps}</configuration>`);
  return [runner, [path('program.exe')]];
}
