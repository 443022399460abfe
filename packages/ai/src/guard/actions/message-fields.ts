import type { Input } from './action.ts';

/** Each list in order of preference. */
const KEYS = {
  to: [
    'to',
    'torecipients',
    'recipients',
    'recipient',
    'email',
    'emails',
    'channel',
    'channelid',
    'chatid',
    'phone',
    'cc',
    'bcc',
  ],
  subject: ['subject', 'title'],
  body: ['body', 'text', 'content', 'message', 'html', 'htmlbody', 'markdown'],
};
const IDENTITY_KEYS = ['email', 'emailAddress', 'address', 'id', 'phone', 'handle', 'username'];
const MAX_DEPTH = 4;

const rankOf = (kind: keyof typeof KEYS, key: string) => KEYS[kind].indexOf(key.toLowerCase().replace(/[_-]/g, ''));

export const isRecipientKey = (key: string): boolean => rankOf('to', key) >= 0;

/** The recipients in a value of whatever shape a server gives them. */
export function recipientValues(value: unknown, depth = 0): string[] {
  if (typeof value === 'string') return value.split(/[,;]\s*/).filter(Boolean);
  if (typeof value === 'number') return [String(value)];
  if (depth > MAX_DEPTH || typeof value !== 'object' || value === null) return [];
  const identity = IDENTITY_KEYS.find((key) => Object.hasOwn(value, key));
  const inner = identity ? [(value as Input)[identity]] : Object.values(value);
  return inner.flatMap((item) => recipientValues(item, depth + 1));
}

interface Field {
  path: string[];
  key: string;
  value: unknown;
}

function fieldsIn(record: Input, parent: string[] = []): Field[] {
  return Object.entries(record)
    .filter(([key]) => /^[a-z][\w-]*$/i.test(key) && key !== 'constructor' && key !== 'prototype')
    .flatMap(([key, value]) => {
      const path = [...parent, key];
      const nested = typeof value === 'object' && value !== null && !Array.isArray(value) && path.length <= MAX_DEPTH;
      return [{ path, key, value }, ...(nested ? fieldsIn(value as Input, path) : [])];
    });
}

/** Where a message's recipients, subject and body stand in a tool's arguments, as dotted paths. */
export function messageFieldPaths(args: Input): { to?: string; subject?: string; body?: string } {
  const fields = fieldsIn(args);
  const candidates = (kind: keyof typeof KEYS) =>
    fields
      .filter(({ key, value }) => rankOf(kind, key) >= 0 && (kind === 'to' || typeof value === 'string'))
      .sort((a, b) => a.path.length - b.path.length || rankOf(kind, a.key) - rankOf(kind, b.key));
  const [to] = candidates('to');
  const [subject] = candidates('subject');
  const [body, ...otherBodies] = candidates('body');
  const parentOf = (field: Field) => field.path.slice(0, -1).join('.');
  // With both a plain and an HTML body, showing one would hide what is sent.
  const ambiguous = otherBodies.some((other) => parentOf(other) === parentOf(body));
  return {
    ...(to && [to.value].flat().every((one) => typeof one === 'string') && { to: to.path.join('.') }),
    ...(subject && { subject: subject.path.join('.') }),
    ...(body && !ambiguous && { body: body.path.join('.') }),
  };
}

/** All who would get a message, in copy and blind copy too, and its subject. */
export function messageHead(args: Input): { to: string[]; subject?: string } {
  const fields = fieldsIn(args);
  const to = fields.flatMap(({ key, value }) => (isRecipientKey(key) ? recipientValues(value) : []));
  const subject = fields.find(({ key, value }) => rankOf('subject', key) >= 0 && typeof value === 'string');
  return { to: [...new Set(to)], ...(subject && { subject: subject.value as string }) };
}

/** Null when a quote or an angle bracket is left open. */
function splitOutsideQuotes(text: string): string[] | null {
  const items = [''];
  let closer = '';
  for (const char of text) {
    if (!closer && ',;\n\r'.includes(char)) {
      items.push('');
      continue;
    }
    items[items.length - 1] += char;
    if (char === closer) closer = '';
    else if (!closer && (char === '"' || char === '<')) closer = char === '<' ? '>' : '"';
  }
  return closer ? null : items;
}

/** The addresses of a list as people write them, each once. */
export function splitAddressList(text: string): string[] {
  const items = (splitOutsideQuotes(text) ?? text.split(/[,;\n\r]/)).map((item) => item.trim()).filter(Boolean);
  const addresses = items.flatMap((item) => {
    const parts = item.split(/\s+/);
    return !/["<>]/.test(item) && parts.every((part) => part.includes('@')) ? parts : item;
  });
  return [...new Set(addresses)];
}
