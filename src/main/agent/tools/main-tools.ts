import type { AgentTool } from '@earendil-works/pi-agent-core';
import { isVibeSid, mainToolOn, type SystemPlanInput } from '@lumivane/ai/plan';
import { mt, tx } from '@lumivane/core/i18n';
import { sandboxSettings } from '../../commands/index.ts';
import { safeImage } from '../../images/index.ts';
import { askDecision } from '../approvals/index.ts';
import { approveCall, permGuard } from '../config/index.ts';
import { commandTools } from './commands.ts';
import { fileTools } from './files.ts';
import { guideTools } from './guide.ts';
import { progressTools } from './progress.ts';
import { searchTools } from './search.ts';
import type { Asker, CardText, MainTool, ToolContext, ToolScope } from './tool.ts';

/** One line for each topic. They are made on demand, because their texts follow the interface language. */
const topics: (() => MainTool[])[] = [
  fileTools,
  searchTools,
  commandTools,
  guideTools,
  // The conversation's own upkeep comes last.
  progressTools,
];

const MAX_CARD_ARGUMENTS = 1500;

/** Conversations whose user has allowed all commands to leave the sandbox. */
export const escapeTrusted = new Set<string>();

type Args = Record<string, unknown>;

/** All main tools, or those that a conversation with this plan gets. */
export function mainTools(plan?: SystemPlanInput): MainTool[] {
  const isOn = mainToolOn(plan?.bare);
  return topics.flatMap((topic) => topic()).filter(({ name }) => isOn(name));
}

function argumentsCard({ label }: MainTool, args: Args): CardText {
  const json = JSON.stringify(args, null, 2);
  return { title: label, detail: json.length > MAX_CARD_ARGUMENTS ? `${json.slice(0, MAX_CARD_ARGUMENTS)}\n…` : json };
}

const cardOf = (tool: string, { title, detail }: CardText, asker?: Asker) => ({
  tool,
  title: asker ? `${asker.label} · ${title}` : title,
  detail,
  ...(asker?.run && { worker: asker.run }),
});

async function approveEscape(tool: MainTool, args: Args, { window, sid, asker, signal }: ToolContext): Promise<void> {
  if (escapeTrusted.has(sid)) return;
  const card = cardOf(tool.name, { title: tx('在沙箱外运行命令'), detail: String(args.command) }, asker);
  const decision = await askDecision(window, sid, { ...card, always: true }, signal);
  if (decision === 'deny') {
    throw new Error(mt('用户拒绝在沙箱外运行这条命令', 'The user declined to run this command outside the sandbox'));
  }
  if (decision === 'allowAll') escapeTrusted.add(sid);
}

/** Resolves when the call may run, with the sandbox that it runs in. */
async function admit(tool: MainTool, args: Args, context: ToolContext): Promise<ToolContext['sandbox']> {
  const { sid, asker, signal } = context;
  const root = context.root || undefined;
  const call = { tool: tool.name, input: args };
  // First, since making the card may look at the file.
  await permGuard.denied(sid, call, root);

  const sandbox = tool.name === 'bash' ? sandboxSettings() : undefined;
  if (sandbox?.on && args.disable_sandbox) return approveEscape(tool, args, context).then(() => undefined);

  const text = (await tool.approval?.(args, context.root)) ?? argumentsCard(tool, args);
  const scope = asker?.run ? `${asker.run}#${asker.label}` : asker?.label;
  await approveCall(sid, call, cardOf(tool.name, text, asker), signal, { root, scope });
  return sandbox?.on ? sandbox : undefined;
}

const noRoot = (sid: string) =>
  isVibeSid(sid)
    ? mt('这段对话还没有选项目文件夹', 'No project folder has been chosen for this conversation yet')
    : mt('还没有工作区', 'There is no workspace yet');

/** A main tool as the agent loop takes it: every call passes the permission guard. */
export function guarded(tool: MainTool, scope: ToolScope): AgentTool {
  const { name, label, description, parameters } = tool;
  return {
    name,
    label,
    description,
    parameters,
    async execute(_id, args, signal) {
      const context = { ...scope, root: scope.root(), signal };
      if (tool.needsRoot && !context.root) throw new Error(noRoot(scope.sid));
      const sandbox = await admit(tool, args as Args, context);
      signal?.throwIfAborted();
      const result = await tool.run(args as Args, { ...context, sandbox });
      if (typeof result === 'string') return { content: [{ type: 'text', text: result }], details: undefined };
      const picture = result.image ? [await safeImage(result.image)] : [];
      // Providers refuse an empty text block.
      return {
        content: [{ type: 'text', text: result.text || mt('（空）', '(empty)') }, ...picture],
        details: result.details,
      };
    },
  };
}
