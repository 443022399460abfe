import type { PermAction } from '../../guard/index.ts';
import { hostsInCommand } from '../../guard/index.ts';

const comparable = (text: string) => text.toLowerCase().replace(/\s+/g, ' ').trim();
const isWord = (char: string | undefined) => /[\p{L}\p{N}]/u.test(char ?? '') && !/\p{Script=Han}/u.test(char ?? '');

/** Whether the name stands in the text as a whole, so that "Ann" isn't found in "planned". */
function names(text: string, name: string, least = 1): boolean {
  const wanted = comparable(name);
  if (wanted.length < least) return false;
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1))
    if (!(isWord(text[at - 1]) && isWord(wanted[0])) && !(isWord(wanted.at(-1)) && isWord(text[at + wanted.length])))
      return true;
  return false;
}

const under = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

/** The mail address that stands in angle brackets after a name, or whatever else names somebody. */
const recipient = (text: string) => /<([^<>]+)>/.exec(text)?.[1] ?? text;

/** Whether the owner's own words, or the routine's lists, name every target of a call. */
export function ownerNamedTarget(
  { effect, target = {} }: PermAction,
  ownerSaid: readonly string[],
  allow: { hosts: string[]; sets: string[] } = { hosts: [], sets: [] },
): boolean {
  const { opaque, composed, to = [], set, setName, app, command, host, hosts = host ? [host] : [] } = target;
  if (opaque || composed || (effect === 'outbound_message' && to.length === 0)) return false;
  const said = ownerSaid.join('\n');
  const text = comparable(said);
  const mentioned = hostsInCommand(said);
  const checks = [
    ...hosts.map((one) => mentioned.some((known) => under(one, known)) || allow.hosts.includes(one)),
    ...to.map((one) => names(text, recipient(one), 3)),
    ...(set ? [allow.sets.includes(set) || names(text, set) || (setName !== undefined && names(text, setName))] : []),
    ...(app && !command ? [names(text, app)] : []),
  ];
  return checks.length > 0 && checks.every(Boolean);
}
