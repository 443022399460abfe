/*
 * Stores a memory as Markdown and reads it back. Headings set the tier for the lines after them, a
 * line holds one entry with its tag, date, text and taint mark, and former entries follow as
 * comments. readEntry strips these marks in the order lineOf writes them, so a change to one needs
 * the same change in the other. Ids are settled last, once all lines are read, because new ones
 * must follow the highest in use.
 */
import {
  type BotId,
  type BotMemory,
  type FormerMemory,
  type MemoryEntry,
  type MemoryTier,
  SHARED_MEMORY,
} from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { parseFrontMatter } from '../../front-matter/index.ts';
import { escapeMarkers, oneLine } from '../texts/index.ts';

/**
 * Both languages are accepted whatever the current one is. Keys are in lower case, as headings are
 * lowered before the lookup.
 */
const TIERS: Record<string, MemoryTier> = { core: 'core', 常记: 'core', archive: 'archive', 备查: 'archive' };
const IGNORED = /^(?:<!--.*-->|([-*_])(?:\s*\1){2,})$/;
const HEADING = /^#{1,6}\s+(.*?)\s*#*$/;
/**
 * Needs a space or the line's end after the marker, so "-5 degrees" keeps its minus while a lone
 * "-" becomes empty and is skipped.
 */
const LIST_MARKER = /^(?:[-*+]|\d+[.)])(?:\s+|$)/;
const TAG = /^\[([a-z]+\d+)( owner)?\]\s*/;
const DATE = /^(\d{4}-\d\d-\d\d)(?:\s+|$)/;
const TAINT = '⟨⟩';
/** A comment, so that whoever doesn't know of it leaves it out. */
const FORMER = /^<!-- former (core|archive) (.*) -->$/;
/** No entry's text can hold it. */
const BECAME = ' ⟦⟧ ';
/** Keeps a date at the head of an undated entry from becoming the entry's own. */
const NO_DATE = '0000-00-00';

/** An entry's text as it is stored and compared: one line that can't be read as a mark of ours. */
export function memoryText(text: unknown): string {
  let clean = oneLine(escapeMarkers(typeof text === 'string' ? text : ''));
  // Removing a mark can join the halves of another: "⟨⟨⟩⟩" becomes "⟨⟩" and needs a second round.
  while (clean.includes(TAINT)) clean = oneLine(clean.replaceAll(TAINT, ''));
  return clean;
}

const idPrefix = (bot: BotId) => (bot === SHARED_MEMORY ? 's' : 'm');

/** Ids for entries that have none, or one that is taken, after the highest in use. */
export function numbered(bot: BotId, entries: (Omit<MemoryEntry, 'id'> & { id?: string })[]): MemoryEntry[] {
  const prefix = idPrefix(bot);
  // Missing ids and those with another prefix count as 0.
  const numbers = entries.map(({ id }) => Number(id?.startsWith(prefix) ? id.slice(prefix.length) : 0) || 0);
  let last = Math.max(0, ...numbers);
  const used = new Set<string>();
  return entries.map((entry) => {
    // The first entry with an id keeps it, and later ones get a new number: m7, none, m7 become
    // m7, m8, m9.
    const id = entry.id && !used.has(entry.id) ? entry.id : `${prefix}${++last}`;
    used.add(id);
    return { ...entry, id };
  });
}

/**
 * Null when no text remains. The taint is looked for in the whole line, because memoryText takes
 * the mark out of the text. A line without a tag was not written by lineOf and counts as the
 * owner's.
 */
function readEntry(line: string, tier: MemoryTier): (Omit<MemoryEntry, 'id'> & { id?: string }) | null {
  const marked = line.replace(LIST_MARKER, '');
  const tag = TAG.exec(marked);
  const untagged = marked.slice(tag?.[0].length ?? 0);
  const date = DATE.exec(untagged);
  const text = memoryText(untagged.slice(date?.[0].length ?? 0));
  if (!text) return null;
  return {
    ...(tag && { id: tag[1] }),
    tier,
    text,
    at: date?.[1] && date[1] !== NO_DATE ? date[1] : '',
    by: !tag || tag[2] ? 'owner' : 'bot',
    ...(line.includes(TAINT) && { tainted: true }),
  };
}

/**
 * Accepts only a comment with a tagged entry, as an old version can't be restored without its id.
 */
function readFormer(line: string): FormerMemory | null {
  const [, tier, written = ''] = FORMER.exec(line) ?? [];
  const [text = '', became] = written.split(BECAME);
  const entry = tier ? readEntry(text, tier as MemoryTier) : null;
  return entry?.id ? { ...entry, id: entry.id, ...(became && { became: memoryText(became) }) } : null;
}

/** Takes any text; people write their own lines between the bot's. */
export function readMemoryFile(text: string, botId: BotId): BotMemory {
  const { data, body } = parseFrontMatter(text) ?? { data: {}, body: text };
  const rev = oneLine(data.rev);
  let tier: MemoryTier = 'core';
  const former: FormerMemory[] = [];
  const entries = body
    .replace(/^\uFEFF/, '')
    .split(/\r\n|\r|\n/)
    .flatMap((raw) => {
      const line = raw.trim();
      // The line isn't skipped here; being a comment, it is dropped by IGNORED further down.
      const old = readFormer(line);
      if (old) former.push(old);
      const heading = HEADING.exec(line);
      // A heading that names no tier leaves the current one in force, so people can add their own
      // sections.
      if (heading) tier = TIERS[heading[1].toLowerCase()] ?? tier;
      if (!line || heading || IGNORED.test(line)) return [];
      return readEntry(line, tier) ?? [];
    });
  return {
    botId,
    rev: /^\d{1,15}$/.test(rev) ? Number(rev) : 0,
    entries: numbered(botId, entries),
    ...(former.length > 0 && { former }),
  };
}

function lineOf({ id, text, at, by, tainted }: MemoryEntry): string {
  const date = at || (DATE.test(text) ? NO_DATE : '');
  return [`[${id}${by === 'owner' ? ' owner' : ''}]`, date, text, tainted && TAINT].filter(Boolean).join(' ');
}

export function writeMemoryFile({ rev, entries, former = [] }: BotMemory): string {
  const titles = { core: mt('常记', 'Core'), archive: mt('备查', 'Archive') };
  const lines = entries.flatMap((entry, i) => {
    // A heading comes wherever the tier differs from the entry before, the first included. Entries
    // aren't sorted, so mixed tiers repeat headings and keep their order.
    const heading = entry.tier === entries[i - 1]?.tier ? [] : [`\n## ${titles[entry.tier]}\n`];
    return [...heading, `- ${lineOf(entry)}`];
  });
  // Former entries stand under no heading of their own, so the comment itself names the tier.
  const old = former.map((one) => {
    const became = one.became === undefined ? '' : BECAME + one.became;
    return `<!-- former ${one.tier} ${lineOf(one)}${became} -->`;
  });
  return `---\nrev: ${rev}\n---\n${[...lines, ...old].map((line) => `${line}\n`).join('')}`;
}
