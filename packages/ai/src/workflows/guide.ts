import { mt, tx } from '@lumivane/core/i18n';
import { MAX_AGENTS } from '../sandbox/index.ts';
import { text } from '../tool-schema/index.ts';

export const WORKFLOW_TOOL = 'workflow';

/** The section of the system prompt for a conversation with Ruzov Azir on. */
export const ultraLine = (): string =>
  mt(
    `

# Ruzov Azir
用户打开了 Ruzov Azir：他们愿意多花 token，换来更全面、更可靠的结果。能拆成很多份的工作（逐个文件迁移、全面审查、多角度调研），用 ${WORKFLOW_TOOL} 写一段脚本，让许多 agent 同时做，并让另外的 agent 核实要紧的结果。先自己摸清范围，再写脚本。简单的问题和小改动照常自己做。`,
    `

# Ruzov Azir
The user has turned Ruzov Azir on: they will spend more tokens for a more thorough and reliable result. For work that splits into many pieces (a migration file by file, a full review, research from several angles), write a script for ${WORKFLOW_TOOL} that has many agents work at once, and has other agents check the results that matter. Scout the scope yourself before you write it. Simple questions and small changes you still handle yourself.`,
  );

const EXAMPLE = `phase('Find');
const bugs = { type: 'array', items: { type: 'string' } };
const found = await parallel(args.files.map((file) => () =>
  agent(\`Read \${file} and list its real bugs, each with path:line.\`, { label: file, type: 'explore', schema: bugs })));
phase('Verify');
const verdicts = await parallel(found.filter(Boolean).flat().map((bug) => () =>
  agent(\`Try to refute this claim by reading the code, and say whether it holds: \${bug}\`, { type: 'explore' })));
return verdicts.filter(Boolean);`;

const guide = (types: string, concurrency: number) =>
  mt(
    `运行一段 JavaScript，由它派出并协调许多 agent。调用立刻返回一个编号，脚本在后台运行；结束时报告会作为新消息送来。不要等待或轮询，也不要同时去改它们正在改的文件。

脚本是一个 async 函数的函数体：可以直接 await，return 的值就是交给你的结果（保持简短）。里面没有文件、网络、定时器和 import，一切实际的工作都由 agent 做。
- agent(prompt, options?)：派一个 agent，得到它的报告文字；失败时抛出错误。它看不到对话和别的 agent，prompt 要写全。options：label（显示的名字）；type（${types}）；schema（JSON Schema，这样得到的就是符合它的值）；model（small、medium、large、max）；phase；isolation: 'worktree'（单独的 git 工作副本和分支，从最近一次提交开始，之后由你合并）。
- parallel([() => agent(…), …])：同时运行，按顺序给出结果；失败的那一项是 null。
- pipeline(items, (上一步的值, item, index) => …, …)：每一项各自走完所有步骤，不互相等待；失败的那一项是 null。
- phase('名字')：之后派出的 agent 归入这个阶段；log(文字)：给用户看的进度。
- workflow('名字', args)：运行一个已保存的脚本，名字必须直接写出来；args：这次调用的 args。

同时有 ${concurrency} 个 agent 在做，其余的排队；最多 ${MAX_AGENTS} 个。不用工作副本的 agent 共用项目文件夹：让它们各改各的文件。每个 agent 的操作照常需要批准。resume 靠相同的 prompt 认出已经做完的 agent，所以 prompt 里不要放时间或随机数。`,
    `Run a JavaScript script that starts and coordinates many agents. The call returns an id at once and the script runs in the background; its report arrives as a new message. Do not wait or poll, and do not edit the files that its agents are editing.

The script is the body of an async function: await freely, and return the result that you want back (keep it short). It has no files, network, timers or imports; all real work is done by agents.
- agent(prompt, options?) starts one and gives its report as text; it throws when the agent fails. An agent sees neither the conversation nor other agents, so write complete prompts. Options: label (its shown name); type (${types}); schema (a JSON Schema; you then get a value that fits it); model (small, medium, large, max); phase; isolation: 'worktree' (a git working copy and branch of its own, from the latest commit, for you to merge afterwards).
- parallel([() => agent(…), …]) runs them at once and gives the results in order, null for each that failed.
- pipeline(items, (previous, item, index) => …, …) takes each item through all stages without waiting for the others; null for each that failed.
- phase('name') groups the agents started after it; log(text) shows progress to the user.
- workflow('name', args) runs a saved script, whose name must be written out; args is this call's args.

${concurrency} agents work at a time and the rest queue; at most ${MAX_AGENTS} in all. Agents without a working copy share the project folder: give each its own files. Their actions need approval as usual. resume knows finished agents by their prompts, so put no times or random numbers into a prompt.`,
  );

export function workflowDecl(types: string[], concurrency: number, savedNames: string[]) {
  const saved = savedNames.join(', ') || mt('没有', 'none');
  return {
    name: WORKFLOW_TOOL,
    label: 'Ruzov Azir',
    description: `${guide(types.join(', '), concurrency)}\n\n${mt('例子：', 'Example:')}\n${EXAMPLE}`,
    parameters: {
      type: 'object',
      properties: {
        title: text(mt('几个字的标题，用户会看到', 'A title of a few words, shown to the user')),
        script: text(mt('脚本', 'The script')),
        name: text(
          mt(
            `代替 script：一个已保存的脚本（项目里的 .lumivane/workflows/名字.js）。现有：${saved}`,
            `In place of script: a saved one (.lumivane/workflows/NAME.js in the project). Saved: ${saved}`,
          ),
        ),
        args: { type: 'object', description: mt('脚本里的 args', 'Becomes args in the script') },
        resume: text(
          mt(
            '接着跑这个编号的运行：脚本从头执行，已完成的 agent 直接给出原来的结果。不给 script 就用原来的',
            'The id of a run to go on with: the script starts over, and agents that were done answer at once. Without script, its own is used',
          ),
        ),
      },
      required: ['title'],
    },
  };
}

const runParameters = () => ({
  type: 'object',
  properties: { id: text(mt('运行的编号', 'The id of the run')) },
  required: ['id'],
});

export const statusDecl = () => ({
  name: 'workflow_status',
  label: tx('查看运行进度'),
  description: mt(
    '一次运行现在的进度，或者它结束时的报告。用户问起时用，不要用它来等待。',
    'How far a run is, or its report once it has ended. For when the user asks, not for waiting.',
  ),
  parameters: runParameters(),
});

export const stopDecl = () => ({
  name: 'workflow_stop',
  label: tx('停止运行'),
  description: mt(
    '叫停一次运行和它所有的 agent。已经做的改动还在。',
    'Stop a run and all its agents. What they have changed stays.',
  ),
  parameters: runParameters(),
});
