import type { AgentTool } from '@earendil-works/pi-agent-core';
import { mt } from '@lumivane/core/i18n';
import { NO_RULES, permDecide } from '../guard/index.ts';

/** They delegate further, share the user's screen, speak to the user, or act on the main agent's own affairs. */
const MAIN_AGENT_ONLY = /^(task$|task_|workflow$|workflow_|browser_|schedule_|exit_plan_mode$|bash_watch$|bash_kill$)/;

/** A tool that answers in words, and may run beside the other calls of its reply. */
export const parallelTool = <Args>(
  { name, label, description, parameters }: Omit<AgentTool, 'execute'>,
  run: (call: string, args: Args, signal?: AbortSignal) => Promise<string>,
): AgentTool => ({
  ...{ name, label, description, parameters },
  executionMode: 'parallel',
  async execute(call, args, signal) {
    return { content: [{ type: 'text', text: await run(call, args as Args, signal) }], details: undefined };
  },
});

const onlyReads = (tool: string, input: Record<string, unknown>, windows: boolean) =>
  permDecide({
    mode: 'plan',
    root: windows ? 'c:/project' : '/project',
    windows,
    rules: NO_RULES,
    call: { tool, input },
  }).action !== 'deny';

function withoutChanges(tool: AgentTool, windows: boolean): AgentTool[] {
  if (tool.name !== 'bash' && !onlyReads(tool.name, {}, windows)) return [];
  const execute: AgentTool['execute'] = async (id, args, ...rest) => {
    if (onlyReads(tool.name, args as Record<string, unknown>, windows)) return tool.execute(id, args, ...rest);
    throw new Error(
      mt(
        '你是只读的子 agent：只能读取、搜索和运行简单的只读命令，这个操作被拒绝了。需要的改动写进报告。',
        'You are a read-only subagent: you may read, search and run plain read-only commands, so this was refused. Put any change that is needed into your report.',
      ),
    );
  };
  return [{ ...tool, execute }];
}

/** A subagent's share of its conversation's tools. It only ever takes away; the phone's tools must be named in `allow`. */
export function subagentTools(
  tools: AgentTool[],
  { readOnly, allow }: { readOnly?: boolean; allow?: string[] },
  windows: boolean,
): AgentTool[] {
  const offered = tools.filter(
    ({ name }) => !MAIN_AGENT_ONLY.test(name) && (allow ? allow.includes(name) : !name.startsWith('phone_')),
  );
  return readOnly ? offered.flatMap((tool) => withoutChanges(tool, windows)) : offered;
}
