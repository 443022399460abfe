import { gitMissingHint } from '@lumivane/ai/guard';
import type { SandboxSettings } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { requireRoot } from '../workspace/index.ts';
import { startCommand } from './process-group.ts';
import { sandboxHint } from './sandbox.ts';

const MAX_SHOWN = 20_000;
const MAX_STREAM_BYTES = 4_000_000;

interface RunOptions {
  /** The workspace unless given. */
  root?: string;
  timeoutMs?: number;
  sandbox?: SandboxSettings;
  signal?: AbortSignal;
}

export interface RunResult {
  /** For the model. Bots parse its first line. */
  text: string;
  /** Null unless the command ended by itself. */
  exitCode: number | null;
}

const STOP_NOTES = {
  timeout: () => mt('（超时被终止）', ' (killed on timeout)'),
  // On lines of their own, since the first line has a fixed form.
  stop: () => mt('\n（命令被停止了，没有运行完）', '\n(The command was stopped before it finished)'),
  output: () => mt('\n（输出太多，命令被终止）', '\n(Killed for printing too much)'),
};

function shown(output: string): string {
  if (output.length <= MAX_SHOWN) return output || mt('（无输出）', '(no output)');
  return output.slice(0, MAX_SHOWN).toWellFormed() + mt('\n…（输出过长已截断）', '\n…(output too long; truncated)');
}

/** Runs a command to its end. One that fails says so in its text. */
export async function wsRun(line: string, options: RunOptions = {}): Promise<RunResult> {
  const { root, timeoutMs = 120_000, sandbox, signal } = options;
  const folder = requireRoot(root);
  if (signal?.aborted) return { text: mt('已停止，命令没有运行', 'Stopped; the command did not run'), exitCode: null };

  const texts = { stdout: '', stderr: '' };
  const bytes = { stdout: 0, stderr: 0 };
  const ended = Promise.withResolvers<[code: number | null, error?: NodeJS.ErrnoException]>();
  let reason: keyof typeof STOP_NOTES | undefined;
  const stop = startCommand({
    line,
    folder,
    sandbox,
    onOutput(text, stream) {
      bytes[stream] += Buffer.byteLength(text);
      if (bytes[stream] > MAX_STREAM_BYTES) kill('output');
      else texts[stream] += text;
    },
    onEnd: (...end) => ended.resolve(end),
  });
  function kill(why: keyof typeof STOP_NOTES): void {
    reason ??= why;
    stop();
  }

  const timer = setTimeout(kill, Math.min(Math.max(timeoutMs, 1000), 600_000), 'timeout');
  const onAbort = () => kill('stop');
  signal?.addEventListener('abort', onAbort);
  const [code, error] = await ended.promise;
  clearTimeout(timer);
  signal?.removeEventListener('abort', onAbort);

  const status = (reason ? code || null : code) ?? error?.code ?? '?';
  const header = mt(`退出码 ${status}`, `Exit code ${status}`) + (reason ? STOP_NOTES[reason]() : '');
  const complaint = error
    ? mt(`命令没能开始运行：${error.message}`, `The command could not be started: ${error.message}`)
    : texts.stderr;
  const output = (texts.stdout + (complaint && `\n[stderr]\n${complaint}`)).trim();
  return {
    text: `${header}\n${shown(output)}${sandboxHint(output, sandbox)}${gitMissingHint(line, output)}`,
    exitCode: reason ? null : code,
  };
}
