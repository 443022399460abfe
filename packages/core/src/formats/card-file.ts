import {
  CARD_KEYS,
  type Card,
  type CardAnchor,
  type CardKey,
  type CardLink,
  type CardOrigin,
  type CardPart,
} from './card.ts';
import { readBody, writeBody } from './card-body.ts';
import { expandKey, shortenKey } from './card-refs.ts';
import { changeFrontMatter } from './change-front-matter.ts';
import { hasKeyTwice, readFrontMatter, writeFrontMatter } from './front-matter.ts';
import { isRecord, type JsonRecord, listOf, unknownKeys } from './json.ts';

/** Built-in relation kinds are written as one capital letter, which is never a card's own id. */
const isRelationCode = (v: string): boolean => /^[A-Z]$/.test(v);

const writeLink = (link: CardLink, set: string): JsonRecord => {
  const v = shortenKey(link.v, set);
  return {
    to: shortenKey(link.to, set),
    // A card with an id like a code keeps its whole key, or it would read back as the code.
    v: isRelationCode(v) ? link.v : v,
    ...(link.st && { st: link.st }),
  };
};

const writePart = ({ excerpt, ...part }: CardPart): JsonRecord => part;

export function frontMatterOf(card: Card): JsonRecord {
  const known: Record<CardKey, unknown> = {
    id: card.id,
    kind: card.kind,
    title: card.title || undefined,
    color: card.color || undefined,
    tags: card.tags.length ? card.tags : undefined,
    source: card.source || undefined,
    anchor: card.anchor ?? undefined,
    image: card.image || undefined,
    parts: card.parts?.length ? card.parts.map(writePart) : undefined,
    origin: card.origin ?? undefined,
    links: card.links?.length ? card.links.map((link) => writeLink(link, card.set)) : undefined,
    relation: card.relation ? true : undefined,
    rel: card.rel || undefined,
    attrs: card.attrs && Object.keys(card.attrs).length ? card.attrs : undefined,
    created: card.created,
    updated: card.updated || undefined,
  };
  const entries = Object.entries(known).filter(([, value]) => value !== undefined);
  const written = new Set(entries.map(([key]) => key));
  const extra = Object.entries(card.extra ?? {}).filter(([key]) => !written.has(key));
  return Object.fromEntries([...entries, ...extra]);
}

/** The whole text of the card's file. */
export const cardToMarkdown = (card: Card): string =>
  // Half of a surrogate pair, as left by cutting a text, does not survive in a file.
  `---\n${writeFrontMatter(frontMatterOf(card))}---\n\n${writeBody(card)}\n`.toWellFormed();

type TextKey = { [Key in CardKey]-?: Required<Card>[Key] extends string ? Key : never }[CardKey];

const KNOWN = new Set<string>(Object.keys(CARD_KEYS));
const TEXT_KEYS = new Set((Object.keys(CARD_KEYS) as TextKey[]).filter((key) => CARD_KEYS[key] === 'text'));
const KEYS = { textKeys: TEXT_KEYS, structuredKeys: KNOWN.difference(TEXT_KEYS) };

const text = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);

function readTags(value: unknown): string[] {
  const list = Array.isArray(value) ? value : [value];
  return list.filter((tag) => tag != null && typeof tag !== 'object' && tag !== '').map(String);
}

const readPart = (value: unknown): CardPart => {
  const part: CardPart = isRecord(value) ? value : {};
  for (const key of ['excerpt', 'image', 'source']) if (key in part && !text(part[key])) delete part[key];
  return part;
};

function readLinks(value: unknown, set: string): CardLink[] {
  return listOf(value).flatMap((link) => {
    const to = isRecord(link) && text(link.to);
    const v = isRecord(link) && text(link.v);
    if (!to || !v) return [];
    const st = text(link.st);
    return [{ to: expandKey(to, set), v: isRelationCode(v) ? v : expandKey(v, set), ...(st && { st }) }];
  });
}

function readOrigin(value: unknown): CardOrigin | undefined {
  return isRecord(value) && text(value.set) && text(value.source) ? (value as unknown as CardOrigin) : undefined;
}

function cardOf(record: JsonRecord, set: string): Card | null {
  const id = text(record.id);
  // The id names the file, so it must not lead elsewhere.
  if (!id || /[/\\\0]/.test(id)) return null;
  const card: Card = {
    id,
    set,
    kind: text(record.kind) ?? 'topic',
    note: '',
    tags: readTags(record.tags),
    created: text(record.created) ?? '',
  };
  for (const key of TEXT_KEYS) {
    const value = text(record[key]);
    if (value) card[key] = value;
  }
  if (record.anchor != null) card.anchor = record.anchor as CardAnchor;
  const parts = listOf(record.parts).map(readPart);
  if (parts.length) card.parts = parts;
  const origin = readOrigin(record.origin);
  if (origin) card.origin = origin;
  const links = readLinks(record.links, set);
  if (links.length) card.links = links;
  if (record.relation) card.relation = true;
  if (isRecord(record.attrs) && Object.keys(record.attrs).length) card.attrs = record.attrs;
  const extra = unknownKeys(record, KNOWN);
  if (extra) card.extra = extra;
  return card;
}

const OPENING = /^---[ \t]*\n/;
const CLOSING = /\n---[ \t]*(?:\n|$)/g;

/** The front matter and the body of a markdown file, or undefined when it has none. */
function splitFile(file: string): { yaml: string; body: string } | undefined {
  const head = OPENING.exec(file)?.[0].length;
  if (head === undefined) return undefined;
  CLOSING.lastIndex = head - 1;
  const closing = CLOSING.exec(file);
  if (!closing) return undefined;
  const start = closing.index + closing[0].length;
  const body = file[start] === '\n' ? start + 1 : start;
  const end = file.endsWith('\n') ? file.length - 1 : file.length;
  return { yaml: file.slice(head, closing.index + 1), body: file.slice(body, Math.max(body, end)) };
}

const HEAD = /^---[ \t]*\r?\n[\s\S]*?\n---[ \t]*(?:\r?\n){0,2}/;

/** A card file's text with the line ends of our own, which have no others in their head. Those of a note stay. */
export const withOwnLineEnds = (file: string): string => {
  const plain = file.charCodeAt(0) === 0xfeff ? file.slice(1) : file;
  return plain.includes('\r\n') && HEAD.exec(plain)?.[0].includes('\r\n') ? plain.replaceAll('\r\n', '\n') : plain;
};

/** The card in a file's text, or null for a text that is no card. */
export function parseCard(file: string, set: string): Card | null {
  const split = splitFile(withOwnLineEnds(file));
  const record = split && readFrontMatter(split.yaml, KEYS);
  const card = record ? cardOf(record, set) : null;
  if (card && split) readBody(split.body, card);
  return card;
}

/** Whether a key stands twice in the file's front matter: readers take one of its values, or refuse the file. */
export const hasFieldTwice = (file: string): boolean => hasKeyTwice(splitFile(withOwnLineEnds(file))?.yaml ?? '');

const FILE = /^(\ufeff?---[ \t]*\r?\n)([\s\S]*?\n)(---[ \t]*)(?:(\r?\n)([\s\S]*))?$/;

function changeFile(file: string, before: Card, after: Card): string | undefined {
  const [, opening, yaml, closing, lineEnd = '\n', body = ''] = FILE.exec(file) ?? [];
  const head = yaml && changeFrontMatter(yaml, frontMatterOf(before), frontMatterOf(after), KEYS);
  if (!head) return undefined;
  const text = writeBody(after);
  if (text === writeBody(before)) return opening + head + file.slice(opening!.length + yaml.length);
  const isOpen = /^\r?\n/.test(body) || text.startsWith('\n');
  const isEnded = body.endsWith('\n') || text.endsWith('\n');
  const written = `\n${isOpen ? '\n' : ''}${text}${isEnded ? '\n' : ''}`.replaceAll('\n', lineEnd);
  return opening + head + closing + written;
}

/**
 * The text of the card's file in place of the one that it has. Another program may have written that: lines of the front
 * matter that say the same stay as they are, with comments, order and line ends.
 */
export function rewriteCard(file: string, card: Card): string {
  const own = cardToMarkdown(card);
  const before = parseCard(file, card.set);
  if (!before || cardToMarkdown(before) === file) return own;
  const changed = changeFile(file, before, card)?.toWellFormed();
  const read = changed === undefined ? null : parseCard(changed, card.set);
  return read && cardToMarkdown(read) === own ? changed! : own;
}
