/*
 * Builds the tools with which a conversation hands work to subagents, and puts an approval before
 * the one that needs it. taskToolsFor joins the delegator's context, event sender and notifier
 * into taskTools, then wraps just the tool named TASK_TOOL with guardTask; the others go out as
 * they came.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { TASK_TOOL } from '@lumivane/ai/plan';
import { taskTools } from '@lumivane/ai/subagents';
import { approveCall, argumentsText } from '../../guard/index.ts';
import { agentSend, type Delegator, notifier, subCtx } from './context.ts';

export { namesIn, readDefinition } from './agent-files.ts';
export { agentSend, type Delegator, notifier, subCtx } from './context.ts';

type Args = Record<string, unknown>;

/** Puts the guard before a tool that hands work out. It runs with the very arguments that `resolve` gave for the card. */
export function guardTask(
  sid: string,
  tool: AgentTool,
  resolve: (args: Args) => Promise<{ input: Args; detail: string }>,
): AgentTool {
  const execute: AgentTool['execute'] = async (id, args, signal) => {
    const { input, detail } = await resolve(args as Args);
    // Without a title no stray separator is left: label 'Task' and title 'Find tests' give 'Task ·
    // Find tests', the label alone gives 'Task'.
    const title = [tool.label, input.title].filter(Boolean).join(' · ');
    await approveCall(sid, { tool: tool.name, input }, { tool: tool.name, title, detail }, signal);
    // The call may have been cancelled while the card was open; then no work starts.
    signal?.throwIfAborted();
    return tool.execute(id, input, signal);
  };
  return { ...tool, execute };
}

const asSent = async (input: Args) => ({ input, detail: argumentsText(input) });

export async function taskToolsFor(delegator: Delegator): Promise<AgentTool[]> {
  const send = agentSend(delegator);
  return taskTools({
    ...(await subCtx(delegator)),
    emit: (parent, ev) => send({ type: 'sub', parent, ev }),
    notify: notifier(delegator),
  }).map((tool) => (tool.name === TASK_TOOL ? guardTask(delegator.sid, tool, asSent) : tool));
}
