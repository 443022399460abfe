/*
 * Builds the tools with which a bot works on files, hands a finished one to its owner and runs
 * shell commands. They mostly rename the model's arguments, call the computer's port and shape its
 * answer into a reply, while a binding tells how the call is to be judged. File calls carry the
 * bot's id. Background jobs are addressed by a key made of session and run, so a job started by
 * one command tool is found by the others only if they come from the same session and run.
 */
import type { BotId, RunId } from '@lumivane/core/bots';
import { jobKey } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { flag, number, parameters, text } from '../../tool-schema/index.ts';
import type { Computer, ExecRequest } from '../ports/index.ts';
import { type BotTool, botTool } from './tool.ts';

/**
 * `fileTools` takes only the computer and the bot from this, `handingTool` also the run, and
 * `commandTools` all five fields.
 */
export interface ComputerContext {
  computer: Computer;
  bot: BotId;
  /**
   * Part of the job key, and written into the card of a file that is handed over.
   */
  run: RunId;
  session: string;
  /**
   * Decides both how commands are confined and whether the model is offered the arguments that
   * loosen it.
   */
  sandboxed: boolean;
}

/**
 * A function, so that the wording is chosen by `mt` when the tools are built and not when the
 * module loads.
 */
const path = () =>
  text(mt('路径，相对于你的工作文件夹，或者绝对路径', 'Path, relative to your work folder, or absolute'));
/**
 * `as const` keeps `family` and `write` as literal types; otherwise they would widen to `string`
 * and `boolean`.
 */
const reads = { family: 'file', write: false } as const;
const writes = { family: 'file', write: true } as const;

/**
 * The port decides how a path is resolved; these tools pass it on as the model gave it. Parameters
 * are renamed where they are taken apart, since `path` would hide the helper of that name above.
 */
export const fileTools = ({ computer: { fs }, bot }: ComputerContext): BotTool[] => [
  botTool<{ path: string; offset?: number; limit?: number }>(
    {
      name: 'read_file',
      label: tx('读取文件'),
      description: mt(
        '读一个文本文件，每行前面是行号和一个制表符。很大的文件用 offset 和 limit 读一段。',
        'Read a text file; each line is preceded by its number and a tab. Read part of a very large one with offset and limit.',
      ),
      parameters: parameters(
        { path: path() },
        {
          offset: number(mt('从第几行开始', 'First line to read, counting from 1')),
          limit: number(mt('读多少行', 'Number of lines')),
        },
      ),
    },
    reads,
    async ({ path: file, offset, limit }) => {
      // A left-out `offset` or `limit` reaches the port as `undefined`. An image comes beside the
      // text and is wrapped, because a reply holds a list of them.
      const { text: content, image } = await fs.read(file, { offset, limit }, bot);
      return { text: content, ...(image && { images: [image] }) };
    },
  ),
  botTool<{ path?: string }>(
    {
      name: 'list_dir',
      label: tx('列出文件夹'),
      description: mt('列出一个文件夹里的东西。', 'List what is in a folder.'),
      parameters: parameters({}, { path: path() }),
    },
    reads,
    async ({ path: folder = '.' }) => {
      // Here a missing folder becomes `.`, whereas `glob` and `grep` pass `undefined` on to the
      // port.
      const entries = await fs.list(folder, bot);
      // A folder gets a slash at its end, a file its size after a tab, such as `notes.md`, tab,
      // `120`. The test for `undefined` keeps a size of 0 visible.
      const lines = entries.map(({ name, dir, size }) =>
        dir ? `${name}/` : `${name}${size === undefined ? '' : `\t${size}`}`,
      );
      // An empty folder would give an empty text, which the model could not tell from a call that
      // said nothing.
      return lines.join('\n') || mt('（空文件夹）', '(empty folder)');
    },
  ),
  botTool<{ pattern: string; path?: string }>(
    {
      name: 'glob',
      label: tx('查找文件'),
      description: mt('按名字找文件，比如 `**/*.md`。', 'Find files by name, such as `**/*.md`.'),
      parameters: parameters({ pattern: text(mt('文件名的样式', 'Name pattern')) }, { path: path() }),
    },
    reads,
    ({ pattern, path: folder }) => fs.glob(pattern, folder, bot),
  ),
  botTool<{ pattern: string; path?: string; glob?: string; ignore_case?: boolean }>(
    {
      name: 'grep',
      label: tx('搜索内容'),
      description: mt('用正则表达式在文件内容里搜索。', 'Search the contents of files with a regular expression.'),
      parameters: parameters(
        { pattern: text(mt('正则表达式', 'Regular expression')) },
        {
          path: path(),
          glob: text(mt('只搜这些文件', 'Only in files of this name pattern')),
          ignore_case: flag(mt('不分大小写', 'Ignore case')),
        },
      ),
    },
    reads,
    ({ pattern, path: folder, glob, ignore_case: ignoreCase }, { signal }) =>
      fs.grep({ pattern, path: folder, glob, ignoreCase }, bot, signal),
  ),
  botTool<{ path: string; content: string }>(
    {
      name: 'write_file',
      label: tx('写入文件'),
      description: mt('写一个文件，原来的内容会被替换。', 'Write a file; what it held is replaced.'),
      parameters: parameters({ path: path(), content: text(mt('完整的内容', 'The whole content')) }),
    },
    writes,
    async ({ path: file, content }) => {
      // Awaited before the reply is made, so a write that fails rejects the call and is never
      // reported as written.
      await fs.write(file, content, bot);
      return mt(`写好了：${file}`, `Written: ${file}`);
    },
  ),
  botTool<{ path: string; old_string: string; new_string: string; replace_all?: boolean }>(
    {
      name: 'edit_file',
      label: tx('修改文件'),
      description: mt(
        '把文件里的一段文字换成另一段。old_string 必须和文件里的一模一样，而且只出现一次。',
        'Replace a passage of a file. old_string must be exactly as in the file, and occur once.',
      ),
      parameters: parameters(
        {
          path: path(),
          old_string: text(mt('原来的文字', 'The passage as it is')),
          new_string: text(mt('新的文字', 'What replaces it')),
        },
        { replace_all: flag(mt('全部替换', 'Replace every occurrence')) },
      ),
    },
    writes,
    ({ path: file, old_string: before, new_string: after, replace_all: all }) =>
      fs.edit(file, { before, after, all }, bot),
  ),
];

/** Puts a finished file before the owner. */
export const handingTool = ({ computer: { fs }, bot, run }: ComputerContext): BotTool =>
  botTool<{ path: string; title?: string }>(
    {
      name: 'hand_over_file',
      label: tx('交出文件'),
      description: mt(
        '把做好的文件交给主人：它出现在对话里，一按就能看。网页（.html）会直接显示成页面，不能联网，也不运行脚本。',
        'Hand a finished file to your owner: it shows in the chat and opens with one press. A web page (.html) shows as a page, without network or scripts.',
      ),
      parameters: parameters({ path: path() }, { title: text(mt('页面的标题', 'Title of a page')) }),
    },
    reads,
    async ({ path: given, title }, { id }) => {
      // Asks for zero bytes, because only the size is wanted. It runs for pages as well, whose
      // card has no size: if the read is rejected, no card is made for either kind.
      const { size } = await fs.bytes(given, { offset: 0, length: 0 }, bot);
      // The card's id comes from the call's, so call `7` gives `cf7`. One leading `./` is dropped
      // from the shown path: `./out/a.html` becomes `out/a.html`.
      const file = { id: `cf${id}`, runId: run, status: 'done', path: given.replace(/^\.\//, '') };
      // The ending alone decides, in upper or lower case, so `Report.HTM` is a page. A title is
      // kept only for pages.
      const isPage = /\.html?$/i.test(given);
      return {
        text: mt(`交出去了：${given}`, `Handed over: ${given}`),
        details: {
          card: isPage ? { ...file, kind: 'page', ...(title && { title }) } : { ...file, kind: 'file', size },
        },
      };
    },
  );

/**
 * The id is meaningful only together with the job key of the tools below.
 */
const jobId = () => text(mt('后台命令的编号，例如 bg1', 'Id of the background command, such as bg1'));

/**
 * In seconds, like the model's `timeout`; the conversion to milliseconds comes after the limit is
 * applied.
 */
const LONGEST_WAIT = 10 * 60;

/**
 * The tools share `key` and `request` through this closure, so a command started in the background
 * is confined by the same rules as one that is waited for.
 */
export function commandTools({ computer, bot, run, session, sandboxed }: ComputerContext): BotTool[] {
  // The model names a job by its id alone; this key is added to every job call here and ties it to
  // the session and run.
  const key = jobKey(session, run);
  // Without a sandbox a command is unconfined and has the network. With one it is kept to the
  // workspace and offline, unless `network` is true, which opens only the network, or
  // `disable_sandbox` is true, which lifts both limits.
  const request = (args: { command: string; network?: boolean; disable_sandbox?: boolean }): ExecRequest => ({
    botId: bot,
    confine: sandboxed && !args.disable_sandbox ? 'workspace' : 'none',
    network: !sandboxed || args.network === true || args.disable_sandbox === true,
    command: args.command,
  });
  // Without a sandbox these arguments would change nothing, as `request` already gives `none` and
  // the network, so the model isn't shown them.
  const sandboxArguments: Record<string, object> = sandboxed
    ? {
        network: flag(mt('要联网', 'Needs the network')),
        disable_sandbox: flag(
          mt('在沙箱外运行；只在沙箱里做不成时用', 'Run outside the sandbox; only when it fails inside'),
        ),
      }
    : {};
  return [
    botTool<{
      command: string;
      title?: string;
      timeout?: number;
      background?: boolean;
      /**
       * This and the next field are typed in any case, but declared to the model only when
       * `sandboxed` is true.
       */
      network?: boolean;
      disable_sandbox?: boolean;
    }>(
      {
        name: 'bash',
        label: tx('运行命令'),
        description: mt(
          '在你的工作文件夹里运行一条 shell 命令。要跑很久的放到后台，做完会叫你。',
          'Run a shell command in your work folder. Put what takes long into the background; you are called when it ends.',
        ),
        parameters: parameters(
          { command: text(mt('命令', 'The command')) },
          {
            title: text(mt('几个字说明它做什么', 'What it does, in a few words')),
            timeout: number(mt('最多等几秒', 'Seconds to wait at most')),
            background: flag(mt('在后台运行', 'Run it in the background')),
            ...sandboxArguments,
          },
        ),
      },
      { family: 'command' },
      async (args, { signal, progress }) => {
        // Returns once the job has been started, with the text of the port as its answer. The
        // model's `timeout` is not passed on to a background job.
        if (args.background) return { text: await computer.jobs.start(key, request(args)), details: { source: null } };
        // Keeps the wait between 1 and 600 seconds: none given means 120, 0 becomes 1, and 5000
        // becomes 600, which is 600,000 ms.
        const timeoutMs = Math.min(Math.max(1, args.timeout ?? 120), LONGEST_WAIT) * 1000;
        const { code, out, killed } = await computer.exec({ ...request(args), timeoutMs }, signal, progress);
        // Tested before the exit code, so a stopped command reports the time limit and no code.
        // What it had printed until then is kept.
        if (killed) return `${out}\n${mt('（到时间了，已停止）', '(stopped: it took too long)')}`;
        const ended = code === 0 ? '' : `\n${mt(`退出码 ${code}`, `Exit code ${code}`)}`;
        // Success adds nothing to the output. A silent command with code 1 gives just `Exit code
        // 1`, and a silent one with code 0 gives the words for no output, so the reply is never
        // empty.
        const text = `${out}${ended}`.trim() || mt('（没有输出）', '(no output)');
        // When the command printed nothing but white space, the text consists of words from here,
        // and the reply says so with a null source. Printed output goes back as a plain text
        // without that detail.
        return out.trim() ? text : { text, details: { source: null } };
      },
    ),
    botTool<{ id: string; filter?: string }>(
      {
        name: 'bash_output',
        label: tx('查看后台输出'),
        description: mt(
          '看一条后台命令到现在的新输出。',
          'See what a background command has printed since you last looked.',
        ),
        parameters: parameters(
          { id: jobId() },
          { filter: text(mt('正则表达式：只看匹配的行', 'A regular expression: only matching lines')) },
        ),
      },
      // What a command prints may come from anywhere, so it is judged like one that was read from outside.
      { family: 'own', effect: 'exec_net', target: ({ id }) => ({ element: String(id) }) },
      ({ id, filter }) => computer.jobs.output(key, id, filter),
    ),
    botTool<{ id: string; pattern: string; timeout?: number }>(
      {
        name: 'bash_watch',
        label: tx('等后台输出'),
        description: mt(
          '等一条后台命令输出某一行；等到时会叫你，现在可以先做别的。',
          'Wait for a line of a background command; you are called when it comes, so go on with other work.',
        ),
        parameters: parameters(
          { id: jobId(), pattern: text(mt('正则表达式', 'A regular expression')) },
          { timeout: number(mt('最多等几秒', 'Seconds to wait at most')) },
        ),
      },
      { family: 'own', effect: 'exec_net', target: ({ id }) => ({ element: String(id) }) },
      ({ id, pattern, timeout }) => computer.jobs.watch(key, id, pattern, timeout),
    ),
    botTool<{ id: string }>(
      {
        name: 'bash_kill',
        label: tx('停止后台命令'),
        description: mt('停掉一条后台命令。', 'Stop a background command.'),
        parameters: parameters({ id: jobId() }),
      },
      { family: 'own', effect: 'internal' },
      ({ id }) => computer.jobs.kill(key, id),
    ),
  ];
}
