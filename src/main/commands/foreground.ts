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
  let killed = false;
  const stop = startCommand({
    line,
    folder,
    sandbox,
    onOutput(text, stream) {
      bytes[stream] += Buffer.byteLength(text);
      if (bytes[stream] > MAX_STREAM_BYTES) kill();
      else texts[stream] += text;
    },
    onEnd: (...end) => ended.resolve(end),
  });
  function kill(): void {
    killed = true;
    stop();
  }

  const timer = setTimeout(kill, Math.min(Math.max(timeoutMs, 1000), 600_000));
  signal?.addEventListener('abort', kill);
  const [code, error] = await ended.promise;
  clearTimeout(timer);
  signal?.removeEventListener('abort', kill);

  const exitCode = killed && code === 0 ? null : code;
  const status = exitCode ?? error?.code ?? '?';
  const header =
    mt(`退出码 ${status}`, `Exit code ${status}`) + (killed ? mt('（超时被终止）', ' (killed on timeout)') : '');
  const complaint = error?.message ?? texts.stderr;
  const output = (texts.stdout + (complaint && `\n[stderr]\n${complaint}`)).trim();
  return {
    text: `${header}\n${shown(output)}${sandboxHint(output, sandbox)}${gitMissingHint(line, output)}`,
    exitCode,
  };
}
