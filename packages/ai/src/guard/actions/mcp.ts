import { hostOfUrl, isPrivateHost } from '../addresses.ts';
import { wordSet } from '../shell/facts.ts';
import {
  type Classification,
  type ClassifyContext,
  hostFields,
  type Input,
  IRREVERSIBLE_SENDING,
  type PermEffect,
} from './action.ts';
import { isRecipientKey, recipientValues } from './message-fields.ts';

export interface McpBinding {
  server: string;
  tool: string;
  /** The server's own hint. */
  readOnly?: boolean;
}

const PAYMENT = wordSet('pay payment payments payout purchase buy checkout charge refund withdraw donate');
const READ = wordSet(
  'get list read search find fetch query view show describe lookup count check status info retrieve',
);
const WRITE = wordSet(`create update delete remove add set write edit put patch insert upload move rename merge close
  archive approve run execute install save clear drop push commit mark modify replace cancel start stop transfer`);
const MESSAGE = wordSet('send reply forward post publish tweet notify invite share broadcast dm');
const ALWAYS_PERSISTENT = wordSet('subscribe autostart autoforward');
const PERSISTENT = wordSet('webhook webhooks cron schedule trigger automation forwarding filter rule');
const SECURITY = wordSet(`password permission permissions role roles token secret secrets credential credentials acl mfa
  2fa grant revoke collaborator`);
const READ_THAT_WRITES = wordSet('sql download export sync script command code next');
const JOINS = wordSet('and or then');
/** Servers that drive a browser or a shell, where looking and acting cannot be told apart by name. */
const WRITING_SERVER = /browser|playwright|puppeteer|shell|terminal|computer/i;

export function effectOf({ server, tool, readOnly }: McpBinding): PermEffect {
  const words = wordsIn(tool)
    .split(' ')
    .flatMap((word) => (word.length > 4 && word.startsWith('un') ? [word, word.slice(2)] : word));
  const has = (...classes: Set<string>[]) => classes.some((members) => words.some((word) => members.has(word)));
  if (has(PAYMENT)) return 'payment';
  const reads = has(READ) && !has(WRITE, MESSAGE, ALWAYS_PERSISTENT, JOINS);
  if (reads)
    return readOnly === false || WRITING_SERVER.test(server) || has(READ_THAT_WRITES) ? 'mcp_write' : 'mcp_read';
  if (has(ALWAYS_PERSISTENT, PERSISTENT)) return 'persistence';
  if (has(SECURITY)) return 'security_setting';
  return has(MESSAGE) ? 'outbound_message' : 'mcp_write';
}

const DELETE = wordSet(`delete remove trash purge expunge erase wipe destroy discard permanent permanently junk spam bin
  deleted papierkorb corbeille papelera cestino lixeira`);
/** Fields that say what is done, or where something is put. */
const DEED = /(^| )(action|operation|op|mode|method|command|verb|(destination|target)( \w+)?) ?$/;

/**
 * What an argument makes of a call whose name says less: `bulk_action` marks mails or deletes them. A permission for the one
 * must not hold for the other.
 */
export function deedIn(input: Input): 'payment' | 'delete' | 'outbound_message' | undefined {
  const words = Object.entries(input).flatMap(([key, value]) => {
    const name = wordsIn(key);
    if (value === true) return name.split(' ');
    return typeof value === 'string' && value.length <= 60 && DEED.test(name) ? wordsIn(value).split(' ') : [];
  });
  const has = (members: Set<string>) => words.some((word) => members.has(word));
  if (has(PAYMENT)) return 'payment';
  if (has(DELETE)) return 'delete';
  return has(MESSAGE) ? 'outbound_message' : undefined;
}

/** Every field at any depth, breadth first. What a list holds goes by the list's name. */
function fieldsOf(input: Input): [string, unknown][] {
  const fields = Object.entries(input);
  for (const [key, value] of fields) {
    if (typeof value !== 'object' || value === null) continue;
    const inner = Array.isArray(value) ? value.map((item): [string, unknown] => [key, item]) : Object.entries(value);
    for (const field of inner) fields.push(field);
  }
  return fields;
}

const ADDRESS_FIELD = /ur[il]s?(?![a-z])|(^| )((perma)?link|href|host(name)?|domain|website)s?$/;
/** A name with a dot, or a number that stands for an address. */
const ADDRESS =
  /^([^\s/@]*@)?([\p{L}\p{N}_-]+(\.[\p{L}\p{N}_-]+)+|localhost|\d{8,}|0x[\da-f]+|\[[\da-f:.]+\])\.?(:\d*)?([/?#]|$)/iu;
/** A name that a network of one's own may know, with its port. */
const LOCAL_ADDRESS = /^[\w-]+:\d{2,5}(\/|$)/;

const wordsIn = (name: string) =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, ' ');

/** All addresses in a field, also those that a server completes. */
function addressesIn(key: string, value: unknown): string[] {
  if (typeof value !== 'string') return [];
  const written = (value.match(/(?:https?|wss?|ftp|file):\/\/[^\s"'<>]*/gi) ?? []).map((url) =>
    url.replace(/[.,;:!?)\]]+$/, ''),
  );
  const name = wordsIn(key);
  // A server takes such a field whole, also with what ends an address in a text.
  if (written.length > 0 && ADDRESS_FIELD.test(name) && URL.canParse(value))
    return /\s/.test(value.trim()) ? [...written, value] : [value];
  if (written.length > 0 || !ADDRESS_FIELD.test(name) || /^\s*(mailto|data|tel):/i.test(value)) return written;
  // As programs read it that fetch it.
  const text = value
    .replace(/[\t\r\n]/g, '')
    .trim()
    .replace(/[\u3002\uff0e\uff61]/g, '.')
    .replace(/^(https?:)?[/\\]{2,}|^https?:[/\\]?/i, '');
  const isNumber = /^\d+$/.test(text) && /link/.test(name);
  const isBare = !isNumber && (ADDRESS.test(text) || (!/uri|link/.test(name) && LOCAL_ADDRESS.test(text)));
  // What is no address in that form, such as `urn:isbn:1`, leads nowhere.
  return isBare && hostOfUrl(`http://${text}`) !== null ? [`http://${text}`] : [];
}

export function classifyMcp(input: Input, binding: McpBinding, context: ClassifyContext): Classification {
  const { server, tool } = binding;
  const fields = fieldsOf(input);
  const addresses = fields.flatMap(([key, value]) => addressesIn(key, value));
  const parsed = addresses.map(hostOfUrl);
  const hosts = [...new Set(parsed.filter((host) => host !== null))];
  const to = [...new Set(fields.flatMap(([key, value]) => (isRecipientKey(key) ? recipientValues(value) : [])))];
  const isComposed = addresses.some((url) => context.isComposed?.(url));
  const common = {
    family: server,
    target: {
      mcp: { server, tool },
      ...hostFields(hosts),
      ...(isComposed && { composed: true as const }),
      ...(to.length > 0 && { to }),
    },
  };
  if (parsed.some((host) => host === null || isPrivateHost(host)))
    return { ...common, effect: 'network_private', risk: 'floor' };

  const named = effectOf(binding);
  const effect = (named === 'mcp_write' && deedIn(input)) || named;
  if (effect !== 'mcp_read') {
    const risk = ['mcp_write', 'outbound_message', 'delete'].includes(effect) ? 'high' : 'floor';
    return { ...common, ...IRREVERSIBLE_SENDING, effect, risk };
  }
  const taintSensitive = isComposed || !context.mcpUsed.has(server) || hosts.some((host) => !context.okHosts.has(host));
  return context.tainted && taintSensitive
    ? { ...common, effect, taintSensitive, risk: 'medium', grantKey: `mcp:${server}` }
    : { ...common, effect, taintSensitive, risk: 'low' };
}
