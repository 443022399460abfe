import type { AgentTool } from '@earendil-works/pi-agent-core';
import { allowedBy } from '@lumivane/ai/guard';
import { isVibeSid, mainToolOn, type SystemPlanInput } from '@lumivane/ai/plan';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt, tx } from '@lumivane/core/i18n';
import { sandboxSettings } from '../../commands/index.ts';
import { approveCall, argumentsText, askStep, onTrustEnd, permGuard } from '../../guard/index.ts';
import { safeImage } from '../../images/index.ts';
import { requireWorkingFolder } from '../chat-folders/index.ts';
import { commandTools } from './commands.ts';
import { fileTools } from './files.ts';
import { guideTools } from './guide.ts';
import { progressTools } from './progress.ts';
import { scheduleTools } from './schedules.ts';
import { searchTools } from './search.ts';
import { cardOf, type MainTool, type ToolContext, type ToolScope } from './tool.ts';
import { webTools } from './web.ts';

/** One line for each topic. They are made on demand, because their texts follow the interface language. */
const topics: (() => MainTool[])[] = [
  fileTools,
  searchTools,
  commandTools,
  webTools,
  guideTools,
  scheduleTools,
  // The conversation's own upkeep comes last.
  progressTools,
];

const PLACE_ARGUMENTS = ['path', 'file_path', 'dir', 'directory', 'cwd', 'workdir'];

/** Conversations whose user has allowed all commands to leave the sandbox. */
const escapeTrusted = new ChatMap<true>();
onTrustEnd((sid) => escapeTrusted.delete(sid));

type Args = Record<string, unknown>;

/** The main tools that a conversation with this plan gets; without a plan, those that any conversation may have. */
export function mainTools(plan?: SystemPlanInput): MainTool[] {
  const isOn = mainToolOn(plan?.bare);
  return topics.flatMap((topic) => topic()).filter(({ name, when }) => isOn(name) && (!when || (plan && when(plan))));
}

async function approveEscape(tool: MainTool, args: Args, { window, sid, asker, signal }: ToolContext): Promise<void> {
  if (escapeTrusted.has(sid)) return;
  const card = cardOf(tool.name, { title: tx('在沙箱外运行命令'), detail: String(args.command) }, asker);
  const shown = { ...card, allLabel: tx('本次对话都在沙箱外运行'), always: true };
  const refused = mt('用户拒绝在沙箱外运行这条命令', 'The user declined to run this command outside the sandbox');
  if (allowedBy(await askStep(window, sid, shown, signal), refused) === 'allowAll') escapeTrusted.set(sid, true);
}

/** Resolves when the call may run, with the sandbox that it runs in. */
async function admit(tool: MainTool, args: Args, context: ToolContext): Promise<ToolContext['sandbox']> {
  const { sid, asker, signal } = context;
  const root = context.root || undefined;
  const call = { tool: tool.name, input: args };
  // First, since making the card may look at the file.
  await permGuard.denied(sid, call, root);
  await tool.check?.(args, context);

  const sandbox = tool.name === 'bash' ? sandboxSettings() : undefined;
  if (sandbox?.on && args.disable_sandbox) return approveEscape(tool, args, context).then(() => undefined);

  const text = (await tool.approval?.(args, context.root)) ?? { title: tool.label, detail: argumentsText(args) };
  const scope = asker?.run ? `${asker.run}#${asker.label}` : asker?.label;
  const { confirm } = tool;
  await approveCall(sid, call, { ...cardOf(tool.name, text, asker), hard: confirm }, signal, { root, scope, confirm });
  if (tool.overwrites && (await tool.approval?.(args, context.root))?.detail !== text.detail) {
    throw new Error(
      mt(
        '等待批准时文件被改动了，所以没有写入。先重新读它。',
        'The file changed while the call waited for approval, so nothing was written. Read it again first.',
      ),
    );
  }
  return sandbox?.on ? sandbox : undefined;
}

/** Ignoring such an argument would run the call in another place than the model meant, and than the guard judged. */
function refuseStrayPlace({ name, parameters }: MainTool, args: Args): void {
  const known = Object.keys((parameters as { properties?: object }).properties ?? {});
  const stray = PLACE_ARGUMENTS.find((key) => args[key] && !known.includes(key));
  if (!stray) return;
  const list = known.join(', ');
  throw new Error(
    mt(`${name} 没有参数 ${stray}；它的参数是 ${list}`, `${name} has no argument ${stray}; it takes ${list}`),
  );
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
      if (tool.needsRoot) {
        await requireWorkingFolder(context.root);
        refuseStrayPlace(tool, args as Args);
      }
      const sandbox = await admit(tool, args as Args, context);
      signal?.throwIfAborted();
      const run = async () => tool.run(args as Args, { ...context, sandbox });
      const result = await (name === 'bash' && scope.asker?.shell ? scope.asker.shell(run, signal) : run());
      if (typeof result === 'string') return { content: [{ type: 'text', text: result }], details: undefined };
      const picture = result.image ? [await safeImage(result.image)] : [];
      // Providers refuse an empty text block.
      return {
        content: [{ type: 'text', text: result.text || mt('（空）', '(empty)') }, ...picture],
        details: result.details,
        isError: result.isError,
      };
    },
  };
}
