// All that differs between the agents that speak the Agent Client Protocol.
import type { KvLogin, ShellId, ShellInfo, ShellModel, TierMap } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { runProgram } from '../queries/index.ts';

export interface AcpDialect {
  name: string;
  /** What its help must say, where another program may bear the same name. */
  helpIdentity?: RegExp;
  /** Called after every handshake; it relies on the agent's own stored login. */
  cachedAuthMethod?: string;
  /** `env` is the child's whole environment. */
  authState?(path: string, env: NodeJS.ProcessEnv): Promise<KvLogin['state']>;
  /** The mode for every level but `plan`, whatever modes the session lists. */
  defaultMode?: string;
  /** Unless its session shows modes after all, it runs only at full access. */
  noModeSelection?: boolean;
  /** Optional flags. One that its help does not mention is never passed. */
  knownFlags: string[];
  /** Passed at every level but full access. */
  sandboxFlag?: string;
  /** Those that a session without a message is started with. */
  probeFlags: string[];
  /** The variable with the user's own key, which reaches the agent in no other way. */
  apiKeyEnv?: string;
  /** Which ways to authenticate take a key, and which sign in to an account: that is never done for the user. */
  apiKeyMethod: RegExp;
  accountMethod: RegExp;
  authText(): string;
  exitedText(): string;
  planFailText(): string;
  modeFailText(): string;
  refusalText(): string;
  tiers(models: ShellModel[]): TierMap;
}

export interface AcpSpec {
  id: ShellId;
  args: string[];
  helpArgs: string[];
  /** Never a token. */
  env?: Record<string, string>;
  dialect: AcpDialect;
}

const standardSpec = (
  id: ShellId,
  name: string,
  dialect: Partial<AcpDialect> & Pick<AcpDialect, 'authText'>,
): AcpSpec => ({
  id,
  args: ['acp'],
  helpArgs: ['acp', '--help'],
  dialect: {
    name,
    knownFlags: [],
    probeFlags: [],
    apiKeyMethod: /api[-_ ]?key/i,
    accountMethod: /login/i,
    exitedText: () => tx('{name} 意外退出', { name }),
    planFailText: () => tx('{name} 无法进入计划模式', { name }),
    modeFailText: () => tx('{name} 无法确认审批模式', { name }),
    refusalText: () => tx('{name} 拒绝了这个请求', { name }),
    tiers: (models) => ({ small: models.find((model) => /flash/i.test(model.id))?.id, medium: 'default' }),
    ...dialect,
  },
});

function acpDefaultTiers(models: ShellModel[]): TierMap {
  const textOf = ({ id, name }: ShellModel) => `${id} ${name}`;
  const candidates = models.filter((model) => model.id !== 'default' && !/orchestrat/i.test(textOf(model)));
  const pick = (pattern: RegExp) => candidates.find((model) => pattern.test(textOf(model)))?.id;
  return {
    small: pick(/hydrogen/i) ?? pick(/flash/i),
    medium: 'default',
    large: pick(/sonnet/i) ?? pick(/\bpro\b|carbon/i),
    max: pick(/opus/i),
  };
}

export const AGY_SPEC = standardSpec('antigravity', 'Antigravity', {
  knownFlags: ['--sandbox', '--disable-telemetry'],
  sandboxFlag: '--sandbox',
  probeFlags: ['--disable-telemetry'],
  apiKeyEnv: 'GEMINI_API_KEY',
  apiKeyMethod: /api[-_ ]?key|gemini/i,
  accountMethod: /oauth|login|personal|account/i,
  authText: () =>
    tx(
      'Antigravity 还没有登录。请在你自己的终端里运行 agy 登录一次，或设置你自己的 GEMINI_API_KEY 环境变量后重启 Lumivane',
    ),
  exitedText: () => tx('Antigravity 意外退出了'),
  planFailText: () => tx('没能把 Antigravity 切到计划模式，为了安全这一轮没有执行'),
  modeFailText: () => tx('没能把 Antigravity 切到需要确认的模式，为了安全这一轮没有执行'),
  tiers: acpDefaultTiers,
});

export const DEEPSEEK_SPEC = standardSpec('deepseek', 'DeepSeek Harness', {
  noModeSelection: true,
  authText: () => tx('请在 DeepSeek Harness 的模型设置中配置当前路由的 API Key'),
});

async function cursorAuthState(path: string, env: NodeJS.ProcessEnv): Promise<KvLogin['state']> {
  if (env.CURSOR_API_KEY || env.CURSOR_AUTH_TOKEN) return 'in';
  const { stdout } = await runProgram(path, ['status', '--format', 'json'], { env, timeout: 5000 });
  const { isAuthenticated } = Object(parseJson(stdout));
  if (typeof isAuthenticated !== 'boolean') return 'unknown';
  return isAuthenticated ? 'in' : 'out';
}

export const CURSOR_SPEC: AcpSpec = {
  ...standardSpec('cursor', 'Cursor', {
    helpIdentity: /cursor agent/i,
    cachedAuthMethod: 'cursor_login',
    authState: cursorAuthState,
    defaultMode: 'agent',
    authText: () => tx('请先在终端登录 Cursor Agent，再重试'),
  }),
  env: { NO_OPEN_BROWSER: '1' },
};

/** The optional flags that the installed program's help has mentioned. */
export const flagsOf = ({ extra }: ShellInfo): string[] => (Array.isArray(extra?.flags) ? extra.flags : []);

export function acpArgs({ args, dialect: { sandboxFlag } }: AcpSpec, bypass: boolean, flags: string[]): string[] {
  return sandboxFlag && flags.includes(sandboxFlag) && !bypass ? [...args, sandboxFlag] : args;
}
