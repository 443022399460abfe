// Claude Code's status also names the user and the organisation. Only the state and the plan are taken from it.
import type { KvLogin } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import type { LoginCtx } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { runProgram, safePlan } from '../queries/index.ts';
import { userSettings } from './user-settings.ts';

type Login = Omit<KvLogin, 'id'>;

const CLOUD_SWITCHES = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'CLAUDE_CODE_USE_FOUNDRY'];
/** All that is read of the user's variables. None of them can hold a key. */
const GATEWAY_ENV = ['ANTHROPIC_BASE_URL', 'ANTHROPIC_MODEL', 'ANTHROPIC_SMALL_FAST_MODEL', ...CLOUD_SWITCHES];

function textOf(value: unknown): string {
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  return typeof value === 'string' && value.length <= 500 ? value : '';
}

/** The environment wins over the settings file. */
function gatewayEnv(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const inFile = Object(userSettings(env).env);
  return Object.fromEntries(GATEWAY_ENV.map((name) => [name, env[name] || textOf(inFile[name])]));
}

function gatewayOf(values: NodeJS.ProcessEnv): Login | undefined {
  const gateway = URL.parse(values.ANTHROPIC_BASE_URL ?? '')?.hostname;
  if (gateway && !/(?:^|\.)anthropic\.com$/i.test(gateway)) return { state: 'gateway', gateway };
  const isOn = (name: string) => !/^(?:0|false|no|off|)$/i.test(values[name]?.trim() ?? '');
  return CLOUD_SWITCHES.some(isOn) ? { state: 'gateway' } : undefined;
}

function parseClaudeAuth(output: string): Login {
  const { loggedIn = /^[^{]*not logged in/i.test(output) ? false : undefined, ...status } = Object(parseJson(output));
  if (loggedIn !== true) return { state: loggedIn === false ? 'out' : 'unknown' };
  const plan = safePlan(status.subscriptionType) ?? safePlan(status.planTier);
  return { state: 'in', ...(plan && { plan }) };
}

export async function claudeLogin({ info: { id, path }, env, loginPath, timeout = 8000 }: LoginCtx): Promise<KvLogin> {
  const gateway = gatewayOf(gatewayEnv(env));
  if (gateway || !path) return { id, state: 'unknown', ...gateway };
  // Signed out, it exits with 1 and still answers.
  const { stdout } = await runProgram(path, ['auth', 'status'], { env: shellEnv(env, loginPath), timeout });
  return { id, ...parseClaudeAuth(stdout) };
}
