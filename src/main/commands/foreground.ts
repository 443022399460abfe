import { gitMissingHint } from '@lumivane/ai/guard';
import type { AttachJob } from '@lumivane/ai/jobs';
import type { SandboxSettings } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { requireRoot } from '../workspace/index.ts';
import { createExcerpt, createPlainOutput } from './excerpt.ts';
import { type Confinement, startCommand } from './process-group.ts';
import { sandboxHint } from './sandbox.ts';

const MAX_SHOWN = 20_000;

interface RunOptions {
  /** The workspace unless given. */
  root?: string;
  timeoutMs?: number;
  sandbox?: SandboxSettings;
  confinement?: Confinement;
  signal?: AbortSignal;
  /** Takes over what goes on when the shell has ended, and tells the model so. Without it the call waits for that too. */
  adopt?(printed: string, attach: AttachJob): string;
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
};

const combined = (stdout: string, stderr: string) => (stdout + (stderr && `\n[stderr]\n${stderr}`)).trim();

/** Runs a command to its end. One that fails says so in its text. */
export async function wsRun(line: string, options: RunOptions = {}): Promise<RunResult> {
  const { root, timeoutMs = 120_000, sandbox, confinement, signal, adopt } = options;
  const folder = requireRoot(root);
  if (signal?.aborted) return { text: mt('已停止，命令没有运行', 'Stopped; the command did not run'), exitCode: null };

  const printed = { stdout: createExcerpt(MAX_SHOWN), stderr: createExcerpt(MAX_SHOWN) };
  const plain = {
    stdout: createPlainOutput((text) => printed.stdout.add(text)),
    stderr: createPlainOutput((text) => printed.stderr.add(text)),
  };
  const ended = Promise.withResolvers<{ code: number | null; error?: NodeJS.ErrnoException; goesOn?: true }>();
  let reason: keyof typeof STOP_NOTES | undefined;
  let onOutput = (text: string, stream: keyof typeof printed) => plain[stream].write(text);
  let onEnd = (code: number | null, error?: NodeJS.ErrnoException) => ended.resolve({ code, error });
  const stop = startCommand({
    line,
    folder,
    sandbox,
    confinement,
    onOutput: (...output) => onOutput(...output),
    onLeft: (code) => adopt && ended.resolve({ code, goesOn: true }),
    onEnd: (...end) => onEnd(...end),
  });
  function kill(why: keyof typeof STOP_NOTES): void {
    reason ??= why;
    stop();
  }

  const timer = setTimeout(kill, Math.min(Math.max(timeoutMs, 1000), 600_000), 'timeout');
  const onAbort = () => kill('stop');
  signal?.addEventListener('abort', onAbort);
  const { code, error, goesOn } = await ended.promise;
  clearTimeout(timer);
  signal?.removeEventListener('abort', onAbort);

  plain.stdout.end();
  plain.stderr.end();

  function handOver(): string {
    try {
      return adopt!(combined(printed.stdout.text(), printed.stderr.text()), (receive, exit) => {
        onOutput = receive;
        // The code was the shell's, and nobody knows that of the program.
        onEnd = () => exit(null);
        return { kill: stop };
      });
    } catch (refusal) {
      stop();
      return (refusal as Error).message;
    }
  }

  const status = (reason ? code || null : code) ?? error?.code ?? '?';
  const header = mt(`退出码 ${status}`, `Exit code ${status}`) + (reason ? STOP_NOTES[reason]() : '');
  if (error) {
    printed.stderr = createExcerpt(MAX_SHOWN);
    printed.stderr.add(mt(`命令没能开始运行：${error.message}`, `The command could not be started: ${error.message}`));
  }
  const { stdout, stderr } = printed;
  // What one stream leaves free, the other may use.
  const forErrors = Math.max(MAX_SHOWN / 2, MAX_SHOWN - stdout.length());
  const complaint = stderr.text(forErrors);
  const output = combined(stdout.text(MAX_SHOWN - complaint.length), complaint);
  const notes = [sandboxHint(output, sandbox), gitMissingHint(line, output), goesOn ? `\n${handOver()}` : ''];
  return {
    text: `${header}\n${output || mt('（无输出）', '(no output)')}${notes.join('')}`,
    exitCode: reason ? null : code,
  };
}
