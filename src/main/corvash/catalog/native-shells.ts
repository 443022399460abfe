// The two shells that speak a protocol of their own.
import type { OptDescriptor, ShellCaps } from '@lumivane/core/channels';
import { NOT_YET, type ShellMeta } from './meta.ts';
import { builtinCompat } from './versions.ts';

/**
 * Only `control`, `group` and `scope` become optional; what else a descriptor requires must still
 * be given.
 */
type Control = Omit<OptDescriptor, 'control' | 'group' | 'scope'> & Partial<OptDescriptor>;

/**
 * The defaults come first, so what the caller names wins. `planRun` has no choices and becomes a
 * `switch`, but its own `group` replaces `main`.
 */
const option = (control: Control): OptDescriptor => ({
  ...{ control: control.choices ? 'select' : 'switch', group: 'main', scope: 'turn' },
  ...control,
});

/**
 * `{ auto: '自动', none: '关' }` becomes two choices with the values `auto` and `none`, in the order
 * written. Keys that look like whole numbers would move to the front, as in any JavaScript object.
 */
const among = (labels: Record<string, string>) => ({
  inherit: '默认',
  choices: Object.entries(labels).map(([value, label]) => ({ value, label })),
});

/**
 * Both labels passed in are among `PROPER_NOUNS` in meta.ts, which `metaTexts` leaves out. Another
 * label would need an English entry, or the dictionary test fails.
 */
const ultra = (label: string) =>
  option({
    key: 'ultra',
    label,
    note: 'token 用量成倍',
    icon: 'gauge',
    needs: { flag: 'ultra', unmet: 'disable' },
    resetOnModel: true,
  });
/**
 * This object and `planRun` are shared by both shells, so an edit shows up in both.
 */
const summary = option({ key: 'summary', label: '推理摘要', icon: 'scroll', ...among({ auto: '自动', none: '关' }) });
const planRun = option({ key: 'planRun', label: '批准方案后自动执行', icon: 'sparkles', group: 'advanced' });

/**
 * What differs between the two shells, such as `resume`, `plan` and `approval`, is left for each
 * to add. What neither names keeps the value from `NOT_YET`.
 */
const NATIVE_CAPS = {
  ...NOT_YET,
  ...{ fork: 'native', rollback: 'native', injectHistory: 'native', readHistory: 'file', mcp: 'config' },
  ...{ compact: true, toolResult: 'diff', reasoning: 'summary', steer: 'native', images: true },
} as const satisfies Partial<ShellCaps>;

function updatesOf(npm: string, brew: string) {
  const newest = `${npm}@latest`;
  return {
    update: { npm: `npm install -g ${newest}`, bun: `bun add -g ${newest}` },
    oneClick: {
      npm: { tool: 'npm', args: ['install', '-g', newest], latest: { npm } },
      brew: { tool: 'brew', args: ['upgrade', brew], latest: { brew } },
      bun: { tool: 'bun', args: ['add', '-g', newest], latest: { npm } },
    } satisfies ShellMeta['oneClick'],
  };
}

/**
 * Used for the npm and bun updates and also for the native build, which updates itself but has its
 * newest version looked up on npm.
 */
const CLAUDE_PACKAGE = '@anthropic-ai/claude-code';
const claudeUpdates = updatesOf(CLAUDE_PACKAGE, 'claude-code');

/**
 * The only shell here or in acp-shells.ts with `plainChoice: true`, so the list in `trust.files`
 * has to name whatever makes the project's configuration matter. The `..` in the second `winShim`
 * path climbs out of the launcher's folder. `fallback` repeats the native command for install
 * methods without a line of their own.
 */
export const CLAUDE: ShellMeta = {
  id: 'claude',
  name: 'Claude Code',
  order: 0,
  bin: 'claude',
  overrideEnv: 'KQ_CORVASH_CLAUDE',
  winShim: [
    ['node_modules', '@anthropic-ai', 'claude-code', 'bin', 'claude.exe'],
    ['..', 'Packages', 'Anthropic.ClaudeCode_Microsoft.Winget.Source_8wekyb3d8bbwe', 'claude.exe'],
  ],
  compat: builtinCompat('claude'),
  update: {
    ...claudeUpdates.update,
    brew: 'brew upgrade claude-code',
    native: 'claude update',
    winget: 'winget upgrade Anthropic.ClaudeCode',
    fallback: 'claude update',
  },
  // WinGet asks the user to accept an agreement, so it has no entry.
  oneClick: {
    ...claudeUpdates.oneClick,
    native: { tool: 'self', name: 'claude', args: ['update'], latest: { npm: CLAUDE_PACKAGE } },
  },
  trust: {
    files: [
      ...['.claude/settings.json', '.claude/settings.local.json', '.mcp.json'],
      // Their own commands and hooks run without our being asked.
      ...['.claude/commands', '.claude/agents', '.claude/skills', '.claude/hooks'],
    ],
    plainChoice: true,
  },
  compactCommand: '/compact',
  mcpAsked: 'shell',
  caps: {
    ...NATIVE_CAPS,
    ...{ askUser: 'tool', commands: 'files', atFiles: 'native', resume: 'cli-flag', interrupt: 'signal' },
    ...{ plan: 'card', approval: 'http-hook', subagents: true },
  },
  supports: {},
  customModels: true,
  mark: 'spark',
  configEnv: 'CLAUDE_CONFIG_DIR',
  loginCommand: 'claude auth login',
  opts: [
    option({
      ...{ key: 'speed', label: '快速模式', note: '最高 2.5 倍速度 · 按用量额度另付', icon: 'zap' },
      ...{ needs: { flag: 'fast', unmet: 'hide' }, resetOnModel: true, on: 'fast' },
    }),
    ultra('Ultracode'),
    summary,
    option({
      ...{ key: 'style', label: '输出风格', icon: 'text', group: 'advanced' },
      ...among({ Explanatory: 'Explanatory', Learning: 'Learning' }),
    }),
    option({
      key: 'fallback',
      label: '备用模型',
      icon: 'shield',
      group: 'advanced',
      inherit: '不设备用',
      choices: 'otherModels',
    }),
    planRun,
  ],
  effort: { ultra: 'extra', topCost: { note: '最高档 3.5× 或更多用量', label: '最高档：3.5× 或更多用量' } },
};

/**
 * Its npm line also becomes the `fallback` in `CODEX`.
 */
const codexUpdates = updatesOf('@openai/codex', 'codex');

/** The platform's package lies inside the main one or beside it, and has renamed its folder from `codex` to `bin`. */
const codexShims = ['bin', 'codex'].flatMap((folder) =>
  Object.entries({ x64: 'x86_64', arm64: 'aarch64' }).flatMap(([arch, cpu]) => {
    const own = [
      'node_modules',
      '@openai',
      `codex-win32-${arch}`,
      'vendor',
      `${cpu}-pc-windows-msvc`,
      folder,
      'codex.exe',
    ];
    // Two folder names, two processors and two places make eight candidates. Those with `bin` come
    // before those with `codex`, and the nested place before the one beside it.
    return [['node_modules', '@openai', 'codex', ...own], own];
  }),
);

/**
 * `speed` names `modelServiceTiers` where other options list their choices, so `metaTexts` finds
 * no labels there to check. The options with `scope: 'thread'` override the `turn` that `option`
 * would set.
 */
export const CODEX: ShellMeta = {
  id: 'codex',
  name: 'Codex',
  order: 1,
  bin: 'codex',
  overrideEnv: 'KQ_CORVASH_CODEX',
  winShim: codexShims,
  compat: builtinCompat('codex'),
  update: { ...codexUpdates.update, brew: 'brew upgrade --cask codex', fallback: codexUpdates.update.npm },
  oneClick: codexUpdates.oneClick,
  trust: { files: ['.codex'], plainChoice: false },
  mcpAsked: 'shell',
  caps: {
    ...NATIVE_CAPS,
    ...{ askUser: 'elicitation', goal: true, commands: 'rpc', resume: 'rpc-thread', interrupt: 'graceful' },
    ...{ plan: 'gate', approval: 'jsonrpc-request', subagents: false },
  },
  supports: {},
  mark: 'knot',
  configEnv: 'CODEX_HOME',
  loginCommand: 'codex login',
  opts: [
    option({
      ...{ key: 'speed', label: '速度', icon: 'zap', inherit: '标准', choices: 'modelServiceTiers' },
      ...{ needs: { flag: 'serviceTiers', unmet: 'disable' }, resetOnModel: true },
    }),
    ultra('Ultra'),
    summary,
    option({
      key: 'web',
      label: '联网搜索',
      icon: 'globe',
      scope: 'thread',
      ...among({ off: '关', cached: '缓存', live: '实时' }),
    }),
    option({
      ...{ key: 'verbosity', label: '输出详细度', icon: 'text', group: 'advanced', scope: 'thread' },
      ...among({ low: '简洁', medium: '适中', high: '详尽' }),
    }),
    planRun,
  ],
  effort: { ultra: 'replaces' },
};
