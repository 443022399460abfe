/*
 * Turns the sites and collections that an owner typed for a routine into two clean lists, and
 * reports each refused text with its reason. Sites are brought to one bare host form before they
 * are compared, and collections are resolved to their ids. Nothing throws on odd input: what isn't
 * an array counts as empty.
 */
import { isPrivateHost, parseIpv4 } from '../../guard/index.ts';
import { cutText } from '../texts/index.ts';

export type AllowRefusal = 'not-host' | 'private' | 'dup' | 'too-many' | 'ambiguous' | 'no-such-set';

const MOST = 50;
const SHOWN = 80;
const HOST =
  /^(?=.{1,253}$)(?:[\p{L}\p{N}](?:[\p{L}\p{N}-]{0,61}[\p{L}\p{N}])?\.)*[\p{L}\p{N}](?:[\p{L}\p{N}-]{0,61}[\p{L}\p{N}])?$/u;
/**
 * A bracketed IPv6 address, digits and dots alone, or a last label that is a decimal or hex
 * number.
 */
const NUMERIC = /^\[|^[\d.]+$|(?:^|\.)(?:\d+|0x[\da-f]*)$/;

/** One site that a routine may use without asking, as people write sites. */
export function checkAllowHost(entry: string): { host: string } | { why: AllowRefusal } {
  const text = entry.trim().toLowerCase();
  if (!text || /[\s*@\\]/.test(text)) return { why: 'not-host' };
  const scheme = /^([a-z][a-z\d+.-]*):\/\//.exec(text)?.[1];
  if (scheme && scheme !== 'http' && scheme !== 'https') return { why: 'not-host' };
  // A bare name gets a scheme because the parser needs one; port, path and query then fall away
  // with `hostname`.
  const address = URL.parse(scheme ? text : `http://${text}`);
  const host = address?.hostname.replace(/\.$/, '');
  if (!host) return { why: 'not-host' };
  if (isPrivateHost(host.replace(/^\[|\]$/g, ''))) return { why: 'private' };
  const written = text.replace(/^[a-z]+:\/\//, '').split(/[/?#]/)[0]!;
  if (NUMERIC.test(host) || parseIpv4(written)) return { why: 'not-host' };
  return HOST.test(host) ? { host } : { why: 'not-host' };
}

export interface AllowLists {
  hosts: string[];
  sets: string[];
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === 'string') : [];

/** Both lists of a routine, with whatever can't be used and why. */
export function checkAllowLists(
  given: { hosts?: unknown; sets?: unknown },
  sets: readonly { id: string; name: string }[],
): { allow: AllowLists; dropped: { value: string; why: AllowRefusal }[] } {
  const allow: AllowLists = { hosts: [], sets: [] };
  const dropped: { value: string; why: AllowRefusal }[] = [];
  const drop = (value: string, why: AllowRefusal) => void dropped.push({ value: cutText(value, SHOWN), why });
  const add = (list: string[], entry: string, value: string) => {
    // A repeat is reported as such even when the list is full.
    if (list.includes(value)) drop(entry, 'dup');
    else if (list.length >= MOST) drop(entry, 'too-many');
    else list.push(value);
  };
  for (const entry of textsOf(given.hosts)) {
    const checked = checkAllowHost(entry);
    if ('host' in checked) add(allow.hosts, entry, checked.host);
    else drop(entry, checked.why);
  }
  for (const entry of textsOf(given.sets)) {
    const name = entry.trim().toLowerCase();
    const byId = sets.filter(({ id }) => id === entry);
    // Names count only where no id fits, and must fit exactly one set: with "Two" and "two"
    // stored, "TWO" is ambiguous.
    const found = byId.length > 0 ? byId : sets.filter((set) => set.name.trim().toLowerCase() === name);
    if (found.length === 1) add(allow.sets, entry, found[0]!.id);
    else drop(entry, found.length > 1 ? 'ambiguous' : 'no-such-set');
  }
  return { allow, dropped };
}
