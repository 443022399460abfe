/*
 * Runs agent turns in the application for the command line. task does one turn on a paired
 * connection from Link.use and checks the reply; runTask and chooseSession build on it. runTask
 * reads standard input to its end before it connects, and sends the text along with the prompt.
 * Answers go to standard output, while progress, questions and notices go to standard error, so
 * that a pipe receives the answer alone.
 */
import { createInterface } from 'node:readline';
import { CLI_SESSION_CLIENT, CLI_SESSION_TOOL, type ExtContent } from '../agent-socket/index.ts';
import type { AgentOptions } from './arguments.ts';
import { readToken } from './files.ts';
import { Link } from './link.ts';
import { notify, oneLine, print, printable } from './output.ts';
import { CliError, t } from './texts.ts';

/** Milliseconds. */
const SILENCE = 3000;

export interface TaskResult {
  /** The session. */
  id: string;
  /**
   * The final answer, or with `list` the sessions as JSON, which chooseSession parses.
   */
  text: string;
}

function taskResult([first]: ExtContent[] = []): TaskResult {
  if (first?.type !== 'text') throw new CliError('Missing CLI task response');
  try {
    const { id, text } = JSON.parse(first.text);
    if (typeof id === 'string' && typeof text === 'string') return { id, text };
  } catch {}
  throw new CliError('Invalid CLI task response');
}

/** Runs one agent turn for the current folder. `connected` gets the paired connection, to follow and steer it. */
export async function task(
  prompt: string,
  { list, resume, engine, shell }: AgentOptions,
  signal?: AbortSignal,
  connected?: (link: Link) => void,
): Promise<TaskResult> {
  const interactive = Boolean(process.stdin.isTTY && process.stderr.isTTY);
  // Without a terminal a first pairing is refused before anything is opened or started; a stored
  // token is enough to go on.
  if (!interactive && !readToken(CLI_SESSION_CLIENT))
    throw new CliError(
      t(
        '先在项目目录运行 lumivane 并发送第一句话以授权。',
        'Run lumivane interactively in this project and send a first message to authorize it.',
      ),
    );
  const { ok, content, error, session } = await Link.use(CLI_SESSION_CLIENT, signal, (link) => {
    connected?.(link);
    return link.call(CLI_SESSION_TOOL, { project: process.cwd(), prompt, list, interactive, resume, engine, shell });
  });
  // link.call reports failures as a result, so they become an exception here, with the session
  // that the turn can be continued in.
  if (!ok) throw Object.assign(new CliError(error || 'Task failed'), { session });
  return taskResult(content);
}

export const sessionLine = (id: string): string => t(`会话 ${id}`, `Session ${id}`);

/** What a pipe or a file brings. A pipe that somebody holds open without a word is not waited for. */
export async function standardInput(): Promise<string> {
  const { stdin } = process;
  if (stdin.isTTY) return '';
  const pieces: Buffer[] = [];
  // Only the wait for the first piece is limited: once something has come, the pipe is read to its
  // end, however slow. Destroying the stream breaks off the loop below, whose error is caught, and
  // the text stays empty.
  const silence = setTimeout(() => {
    notify(
      t(
        '3 秒内没有等到标准输入的内容，任务不带它开始。命令比较慢时，先把输出存成文件，再用「< 文件」传入。',
        'Nothing came on standard input within 3 seconds, so the task begins without it. Save the output of a slow command to a file first, and pass that with "< file".',
      ),
    );
    stdin.destroy();
  }, SILENCE).unref();
  try {
    for await (const piece of stdin) {
      clearTimeout(silence);
      pieces.push(Buffer.from(piece));
    }
  } catch {
    // It was closed, or there is none.
  }
  clearTimeout(silence);
  // Joined before decoding, since a character of several bytes may be split between two pieces.
  return Buffer.concat(pieces).toString('utf8').trim();
}

/** `-p`: a terminal sees the work as it goes; a pipe or a file gets the final answer and nothing else. */
export async function runTask(prompt: string, options: AgentOptions): Promise<void> {
  let lastProgress = '';
  const show = (text: string) => {
    lastProgress = printable(text) || lastProgress;
    process.stderr.write(printable(text));
  };
  const showQuestions = (text: string) => {
    for (const line of text.split('\n')) if (line.startsWith('? ')) notify(line);
  };
  const text = [prompt, await standardInput()].filter(Boolean).join('\n\n');
  // The last step also runs after a failure: if the progress stopped in the middle of a line, it
  // ends that line, so that the next output starts on its own.
  const result = await task(text, options, undefined, (link) => {
    link.onProgress = process.stderr.isTTY ? show : showQuestions;
  }).finally(() => /[^\n]$/.test(lastProgress) && notify(''));
  if (options.format === 'json') return print(JSON.stringify(result));
  // The answer is left out only where progress was shown and standard output is a terminal too.
  if (!lastProgress || !process.stdout.isTTY) print(result.text);
  notify(sessionLine(result.id));
}

/** Lets the user pick one of this project's sessions. */
export async function chooseSession(): Promise<string> {
  const rows: { id: string; title: string; updated: string }[] = JSON.parse((await task('list', { list: true })).text);
  if (rows.length === 0) throw new CliError(t('当前项目还没有会话。', 'No sessions in this project.'));
  if (rows.length === 1) return rows[0]!.id;
  // oneLine keeps a title with line feeds from looking like further rows.
  for (const [at, { id, title, updated }] of rows.entries())
    notify(`${at + 1}. ${oneLine(title)}  ${updated}  [${id}]`);
  process.stderr.write(t('选择会话编号：', 'Choose a session number: '));
  const lines = createInterface({ input: process.stdin, terminal: false });
  try {
    for await (const line of lines) {
      // With three rows "2" gives rows[1]; "0" and "4" find nothing, and the question is repeated
      // until the input ends.
      const row = /^\d+$/.test(line.trim()) ? rows[Number(line) - 1] : undefined;
      if (row) return row.id;
      process.stderr.write(t('请输入列表中的编号：', 'Enter a number from the list: '));
    }
  } finally {
    lines.close();
  }
  throw new CliError('Cancelled');
}
