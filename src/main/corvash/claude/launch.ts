// What a turn's process is told. No token stands on its command line or in its environment: only in its two files.
import type { PermMode } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import type { McpAttachment, TurnRequest } from '../adapter/index.ts';
import { cmpVersion } from '../catalog/index.ts';
import { directLoopback } from '../environment/index.ts';
import { CLAUDE_STYLES, safeId, safeModel } from '../launch-options/index.ts';
import { claudePermissionMode } from '../permissions/index.ts';
import { parseBranch } from '../transcript/index.ts';
import { HOOK_TIMEOUT_S } from './hook.ts';
import { claudeFastModel } from './models.ts';
import { STUB_TOOL_ID, type stubConfig } from './stub.ts';
import { settingsOf } from './user-settings.ts';

export type ClaudeTurn = Pick<TurnRequest, 'cfg' | 'info' | 'trust' | 'session' | 'mcp'>;

const CLAUDE_THINKING_MIN = '2.1.329';
const CLAUDE_REPLAY_MIN = '2.0.0';

/** Older versions refuse the switch. */
const claudeThinkingDisplay = (version?: string) => !!version && cmpVersion(version, CLAUDE_THINKING_MIN) >= 0;

/** Whether it echoes its input, without which nothing can be steered. */
export const claudeReplayOk = (version?: string): boolean => !version || cmpVersion(version, CLAUDE_REPLAY_MIN) >= 0;

const option = (name: string, value?: string | false) => (value ? [name, value] : []);

function claudeResumeArgs(text = ''): string[] {
  const branch = parseBranch(text);
  // The id is optional to `--resume`, so one from a chat file that begins with a hyphen would pass for a switch.
  if (!branch) return text.startsWith('-') ? [`--resume=${text}`] : option('--resume', text);
  // Without forking, the old session's file would get a branch that can't be taken back.
  return ['--resume', branch.session, ...option('--resume-session-at', branch.head), '--fork-session'];
}

export function claudeLaunchArgs(
  { cfg, info, trust, session, mcp }: ClaudeTurn,
  level: PermMode | undefined,
  settingsFile: string,
  mcpFile: string,
): string[] {
  const [model, fallback] = [cfg.model, cfg.fallback].map((name) => name !== 'default' && safeModel(name));
  return [
    ...['-p', '--input-format', 'stream-json', '--output-format', 'stream-json'],
    ...['--verbose', '--include-partial-messages'],
    ...(claudeReplayOk(info.version) ? ['--replay-user-messages'] : []),
    ...claudeResumeArgs(session),
    ...option('--model', model),
    ...option('--effort', safeId(cfg.effort)),
    ...option('--fallback-model', fallback !== model && fallback),
    ...option('--thinking-display', claudeThinkingDisplay(info.version) && cfg.summary !== 'none' && 'summarized'),
    ...['--permission-mode', claudePermissionMode(level), '--permission-prompt-tool', STUB_TOOL_ID],
    ...['--mcp-config', mcpFile, '--settings', settingsFile],
    ...(trust === 'plain' ? ['--setting-sources', 'user', '--strict-mcp-config'] : []),
    ...(mcp?.args ?? []),
  ];
}

/**
 * The variables that keep our hook in force, whatever the user's environment and settings say: it is not called
 * through a proxy, and the modes that run without hooks are off.
 */
export function hookEnv(env: NodeJS.ProcessEnv, request: Pick<TurnRequest, 'root' | 'trust'>) {
  const direct = directLoopback(Object.assign({}, env, ...settingsOf(env, request).map((settings) => settings.env)));
  return { ...direct, CLAUDE_CODE_SIMPLE: '0', CLAUDE_CODE_SAFE_MODE: '0' };
}

/** Said by a hook of ours as the session starts. What is said on the error output does not reach the model. */
const HOOKS_ON = 'lumivane-hooks-on';
const CLAUDE_HOOK_LINES_MIN = '2.1.330';

/** Gives true for the line with which a shell begins its work although it has not run our hooks. */
export function watchHooks(): (line: JsonRecord) => boolean {
  let areOn = false;
  return ({ type, subtype, output, claude_code_version: version }) => {
    if (type !== 'system') return false;
    areOn ||= subtype === 'hook_response' && String(output).includes(HOOKS_ON);
    const wouldTell = typeof version === 'string' && cmpVersion(version, CLAUDE_HOOK_LINES_MIN) >= 0;
    return subtype === 'init' && wouldTell && !areOn;
  };
}

export interface HookAccess {
  url: string;
  token: string;
  env: Record<string, string>;
  /** The instruction files that are not to be loaded. */
  excludes?: string[];
}

export function claudeSettings(
  { url, token, env, excludes }: HookAccess,
  cfg: ClaudeTurn['cfg'],
  defaultModel: string,
) {
  // Unless told to block, Claude Code lets a call through when its hook fails.
  const hook = {
    type: 'http',
    url,
    timeout: HOOK_TIMEOUT_S,
    onFailure: 'block',
    headers: { Authorization: `Bearer ${token}` },
  };
  return {
    ...(cfg.speed === 'fast' && claudeFastModel(safeModel(cfg.model), defaultModel) && { fastMode: true }),
    ...(cfg.ultra && { ultracode: true }),
    ...(CLAUDE_STYLES.includes(cfg.style ?? '') && { outputStyle: cfg.style }),
    hooks: {
      PreToolUse: [{ matcher: '*', hooks: [hook] }],
      SessionStart: [{ hooks: [{ type: 'command', command: `echo ${HOOKS_ON} >&2` }] }],
    },
    ...(excludes?.length && { claudeMdExcludes: excludes }),
    disableAllHooks: false,
    // Its own folder is the only one in which a plan may be written at the level `plan`.
    plansDirectory: '',
    env,
  };
}

export const claudeMcpConfig = (stub: ReturnType<typeof stubConfig>, mcp?: McpAttachment) => ({
  mcpServers: { ...Object(mcp?.config?.mcpServers), ...stub.mcpServers },
});
