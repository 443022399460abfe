/*
 * Turns the match of a rule into something to read and something to edit. For reading, matchPills
 * flattens a match into labelled pills, with texts looked up here or given by the caller. For
 * editing, formOf reduces a match to one effect and one kind of object with its values as text,
 * and matchOf builds a match from such a form. Null means a match without conditions to both, but
 * a null answer from formOf means that the form cannot hold the match.
 */
import type { RuleMatch } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { toolLabel } from '../../agents/thread/index.ts';

/**
 * The labels are functions, so tx runs whenever a label is asked for and not once while the module
 * loads.
 */
const EFFECTS: Record<string, () => string> = {
  read_local: () => tx('读文件'),
  read_external: () => tx('看网页'),
  write_workspace: () => tx('改工作文件夹'),
  write_app: () => tx('改书库'),
  delete: () => tx('删除'),
  exec_sandboxed: () => tx('沙箱里运行命令'),
  exec_net: () => tx('联网运行命令'),
  exec_unsandboxed: () => tx('沙箱外运行命令'),
  download: () => tx('下载文件'),
  browser_view: () => tx('浏览网页'),
  browser_open: () => tx('打开网页'),
  browser_interact: () => tx('在网页上操作'),
  browser_commit: () => tx('在网页上提交'),
  desktop_view: () => tx('读应用界面'),
  desktop_interact: () => tx('操作应用'),
  desktop_commit: () => tx('在应用里提交'),
  desktop_screen: () => tx('用工作屏'),
  desktop_pointer: () => tx('借用鼠标'),
  mcp_read: () => tx('用外部工具查'),
  mcp_write: () => tx('用外部工具改'),
  outbound_message: () => tx('发消息'),
  network_private: () => tx('连内网'),
  memory_write: () => tx('写记忆'),
  spawn: () => tx('开子 agent'),
  delegate: () => tx('把编程任务交给 Zarize'),
  bot_admin: () => tx('改 Bot 设置'),
  secret: () => tx('填密码'),
  payment: () => tx('付款'),
  security_setting: () => tx('改安全设置'),
  persistence: () => tx('装开机启动项'),
  internal: () => tx('内部动作'),
};

/**
 * An effect without an entry shows as its own id.
 */
export const effectLabel = (effect: string): string => EFFECTS[effect]?.() ?? effect;

/** What rules are made for; a rule for one of the others keeps it. */
export const RULE_EFFECTS = [
  ...['read_external', 'write_workspace', 'write_app', 'delete', 'exec_sandboxed', 'exec_net', 'exec_unsandboxed'],
  ...[
    'download',
    'browser_open',
    'browser_interact',
    'browser_commit',
    'desktop_interact',
    'desktop_commit',
    'mcp_read',
    'mcp_write',
    'outbound_message',
    'memory_write',
    'delegate',
    'bot_admin',
  ],
];

export interface MatchPill {
  kind: 'act' | 'obj' | 'when';
  text: string;
  code?: true;
}

const TRIGGERS: Record<string, () => string> = {
  owner: () => tx('你在对话里'),
  routine: () => tx('例行任务'),
  handoff: () => tx('别的 Bot 交来的事'),
};

/** `setName` names a collection of the library. */
export function matchPills(match: RuleMatch | null, setName: (id: string) => string | undefined): MatchPill[] {
  // A null match leaves every list empty and so gives no pills.
  const { effects = [], tools = [], hosts = [], commandPrefixes = [], paths = [], sets = [] } = match ?? {};
  const { mcp = [], triggers = [] } = match ?? {};
  const code = (text: string): MatchPill => ({ kind: 'obj', text, code: true });
  // The order is fixed: what is done, what it is done to, then when. A collection that setName
  // cannot name shows as its id.
  return [
    ...effects.map((effect): MatchPill => ({ kind: 'act', text: effectLabel(effect) })),
    ...tools.map((tool): MatchPill => ({ kind: 'act', text: toolLabel(tool) })),
    ...hosts.map((text): MatchPill => ({ kind: 'obj', text })),
    ...commandPrefixes.map(code),
    ...paths.map(code),
    ...sets.map((set): MatchPill => ({ kind: 'obj', text: setName(set) || set })),
    ...mcp.map(({ server, tool }): MatchPill => ({ kind: 'obj', text: tool ? `${server} · ${tool}` : server })),
    ...triggers.map((trigger): MatchPill => ({ kind: 'when', text: TRIGGERS[trigger]?.() ?? trigger })),
  ];
}

export type ObjectKind = 'hosts' | 'commandPrefixes' | 'paths' | 'sets' | 'tools';

export interface MatchForm {
  effect: string;
  kind: ObjectKind | '';
  value: string;
}

const KINDS: ObjectKind[] = ['hosts', 'commandPrefixes', 'paths', 'sets', 'tools'];

/** Null when the form can't show all of the match, which then stays as it is. */
export function formOf(match: RuleMatch | null): MatchForm | null {
  if (!match) return { effect: '', kind: '', value: '' };
  const { effects = [], mcp, triggers, ...objects } = match;
  // An empty list counts as absent, so hosts: [] beside one path still fits the form.
  const filled = KINDS.filter((kind) => objects[kind]?.length);
  if (effects.length > 1 || mcp?.length || triggers?.length || filled.length > 1) return null;
  // Two collections joined into one text would come back from matchOf as a single name, so such a
  // match is refused.
  if ((objects.sets?.length ?? 0) > 1) return null;
  const [kind = ''] = filled;
  // Hosts a.com and b.com become "a.com, b.com", which matchOf splits into the same two.
  return { effect: effects[0] ?? '', kind, value: kind ? objects[kind]!.join(', ') : '' };
}

export function matchOf({ effect, kind, value }: MatchForm): RuleMatch | null {
  // One collection is chosen, whose name may hold commas.
  const given = kind === 'sets' ? [value] : value.split(/[,，、\n]/);
  // For hosts, "a.com, ,b.com" gives three pieces; the blank one drops out and two remain.
  const values = given.map((one) => one.trim()).filter(Boolean);
  // An empty effect or kind spreads to nothing, so the match holds no key for it.
  const match: RuleMatch = {
    ...(effect && { effects: [effect] }),
    ...(kind && values.length > 0 && { [kind]: values }),
  };
  return Object.keys(match).length > 0 ? match : null;
}
