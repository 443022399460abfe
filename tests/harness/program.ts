import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import type { Environment } from './environment.ts';
import { inProject } from './project.ts';
import type { Sandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';

export interface ProgramOptions {
  /** The module to run in place of the application's own. */
  main?: string;
  /** Runs the sources in place of what is built of them, for tests that look at single modules. */
  fromSource?: boolean;
  args?: string[];
  /** Added to the sandbox's environment. */
  env?: Environment;
  /** Uncaught errors of the pages, or wrong calls, that are provoked on purpose. Any other fails the test. */
  expectedErrors?: RegExp;
}

export interface Program {
  process: ChildProcess;
  /** Everything that it has printed so far, errors included. */
  output(): string;
  /** Waits for its end and gives the exit code, which is null after a kill. */
  ended(): Promise<number | null>;
  /** Asks it to end, as the system does at a logout. */
  quit(): Promise<number | null>;
  /** Ends it without warning. */
  kill(): Promise<void>;
}

const running = new Set<ChildProcess>();
process.prependListener('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

const checkedSource = inProject('tests/harness/checked-main.ts');
let checkedMain = checkedSource;

/** Takes the main process as it was built in place of its sources. */
export function setMainProcess(file: string): void {
  checkedMain = file;
}

/** Runs a main process in the sandbox without looking at its windows: a second launch, for one. */
export function launch(sandbox: Sandbox, options: ProgramOptions = {}): Program {
  const { main, fromSource = false, args = [], env, expectedErrors } = options;
  const program = main ? [main] : [fromSource ? checkedSource : checkedMain, inProject('src/main/index.ts')];
  const child = spawn(process.execPath, [...program, ...args], {
    cwd: sandbox.home,
    env: { ...sandbox.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe', ...(main ? [] : ['ipc' as const])],
  }) as ChildProcessByStdio<null, Readable, Readable>;
  running.add(child);
  const scope = currentScope();
  child.on('message', (fault) => expectedErrors?.test(String(fault)) || scope.note(String(fault)));
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  if (process.env.VITEST) child.stderr.on('data', (text) => process.stderr.write(text));
  const ended = new Promise<number | null>((resolve) => {
    child.on('close', resolve);
    // A program that it started may keep the pipes open.
    child.on('exit', (code) => setTimeout(resolve, 200, code));
  }).finally(() => running.delete(child));
  const signal = (name: NodeJS.Signals) => {
    child.kill(name);
    return ended;
  };
  const kill = async () => void (await signal('SIGKILL'));
  scope.resources.defer(kill);
  return { process: child, output: () => output, ended: () => ended, quit: () => signal('SIGTERM'), kill };
}
