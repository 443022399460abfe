/*
 * Runs the prompt: typed lines are handled in order, and one starts a turn, runs a slash command,
 * or goes into the turn that is running. The queue of lines does not wait for a turn, so later
 * lines can reach it while its output is written above the prompt. `turn` holds the running turn
 * and `work` the means to stop it or a slash command. A finished turn leaves its session in
 * `options`, which the next one resumes.
 */
import { once } from 'node:events';
import { clearScreenDown, createInterface, cursorTo, moveCursor } from 'node:readline';
import type { AgentOptions } from './arguments.ts';
import { runCommand } from './commands.ts';
import type { Link } from './link.ts';
import { notify, print, printable, printError } from './output.ts';
import { sessionLine, task } from './task.ts';
import { CliError, t, VERSION } from './texts.ts';

const QUEUE = '/queue ';
/** Begins the line that tells of an interjection which the turn has taken. */
const TAKEN = '› ';

const GUIDE: [command: string, description: string][] = [
  ['/queue', t('这一轮结束后继续', 'Queue a follow-up while running')],
  ['/search', t('搜索书库，例如 /search 概率', 'Search the library, e.g. /search probability')],
  ['/sets', t('查看集合', 'List collections')],
  ['/find', t('按文字查找卡片，例如 /find 概率', 'Find cards by text, e.g. /find probability')],
  ['/outline', t('查看当前脑图', 'Show the current map outline')],
  ['/exit', t('退出', 'Exit')],
];
const COMMANDS = ['/queue', '/search', '/sets', '/find', '/outline', '/help', '/exit'];

/**
 * NO_COLOR turns colours off by being set at all, even to the empty text.
 */
const coloured = process.stdout.isTTY && process.env.TERM !== 'dumb' && process.env.NO_COLOR === undefined;
const style = (code: number) => (text: string) => (coloured ? `\x1b[${code}m${text}\x1b[0m` : text);
const [cyan, bold, dim] = [style(36), style(1), style(2)];

const banner = () =>
  [
    '',
    `${cyan(' ▤ ')}${bold('Lumivane')}  ${dim(VERSION)}`,
    `   ${t('项目', 'Project')}  ·  ${process.cwd().replace(/\p{Cc}/gu, '') || '/'}`,
    '',
    dim('─'.repeat(Math.max(1, (process.stdout.columns || 80) - 2))),
    dim(
      t(
        ' 输入任务   /search 搜书库   /help 帮助   /exit 退出',
        ' Enter a task   /search library   /help commands   /exit quit',
      ),
    ),
    '',
  ].join('\n');

async function slashCommand(line: string, signal: AbortSignal): Promise<void> {
  const [, lookup, query] = /^\/(search|find)(?:\s+(.*))?$/s.exec(line) ?? [];
  // `--` keeps a query that begins with dashes from being read as options.
  if (lookup) return runCommand(lookup, query ? ['--', query] : [], signal);
  if (line === '/sets' || line === '/outline') return runCommand(line.slice(1), [], signal);
  if (line !== '/help') return print(t('输入 /help 查看可用命令。', 'Type /help for commands.'));
  print(t('输入任务与当前项目对话。', 'Type a task for the current project.'));
  for (const [command, description] of GUIDE) print(`${command.padEnd(10)}${description}`);
}

const widthOf = (letter: string) =>
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\uff60\uffe0-\uffe6]|\p{Emoji_Presentation}/u.test(
    letter,
  )
    ? 2
    : 1;

/** The rows that a text fills, each cut where a word ends; not the last, which goes on. */
export function wholeRows(text: string, columns: number): string[] {
  const rows: string[] = [];
  let row = '';
  let width = 0;
  for (const letter of text) {
    width += widthOf(letter);
    if (width > columns) {
      const space = row.lastIndexOf(' ') + 1;
      // With 6 columns, `one two` overflows at its last letter: the row `one tw` is cut after the
      // space, and `tw` begins the next. A wide letter needs no space before it, so there the row
      // is kept whole.
      const end = space > 0 && widthOf(letter) === 1 ? space : row.length;
      rows.push(row.slice(0, end));
      row = row.slice(end);
      // Counts the carried letters and the current one, which is added to the row just below.
      width = [...row].reduce((sum, each) => sum + widthOf(each), widthOf(letter));
    }
    row += letter;
  }
  // Joined, the rows are exactly the start of the text, spaces included; runTurn relies on this to
  // cut them from its buffer.
  return rows;
}

/** The prompt: each line is a task for the current folder, a slash command, or an interjection in the running turn. */
export async function interactive(given: AgentOptions): Promise<void> {
  let options = given;
  let turn: { link?: Link; ended?: Promise<void>; interjections: string[] } | undefined;
  /** Stops the turn or the slash command that runs. */
  let work: AbortController | undefined;
  let closed = false;

  process.stdout.write(banner());
  const editor = createInterface({
    input: process.stdin,
    output: process.stdout,
    prompt: cyan('❯ '),
    completer: (typed: string) => [COMMANDS.filter((command) => command.startsWith(typed)), typed],
  });

  function clearPrompt(): void {
    if (!editor.terminal) return;
    // The cursor's row is counted from the start of the prompt, so this reaches its first row even
    // when the typed text wraps.
    moveCursor(process.stdout, 0, -editor.getCursorPos().rows);
    cursorTo(process.stdout, 0);
    clearScreenDown(process.stdout);
  }

  /** Writes where the prompt stood, and draws it again below with what was typed. */
  function abovePrompt(write: () => void): void {
    clearPrompt();
    write();
    if (closed) return;
    // The editor first goes up by the rows that its text took, to draw over them.
    if (editor.terminal) process.stdout.write('\n'.repeat(editor.getCursorPos().rows));
    // `true` keeps the cursor at its place in the typed text.
    editor.prompt(true);
  }

  async function runTurn(text: string, running: NonNullable<typeof turn>): Promise<void> {
    let buffer = '';
    let progressed = false;
    const onProgress = (piece: string) => {
      progressed = true;
      buffer += printable(piece);
      // Without a newline this is 0, and only wrapped rows can be shown.
      const end = buffer.lastIndexOf('\n') + 1;
      // A long paragraph shows row by row.
      const rows = wholeRows(buffer.slice(end), (process.stdout.columns || 80) - 1);
      const shown = buffer.slice(0, end) + rows.map((row) => `${row.trimEnd()}\n`).join('');
      if (!shown) return;
      // Measured on the untrimmed rows, since `shown` has lost their trailing spaces and gained
      // newlines.
      buffer = buffer.slice(end + rows.join('').length);
      for (const line of shown.split('\n')) {
        // A taken interjection comes back as a line of its own with its white space folded. One
        // entry is removed for each such line, and what remains at the end is given back to the
        // user.
        const at = running.interjections.findIndex((text) => line === `${TAKEN}${text.replace(/\s+/g, ' ')}`);
        if (at >= 0) running.interjections.splice(at, 1);
      }
      abovePrompt(() => print(shown.slice(0, -1)));
    };
    work = new AbortController();
    try {
      const result = await task(text, options, work.signal, (link) => {
        link.onProgress = onProgress;
        running.link = link;
        if (!closed) editor.prompt(true);
      });
      // Replaces all the options, so those of the command line hold only until there is a session
      // to resume.
      options = { resume: result.id };
      // After progress only the rest of the buffer is still unshown; without any, the whole result
      // is printed.
      abovePrompt(() => print(`${progressed ? buffer : result.text}\n${sessionLine(result.id)}`));
    } catch (error) {
      // A failed turn that names its session can be continued; otherwise the next line starts with
      // the same options as before.
      if (error instanceof CliError && error.session) options = { resume: error.session };
      abovePrompt(() => {
        if (buffer) print(buffer);
        printError(error);
      });
    } finally {
      turn = work = undefined;
      giveBack(running.interjections.join(' '));
    }
  }

  /** What the turn no longer took stands in the prompt again. */
  function giveBack(text: string): void {
    if (!text) return;
    if (closed || !editor.terminal) notify(t(`没有送进去：${text}`, `Not sent: ${text}`));
    else editor.write(text);
  }

  async function take(line: string): Promise<void> {
    if (!line || closed) return;
    if (turn) {
      // The line is not kept, since there is no link yet to send it over.
      if (!turn.link) notify(t('正在连接，请稍后再发。', 'Connecting; resend when ready.'));
      else {
        const isQueued = line.startsWith(QUEUE);
        const text = isQueued ? line.slice(QUEUE.length).trim() : line;
        // While a turn runs, other slash commands also go to it as plain text.
        turn.link.input(text, isQueued ? 'followUp' : 'steer');
        turn.interjections.push(text);
      }
    } else if (line.startsWith('/')) {
      work = new AbortController();
      await slashCommand(line, work.signal).finally(() => {
        work = undefined;
      });
    } else {
      turn = { interjections: [] };
      // Not awaited, or an interjection would have to wait for the very turn it is meant for. The
      // promise is kept so that closing can wait for it.
      turn.ended = runTurn(line, turn);
    }
  }

  // Each line waits for the one before it, and a failure is printed without breaking the chain.
  let taken = Promise.resolve();
  editor.on('line', (typed) => {
    const line = typed.trim();
    // Acts at once instead of queueing, so it also ends a slash command that is still running.
    if (line === '/exit') return editor.close();
    taken = taken.then(async () => {
      await take(line).catch(printError);
      // While a turn connects, the line that asks for a pairing may still come.
      if (!closed && (!turn || turn.link)) editor.prompt(true);
    });
  });
  // Ctrl+C stops the running work first, and closes the prompt only when there is none.
  editor.on('SIGINT', () => (work ? work.abort() : editor.close()));
  editor.prompt();
  await once(editor, 'close');
  // Set before the abort, so that the ending turn does not draw the prompt again and lines still
  // queued are dropped.
  closed = true;
  work?.abort();
  // Lets the stopped work print its last output before the prompt is cleared.
  await Promise.all([taken, turn?.ended]);
  clearPrompt();
  // An open standard input could keep the process from ending.
  process.stdin.destroy();
}
