import type { ApprovalCard, BotRun, OutboundDraft } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  approvalDetail,
  cardListText,
  messageFieldPaths,
  type PermAction,
  recipientValues,
} from '../../guard/index.ts';
import { grantFor, type Roots } from '../rules/index.ts';
import { readOutside } from '../taint/index.ts';
import { approvalTarget } from './target.ts';
import { approvalTitle } from './titles.ts';

type Args = Record<string, unknown>;

const textOf = (value: unknown): string | undefined => {
  try {
    return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
  } catch {
    return undefined;
  }
};

const RIGHTS: Record<string, () => string> = {
  read: () => tx('只读：看文件和 git 的改动，不能改，也不能运行命令'),
  edit: () => tx('改文件：不能运行命令，也不能提交'),
  full: () => tx('改文件和运行命令：照你在 Zarize 的权限设置来问你'),
};

/** Each argument in a line of its own, or more. */
export const argumentLines = (args: Args): string[] =>
  Object.entries(args).map(([name, value]) => `${name}: ${textOf(value) ?? ''}`);

function delegationDetail({ project, rights, task, ...others }: Args): string {
  const path = String(project);
  return [
    rights === undefined
      ? tx('项目：{path}', { path })
      : tx('项目：{path}\n权限：{rights}', { path, rights: RIGHTS[String(rights)]?.() ?? String(rights) }),
    ...argumentLines(others),
    '',
    String(task ?? ''),
  ].join('\n');
}

/** The steps as a person reads them. Texts that their lines cut short follow whole. */
function stepsDetail({ command, app, words, steps = [] }: NonNullable<PermAction['target']>, given: unknown): string {
  const lines = steps.map((line, index) => {
    const { text, value } = Object((given as unknown[])[index]) as Args;
    const whole = textOf(text ?? value) ?? '';
    return `${index + 1}. ${line}${line.includes(whole) ? '' : `\n${whole}`}`;
  });
  return [command, app, words && `${words}\n`, ...lines].filter(Boolean).join('\n');
}

/** Everything that the owner must see to judge a call: what it is about, then each argument that isn't there already. */
export function callDetail({ tool, effect, about, target = {} }: PermAction, args: Args): string {
  if (tool === 'bot_create') {
    const duties = typeof args.instructions === 'string' && args.instructions.trim();
    return [duties || tx('（没有写职责说明）'), typeof args.label === 'string' && args.label]
      .filter(Boolean)
      .join('\n');
  }
  if (['desktop_act', 'phone_act'].includes(tool) && target.steps && Array.isArray(args.steps))
    return [stepsDetail(target, args.steps), about].filter(Boolean).join('\n');
  if (tool === 'zarize_start') return delegationDetail(args);
  if (tool === 'zarize_control' && effect === 'delegate') {
    const { message: task, ...others } = args;
    return delegationDetail({ ...others, project: target.path, task });
  }
  const { command, url, host, element, app, path, set, setName, to, mcp } = target;
  const lines = [
    command,
    url,
    // Letters of other alphabets can pass for those of a site that the owner knows.
    url && host && !url.toLowerCase().includes(host) ? host : undefined,
    element ?? app,
    path,
    setName ?? set,
    to?.join(', '),
    mcp && `${mcp.server} · ${mcp.tool}`,
  ];
  const shown = lines.filter((line): line is string => Boolean(line));
  const given = Object.entries(args).flatMap(([name, value]) => {
    // Only the bot knows what the number stands for.
    if (name === 'ref' && element && tool.startsWith('browser_')) return [];
    const text = textOf(value);
    return text === undefined || shown.includes(text) ? [] : `${name}: ${text}`;
  });
  return [...shown, ...(about ? [about] : []), ...given].join('\n');
}

const isCardTree = (cards: unknown): boolean =>
  Array.isArray(cards) && cards.every((card) => isRecord(card) && (!('children' in card) || isCardTree(card.children)));

/** All of a call in words, where `callDetail` gives what only programs read well. Undefined for the other calls. */
export function readableDetail(action: PermAction, args: Args): string | undefined {
  const { tool, target = {} } = action;
  if (tool === 'app_add_cards' && isCardTree(args.cards)) {
    const { cards, ...place } = args;
    return [callDetail(action, place), cardListText(cards)].filter(Boolean).join('\n\n');
  }
  if (action.effect === 'memory_write' && action.about) return action.about;
  const { text, submit = false, append = false, ref, ...others } = args;
  if (tool !== 'browser_type' || typeof text !== 'string') return undefined;
  if (typeof submit !== 'boolean' || typeof append !== 'boolean' || !target.element) return undefined;
  return [approvalDetail(tool, args, action)?.detail, ...argumentLines(others)].join('\n');
}

export interface CardOptions {
  choices?: ApprovalCard['choices'];
  tags?: string[];
  expiresAt?: number;
  /** The rule that made the bot ask. */
  ruleId?: string;
  title?: string;
  detail?: string;
  roots?: Roots;
  newId(): string;
}

/** The words of a rule that "always" adds. */
export const ruleText = (action: PermAction): string => {
  const target = approvalTarget(action);
  return target === action.tool
    ? approvalTitle(action)
    : tx('{name}：{value}', { name: approvalTitle(action), value: target });
};

export function approvalCard(
  run: Pick<BotRun, 'id' | 'origin'>,
  callId: string,
  action: PermAction,
  args: Args,
  options: CardOptions,
): ApprovalCard {
  const { choices = ['once', 'deny'], tags, expiresAt, ruleId, roots = { own: '', windows: false }, newId } = options;
  const match = choices.includes('always') ? grantFor(action, run.origin, roots) : null;
  const warning =
    action.effect === 'exec_unsandboxed' && !action.tool.startsWith('desktop_')
      ? `\n\n${tx('在沙箱外运行，文件夹是 Bot 能改的：里面的配置和脚本也会照着执行')}`
      : '';
  const words = options.detail ?? readableDetail(action, args);
  return {
    kind: 'approval',
    id: `c${newId()}`,
    runId: run.id,
    callId,
    title: options.title ?? approvalTitle(action),
    ...(tags && { tags }),
    detail: (words ?? callDetail(action, args)) + warning,
    ...(words !== undefined && { raw: textOf(args) }),
    choices,
    status: 'pending',
    ...(expiresAt !== undefined && { expiresAt }),
    ...(ruleId && { ruleId }),
    ...(match && { rule: { text: ruleText(action), match } }),
  };
}

const valueAt = (args: Args, path: string): unknown =>
  path.split('.').reduce<unknown>((value, key) => (value as Args | undefined)?.[key], args);

/** A message as the owner reads it before it is sent. Null for what no MCP server sends. */
export function outboundDraft(
  run: Pick<BotRun, 'id' | 'botId' | 'chatId' | 'taint'>,
  callId: string,
  { target = {} }: PermAction,
  given: Args,
): OutboundDraft | null {
  const { mcp, to = [] } = target;
  if (!mcp) return null;
  const args = structuredClone(given);
  const fields = messageFieldPaths(args);
  const read = (path: string | undefined) => (path === undefined ? undefined : textOf(valueAt(args, path)));
  const subject = read(fields.subject);
  return {
    botId: run.botId,
    chatId: run.chatId,
    runId: run.id,
    callId,
    channel: mcp.server,
    server: mcp.server,
    tool: mcp.tool,
    args,
    fields,
    to: fields.to === undefined ? to : recipientValues(valueAt(args, fields.to)),
    ...(subject !== undefined && { subject }),
    // A message whose text can't be found by name is shown with all that is sent.
    body: read(fields.body) ?? textOf(args) ?? '',
    ...(readOutside(run.taint) && { tags: ['after-web'] }),
  };
}
