/*
 * Supplies the instructions for plan mode and the tool that ends it. The text from planLine sends
 * the model to the tool named PLAN_TOOL, which planToolDecl builds. A call runs execute, which
 * passes the plan to submit; submit waits for `ask` and calls `setMode` only if the answer is one
 * of the approvals. Either way the model gets a sentence telling it whether to start or to go on
 * planning.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { PermMode } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';

export const PLAN_TOOL = 'exit_plan_mode';

export const planLine = (): string =>
  mt(
    `

# 规划模式
现在是规划模式：用户想先看方案，再让你动手。你可以读文件、搜索、运行只读的命令；任何修改都会被拒绝，不要尝试，也不要绕开。
先把相关的内容查清楚；有会改变方案的疑问就问用户。想好之后用 ${PLAN_TOOL} 提交方案：改什么、改哪些文件、为什么这样做、怎么验证。方案写在工具参数里，不要在回复里再写一遍。用户批准之后规划模式就结束了，直接开始做。如果用户只是在提问，直接回答，不用提交方案。`,
    `

# Plan mode
Plan mode is on: the user wants to see a plan before you act. You may read files, search and run read-only commands. Every change is refused, so do not attempt one or look for a way around.
Investigate first, and ask the user about anything that would change the plan. Then submit the plan with ${PLAN_TOOL}: what will change, in which files, why this way, and how you will verify it. Put the plan in the tool call and do not repeat it in your reply. Once the user approves it, plan mode is over and you start the work. If the user only asks a question, answer it; no plan is needed.`,
  );

interface PlanPorts {
  /** Shows the plan; gives the chosen text, the user's own words, or nothing. */
  ask(plan: string, choices: string[], signal?: AbortSignal): Promise<string | null | undefined>;
  setMode(mode: PermMode): void;
}

/** The tool by which the model hands in its plan, and so ends plan mode. */
export function planToolDecl({ ask, setMode }: PlanPorts): AgentTool {
  async function submit(plan: string, signal?: AbortSignal): Promise<string> {
    // The keys are the translated choices themselves, and the answer is looked up by exact match,
    // so what is offered and what is compared must be the same strings. Insertion order is the
    // order of the choices, with the one to keep planning added last.
    const approvals = new Map<string, PermMode>([
      [tx('批准，用自动模式做'), 'auto'],
      [tx('批准，每次修改都问我'), 'manual'],
    ]);
    const keepPlanning = tx('继续规划');
    const answer = (await ask(plan, [...approvals.keys(), keepPlanning], signal)) ?? '';
    const mode = approvals.get(answer);
    if (mode) {
      // The mode is switched before the reply is returned, because the reply tells the model to
      // start changing things.
      setMode(mode);
      return 'The user approved the plan. Plan mode is over: start the work now.';
    }
    // Only the user's own words are passed on; a missing answer or the choice to keep planning
    // adds no comment.
    const comment = answer && answer !== keepPlanning ? ` They said: ${answer}` : '';
    return `The user did not approve the plan yet. Stay in plan mode.${comment}`;
  }

  return {
    name: PLAN_TOOL,
    label: mt('提交方案', 'Submit plan'),
    description:
      'Submit your plan for the user to approve. Call this when the plan is ready; do not start the work before it is approved.',
    parameters: {
      type: 'object',
      properties: { plan: { type: 'string', description: 'The plan, in the language the user uses' } },
      required: ['plan'],
    },
    executionMode: 'sequential',
    async execute(_id, args, signal) {
      const text = await submit((args as { plan: string }).plan, signal);
      return { content: [{ type: 'text', text }], details: undefined };
    },
  };
}
