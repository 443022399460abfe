/*
 * Gives the model its four command tools and links background jobs to the rest of the app. bash
 * either waits for a command through wsRun or starts a job in bgJobs; the other three tools
 * address such a job by its id within the same conversation. When jobs change or have something to
 * tell, the listeners set up at load pass that on to the windows, the duties and the
 * conversation's reports. These listeners are installed once, as a side effect of importing the
 * module.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { dutiesChanged, provideDuties } from '../../background/index.ts';
import { broadcast } from '../../channels/index.ts';
import { bgJobs, commandShellName, onBgChanged, onBgNotify, sandboxSupported, wsRun } from '../../commands/index.ts';
import { winOf } from '../../guard/index.ts';
import { commandFiles } from '../checkpoints/index.ts';
import { sendReport } from '../reports/index.ts';
import { noteCommands } from '../work-beside/index.ts';
import { defineTool, flag, type MainTool, number, parameters, text } from './tool.ts';

// No background command can start before this file has loaded.
provideDuties({ bgRunning: bgJobs.running });
// The work list is noted before the broadcast, so a window that asks for it on hearing the event
// already finds the new state.
onBgChanged(() => {
  noteCommands(bgJobs.atWork());
  broadcast('agent:bgChanged');
  dutiesChanged();
});
// The window is looked up when the job reports, not when it starts, since a job can outlive the
// turn that began it.
onBgNotify((sid, title, text) => sendReport(winOf.get(sid), sid, { type: 'bg_done', title, text }));

/**
 * A function, so that the text is made anew for each tool that takes an id.
 */
const jobId = () => text(mt('后台命令的编号，例如 bg1', 'Id of the background command, such as bg1'));

/**
 * A factory: the shell name, the texts and the sandbox support are read each time the tools are
 * made. Where sandboxing is not supported, the spread adds nothing and the model never sees
 * disable_sandbox.
 */
const bash = () =>
  defineTool<{ command: string; timeout_ms?: number; run_in_background?: boolean }>({
    name: 'bash',
    label: tx('运行命令'),
    hint: tx('运行终端命令，也可以放在后台'),
    description: mt(
      `用 ${commandShellName()} 在工作文件夹里运行一条命令，返回退出码和输出。
- 每次都是新的 shell：cd 和环境变量不会留到下一次。
- 没有终端，也没有输入：用不需要交互的参数（如 -y、git commit -m），不要打开编辑器。
- 很长的输出只给开头和结尾，一共 20000 个字符。
- 默认 2 分钟超时，超时后命令和它启动的所有进程都会被终止。
- 服务器、监视程序和很久的任务用 run_in_background，不要用 & 或 nohup，也不要用 sleep 轮询。`,
      `Run a command with ${commandShellName()} in the working folder; gives its exit code and output.
- Every call is a new shell: cd and variables do not carry over.
- There is no terminal and no input: use non-interactive options (-y, git commit -m) and never open an editor.
- Of long output you get the beginning and the end, 20000 characters in all.
- It times out after 2 minutes by default, which ends the command and every process it started.
- For servers, watchers and very long jobs set run_in_background. Do not use & or nohup, and do not poll with sleep.`,
    ),
    parameters: parameters(
      { command: text(mt('要运行的命令', 'The command line')) },
      {
        timeout_ms: number(mt('超时的毫秒数，最多 600000', 'Time-out in milliseconds, at most 600000')),
        run_in_background: flag(
          mt(
            '在后台运行，立刻返回一个编号；命令结束时你会收到消息',
            'Return at once with an id while the command goes on; you get a message when it ends',
          ),
        ),
        ...(sandboxSupported() && {
          disable_sandbox: flag(
            mt(
              '在沙箱外运行，会先问用户；只在命令确实被沙箱拦住时使用',
              'Run outside the sandbox, which asks the user first; only for a command that the sandbox really blocks',
            ),
          ),
        }),
      },
    ),
    needsRoot: true,
    // The card shows the whole command as it will run, and its title tells whether it goes to the
    // background.
    approval: ({ command, run_in_background }) => ({
      title: run_in_background ? tx('在后台运行命令') : tx('运行命令'),
      detail: command,
    }),
    // Whether to use the sandbox comes from the context, not from the model's arguments, so run
    // does not look at disable_sandbox itself.
    async run({ command, timeout_ms: timeoutMs, run_in_background }, { sid, asker, root, sandbox, signal }) {
      if (!run_in_background) {
        // Has to begin before the command does and be closed after it, because a change made
        // outside this span would not be seen.
        const ended = await commandFiles.watch(sid, root, command);
        const { text, exitCode } = await wsRun(command, {
          ...{ root, timeoutMs, sandbox, signal },
          // Lets wsRun hand a command that it started over to the background jobs, along with what
          // it has printed so far. The job then belongs to the same conversation and keeps the
          // same sandbox setting.
          adopt: (printed, attach) => bgJobs.adopt(sid, command, printed, attach, sandbox),
        });
        await ended();
        // Only a missing exit code counts as a failed call. A command that ends with code 1 is an
        // ordinary result, whose code and output the model can judge for itself.
        return { text, details: { exitCode }, isError: exitCode === null };
      }
      // The asker is set when a subagent calls. It is told to run the command directly, so the
      // error also gives the model a way to go on.
      if (asker) {
        throw new Error(
          mt(
            '子 agent 不能在后台运行命令；需要的话直接运行（会等它跑完）',
            'Subagents cannot run commands in the background; run it directly instead (it waits until it finishes)',
          ),
        );
      }
      // Returns without waiting for the command to end; what happens later reaches the
      // conversation through onBgNotify.
      return bgJobs.start(sid, command, root, sandbox);
    },
  });

const bashOutput = () =>
  defineTool<{ id: string; filter?: string }>({
    name: 'bash_output',
    label: tx('查看后台输出'),
    description: mt(
      '返回一个后台命令的状态，和它在你上次查看之后的新输出。不要反复调用来等待，要等就用 bash_watch。',
      'Give the state of a background command and what it has printed since you last looked. Do not call it repeatedly to wait; use bash_watch.',
    ),
    parameters: parameters(
      { id: jobId() },
      {
        filter: text(
          mt(
            '正则表达式：只返回匹配的行，其余的也算读过了',
            'A regular expression: only matching lines are given, and the others count as read',
          ),
        ),
      },
    ),
    // The id is looked up together with the conversation's sid. Reading moves the position on,
    // also past lines that the filter leaves out, so a second call with another filter does not
    // bring them back.
    run: ({ id, filter }, { sid }) => bgJobs.output(sid, id, filter),
  });

const bashKill = () =>
  defineTool<{ id: string }>({
    name: 'bash_kill',
    label: tx('停止后台命令'),
    description: mt(
      '停止一个后台命令和它启动的所有进程。不再需要的后台命令要停掉。',
      'Stop a background command and every process it started. Stop those that are no longer needed.',
    ),
    parameters: parameters({ id: jobId() }),
    // Needs no approval of its own: it can only name a job under the sid of the calling
    // conversation.
    run: ({ id }, { sid }) => bgJobs.kill(sid, id),
  });

const bashWatch = () =>
  defineTool<{ id: string; pattern: string; timeout_seconds?: number }>({
    name: 'bash_watch',
    label: tx('等待后台输出'),
    description: mt(
      '等一个后台命令输出匹配的行，比如服务器的“已就绪”。调用立刻返回；等到、超时或命令结束时，你会收到一条消息，这一轮已经结束也会被叫醒。模式里最好也包括失败的迹象，例如 ready|error。',
      'Watch a background command for a matching line, such as a server saying that it is ready. The call returns at once; you get a message when the line appears, the time is up or the command ends, even after your turn has ended. Let the pattern cover failure too, as in ready|error.',
    ),
    parameters: parameters(
      { id: jobId(), pattern: text(mt('正则表达式，区分大小写', 'A regular expression, case-sensitive')) },
      { timeout_seconds: number(mt('最多等多少秒，默认 600', 'Seconds to wait at most, 600 by default')) },
    ),
    // An omitted timeout_seconds is passed on as undefined, which leaves the default to bgJobs.
    // The pattern reaches it as the model wrote it.
    run: ({ id, pattern, timeout_seconds }, { sid }) => bgJobs.watch(sid, id, pattern, timeout_seconds),
  });

export const commandTools = (): MainTool[] => [bash(), bashOutput(), bashKill(), bashWatch()];
