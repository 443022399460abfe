// Server entries as other programs write them.
import { createRequire } from 'node:module';
import { isAbsolute } from 'node:path';
import type { ServerRecord } from '@lumivane/core/channels';
import { isRecord, type JsonRecord, listOf, recordOf } from '@lumivane/core/formats';

export type Environment = Record<string, string | undefined>;

/** Such a value would overflow the stack of whatever walks it. */
export const isTooDeep = (value: unknown, levels = 100): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((each) => isTooDeep(each, levels - 1)));

const isText = (value: unknown): value is string => typeof value === 'string';
const textOf = (value: unknown) => (isText(value) && value ? value : undefined);

/** Hand-written JSON often has a port as a number. */
const isScalar = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);

const textMap = (value: unknown, counts: (value: unknown) => boolean): Record<string, string> =>
  Object.fromEntries(
    Object.entries(recordOf(value)).flatMap(([key, each]) => (counts(each) ? [[key, String(each)]] : [])),
  );

/** An entry of `.mcp.json` and its like; nothing for one that is not recognised. */
export function fromJson(value: unknown): ServerRecord | undefined {
  const entry = recordOf(value);
  const [url, command, { type }] = [textOf(entry.url), textOf(entry.command), entry];
  const map = (given: unknown) => (isRecord(given) ? textMap(given, isScalar) : undefined);
  if (url && (!command || type === 'http' || type === 'sse' || type === 'streamable-http')) {
    return { url, type: type === 'sse' ? 'sse' : 'http', headers: map(entry.headers) };
  }
  if (!command || (type != null && type !== 'stdio')) return undefined;
  const args = Array.isArray(entry.args) ? entry.args.filter(isScalar).map(String) : undefined;
  return { command, args, env: map(entry.env), cwd: textOf(entry.cwd) };
}

function fromCodex(table: JsonRecord, environment: Environment): ServerRecord | undefined {
  const [command, url, cwd] = [table.command, table.url, table.cwd].map(textOf);
  if (command) {
    // It would be relative to a folder that only Codex knows.
    if (command.includes('/') && !isAbsolute(command) && !cwd) return undefined;
    const env = textMap(table.env, isText);
    for (const name of listOf(table.env_vars).filter(isText)) {
      if (isText(environment[name])) env[name] = environment[name];
    }
    return { command, args: listOf(table.args).filter(isText), env, cwd };
  }
  if (!url) return undefined;
  const token = textOf(environment[textOf(table.bearer_token_env_var) ?? '']);
  const headers = textMap(table.http_headers, isText);
  return { url, type: 'http', headers: token ? withBearer(headers, token) : headers };
}

/** Header names ignore case: two spellings would be sent as one joined value. */
export const withBearer = (headers: Record<string, string> | undefined, token: string): Record<string, string> => ({
  ...Object.fromEntries(Object.entries(headers ?? {}).filter(([name]) => name.toLowerCase() !== 'authorization')),
  Authorization: `Bearer ${token}`,
});

export function codexServers(toml: string, environment: Environment): [string, ServerRecord | undefined][] {
  if (!toml) return [];
  try {
    const { parse }: typeof import('smol-toml') = createRequire(import.meta.url)('smol-toml');
    return Object.entries(recordOf(parse(toml).mcp_servers))
      .filter(([, table]) => recordOf(table).enabled !== false)
      .map(([name, table]) => [name, fromCodex(recordOf(table), environment)]);
  } catch {
    return [];
  }
}

/** Fills in `${NAME}` and `${NAME:-fallback}`, at any depth. */
export function expand(value: unknown, environment: Environment): unknown {
  if (Array.isArray(value)) return value.map((each) => expand(each, environment));
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, expand(each, environment)]));
  }
  if (!isText(value)) return value;
  return value.replace(/\$\{(\w+)(?::-([^}]*))?\}/g, (_, name: string, fallback = '') =>
    isText(environment[name]) ? environment[name] : fallback,
  );
}

export const describeDef = ({ url, command, args }: ServerRecord): string =>
  url || [command, ...listOf(args)].join(' ');

/** All that an entry would run or send, a line each. Nothing in it can hide a part, or push one out of sight. */
export function describeWhole(value: unknown): string {
  const { url, command, args, cwd, env, headers } = recordOf(value);
  const pairs = (label: string, map: unknown, sign: string) =>
    Object.entries(textMap(map, isScalar)).map(([name, each]) => `${label}: ${name}${sign}${each}`);
  return [
    textOf(command) && [command, ...listOf(args).filter(isScalar)].join(' '),
    textOf(url),
    textOf(cwd) && `cwd: ${cwd}`,
    ...pairs('env', env, '='),
    ...pairs('header', headers, ': '),
  ]
    .flatMap((line) => line?.replace(/[\p{Cc}\p{Cf}]/gu, (char) => `\\u{${char.codePointAt(0)?.toString(16)}}`) ?? [])
    .map((line) => line.replace(/[\s\p{Default_Ignorable_Code_Point}\u2800]{2,}/gu, ' '))
    .join('\n');
}
