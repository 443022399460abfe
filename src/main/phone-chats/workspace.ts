import { spawn } from 'node:child_process';
import { resolve } from 'node:path';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

const LIMIT = 12_000;
/** A helper stays for the next message: to start one takes longer than all else that a message needs. */
const IDLE = 60_000;

/** Answers each line, a folder's path as JSON, with where it really is, or with the error's code. */
const SCRIPT = `const fs = require('node:fs');
let asked = '';
process.stdin.on('data', (piece) => {
  asked += piece;
  if (!asked.endsWith('\\n')) return;
  const folder = JSON.parse(asked);
  asked = '';
  let answer;
  try {
    const path = fs.realpathSync.native(folder);
    fs.opendirSync(path).closeSync();
    answer = { path };
  } catch ({ code }) {
    answer = { code };
  }
  process.stdout.write(JSON.stringify(answer) + '\\n');
});`;

function startHelper() {
  const env = process.env.SystemRoot ? { SystemRoot: process.env.SystemRoot } : {};
  // It ends by itself when this process does, since its input is closed then.
  const child = spawn(process.execPath, ['-e', SCRIPT], { env, windowsHide: true, stdio: ['pipe', 'pipe', 'ignore'] });
  for (const handle of [child, child.stdin, child.stdout] as unknown as { unref(): void }[]) handle.unref();
  let text = '';
  let answer = Promise.withResolvers<unknown>();
  const end = () => answer.resolve(undefined);
  child.on('error', end).on('exit', end);
  child.stdin.on('error', end);
  child.stdout.on('data', (piece) => {
    text += piece;
    if (text.endsWith('\n')) answer.resolve(parseJson(text));
  });
  return {
    kill: () => void child.kill('SIGKILL'),
    ask(folder: string): Promise<unknown> {
      text = '';
      answer = Promise.withResolvers();
      if (child.exitCode !== null || child.signalCode !== null) end();
      else child.stdin.write(`${JSON.stringify(folder)}\n`);
      return answer.promise;
    },
  };
}

type Helper = ReturnType<typeof startHelper>;

let idle: { helper: Helper; timer: NodeJS.Timeout } | undefined;

function takeHelper(): Helper {
  clearTimeout(idle?.timer);
  const helper = idle?.helper ?? startHelper();
  idle = undefined;
  return helper;
}

function keepHelper(helper: Helper): void {
  if (idle) helper.kill();
  else idle = { helper, timer: setTimeout(() => takeHelper().kill(), IDLE).unref() };
}

async function probe(folder: string, isProjectRoot: (path: unknown) => boolean, limit: number): Promise<void> {
  const helper = takeHelper();
  const late = Promise.withResolvers<'late'>();
  const timer = setTimeout(() => late.resolve('late'), limit);
  const answer = await Promise.race([helper.ask(folder), late.promise]);
  clearTimeout(timer);
  if (answer === 'late') {
    // It may hang inside the system, and then ends only when that lets it go.
    helper.kill();
    throw new Error(tx('电脑尚未打开工程目录。请检查电脑上的文件夹权限，或选择其他可访问的工程。'));
  }
  const { path, code } = isRecord(answer) ? answer : {};
  if (answer) keepHelper(helper);
  if (code === 'EPERM' || code === 'EACCES')
    throw new Error(tx('Lumivane 没有读取这个工程目录的权限。请在电脑上允许访问，或选择其他工程。'));
  if (!isProjectRoot(path)) throw new Error(tx('Corvash 工程目录不可用'));
}

const running = new Map<string, Promise<void>>();

/**
 * Throws unless a project's folder can be opened. Where the system asks the user first, or a network drive is gone, that
 * can block for good, so another process tries it.
 */
export function checkWorkspace(
  project: string,
  isProjectRoot: (path: unknown) => boolean,
  limit = LIMIT,
): Promise<void> {
  const folder = resolve(project);
  const known = running.get(folder);
  if (known) return known;
  const checked = probe(folder, isProjectRoot, limit).finally(() => running.delete(folder));
  running.set(folder, checked);
  return checked;
}
