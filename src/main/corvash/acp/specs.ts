// All that differs between the agents that speak the Agent Client Protocol.
import type { KvLogin, ShellId, ShellModel, TierMap } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { runProgram } from '../queries/index.ts';

export interface AcpDialect {
  /** What its help must say, where another program may bear the same name. */
  helpIdentity?: RegExp;
  /** Called after every handshake; it relies on the agent's own stored login. */
  cachedAuthMethod?: string;
  /** `env` is the child's whole environment. */
  authState?(path: string, env: NodeJS.ProcessEnv): Promise<KvLogin['state']>;
  /** Optional flags. One that its help does not mention is never passed. */
  knownFlags: string[];
  /** Those that a session without a message is started with. */
  probeFlags: string[];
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

const standardSpec = (id: ShellId, dialect?: Partial<AcpDialect>): AcpSpec => ({
  id,
  args: ['acp'],
  helpArgs: ['acp', '--help'],
  dialect: {
    knownFlags: [],
    probeFlags: [],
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

export const AGY_SPEC = standardSpec('antigravity', {
  knownFlags: ['--sandbox', '--disable-telemetry'],
  probeFlags: ['--disable-telemetry'],
  tiers: acpDefaultTiers,
});

export const DEEPSEEK_SPEC = standardSpec('deepseek');

async function cursorAuthState(path: string, env: NodeJS.ProcessEnv): Promise<KvLogin['state']> {
  if (env.CURSOR_API_KEY || env.CURSOR_AUTH_TOKEN) return 'in';
  const { stdout } = await runProgram(path, ['status', '--format', 'json'], { env, timeout: 5000 });
  const { isAuthenticated } = Object(parseJson(stdout));
  if (typeof isAuthenticated !== 'boolean') return 'unknown';
  return isAuthenticated ? 'in' : 'out';
}

export const CURSOR_SPEC: AcpSpec = {
  ...standardSpec('cursor', {
    helpIdentity: /cursor agent/i,
    cachedAuthMethod: 'cursor_login',
    authState: cursorAuthState,
  }),
  env: { NO_OPEN_BROWSER: '1' },
};
