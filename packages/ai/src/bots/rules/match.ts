import { type BotId, isBotId, type RuleMatch } from '@lumivane/core/bots';
import { isPrivateHost, parseShellForGuard } from '../../guard/index.ts';
import { isEffect } from './effects.ts';

export type RuleList = 'ask' | 'allow';

/** What the host knows of when it checks a rule. Without it, ids are taken as they are. */
export interface RuleContext {
  bots?: readonly BotId[];
  sets?: readonly { id: string; name: string }[];
}

const MOST_VALUES = 50;
const ORIGINS: ReadonlySet<unknown> = new Set(['owner', 'routine', 'handoff']);
const HOST = /^(?=.{1,253}$)[\p{L}\p{N}](?:[\p{L}\p{N}.-]*[\p{L}\p{N}])?$/u;
const LONGEST = 300;

const isShort = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= LONGEST && !/[\n\r\0]/.test(value);

type Validator = (value: unknown, list: RuleList, known: RuleContext) => unknown;

/** Each gives the value in its stored form, or nothing. */
const validators: Record<keyof RuleMatch, Validator> = {
  triggers: (value) => (ORIGINS.has(value) ? value : undefined),
  effects: (value) => (isEffect(value) && value !== 'internal' ? value : undefined),
  tools: (value) => (typeof value === 'string' && /^[\w.-]{1,128}$/.test(value) ? value : undefined),
  commandPrefixes(value, list) {
    if (!isShort(value)) return undefined;
    if (list === 'ask') return value.replace(/\s+/g, ' ').trim();
    const { segments, opaque } = parseShellForGuard(value);
    return opaque || segments.length === 0 ? undefined : value.trim();
  },
  hosts(value, list) {
    if (!isShort(value)) return undefined;
    const host = value.trim().toLowerCase().replace(/\.$/, '');
    return HOST.test(host) && (list === 'ask' || !isPrivateHost(host)) ? host : undefined;
  },
  paths(value) {
    if (!isShort(value)) return undefined;
    const path = value
      .trim()
      .replaceAll('\\', '/')
      .replace(/^\.\/(?=.)/, '')
      .replace(/\/$/, '');
    return path === '' || /^(\/|~|[a-z]:)/i.test(path) || path.split('/').includes('..') ? undefined : path;
  },
  sets(value, _, { sets }) {
    if (!isShort(value)) return undefined;
    if (!sets) return value;
    const named = sets.filter(({ name }) => name.trim().toLowerCase() === value.trim().toLowerCase());
    return sets.find(({ id }) => id === value)?.id ?? (named.length === 1 ? named[0]!.id : undefined);
  },
  mcp(value) {
    const { server, tool, ...others } = (value ?? {}) as Record<string, unknown>;
    if (!isShort(server) || (tool !== undefined && !isShort(tool)) || Object.keys(others).length > 0) return undefined;
    return { server, ...(tool !== undefined && { tool }) };
  },
};

const KEYS = Object.keys(validators) as (keyof RuleMatch)[];
/** By one of these a permission says what it is for; effects and triggers alone would cover nearly everything. */
const NARROWING = ['tools', 'commandPrefixes', 'hosts', 'paths', 'sets', 'mcp'] as const;

export const isNarrow = (match: RuleMatch): boolean => NARROWING.some((key) => match[key]?.length);

/** A list of bots, nothing for every bot, or `invalid`. */
export function checkBotList(value: unknown, { bots }: RuleContext = {}): BotId[] | undefined | 'invalid' {
  if (value === undefined || value === null) return undefined;
  if (!Array.isArray(value)) return 'invalid';
  const valid = value.every((id) => isBotId(id) && (!bots || bots.includes(id)));
  if (!valid || value.length > 100) return 'invalid';
  return value.length > 0 ? [...new Set(value as BotId[])] : undefined;
}

const unique = (values: unknown[]) => [...new Map(values.map((value) => [JSON.stringify(value), value])).values()];

/**
 * A rule's structured part in its stored form. In strict mode all of it must be valid; else what is valid stays. Null
 * where nothing does, or where a permission would be too wide.
 */
export function compileRuleMatch(
  raw: unknown,
  list: RuleList,
  known: RuleContext = {},
  strict = list === 'allow',
): { match: RuleMatch; bots?: BotId[] } | null {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return null;
  const given = raw as Record<string, unknown>;
  const keys = new Set<string>([...KEYS, 'bots']);
  let invalid = Object.keys(given).some((key) => !keys.has(key));
  const match: Record<string, unknown[]> = {};
  for (const key of KEYS) {
    const values = given[key] === undefined || given[key] === null ? [] : [given[key]].flat();
    const compiled = values.map((value) => validators[key](value, list, known));
    if (values.length > MOST_VALUES || compiled.includes(undefined)) invalid = true;
    else if (values.length > 0) match[key] = unique(compiled);
  }
  const bots = checkBotList(given.bots, known);
  if (strict && (invalid || bots === 'invalid')) return null;
  if (list === 'allow' && !isNarrow(match)) return null;
  if (invalid && Object.keys(match).length === 0) return null;
  return { match, ...(Array.isArray(bots) && { bots }) };
}
