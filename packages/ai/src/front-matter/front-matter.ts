export interface FrontMatter<Value = string | string[]> {
  /** Without a prototype, so that any key is safe. */
  data: Record<string, Value>;
  body: string;
}

const BLOCK = /^\uFEFF?---\r?\n(?:([\s\S]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/;
const ENTRY = /^([\w-]+)[ \t]*:(.*)$/;
/** A quote counts only where a value or a list item begins, so that the one in "it's" opens nothing. */
const QUOTED_OR_COMMENT = /((?:^|[[,])\s*(?:"[^"]*"|'[^']*'))|(?:^|\s)#.*$/g;

const withoutComment = (value: string) => value.replace(QUOTED_OR_COMMENT, (_, quoted) => quoted ?? '').trim();
const unquote = (value: string) => value.trim().replace(/^(["'])(.*)\1$/, '$2');

/** The indented lines from `start` on, with the blank ones between them. */
function continuation(lines: string[], start: number): string[] {
  let end = start;
  for (let i = start; i < lines.length && !/^\S/.test(lines[i]); i++) if (lines[i].trim()) end = i + 1;
  return lines.slice(start, end);
}

function blockScalar(lines: string[], folded: boolean): string {
  if (folded) return lines.join(' ').replace(/\s+/g, ' ').trim();
  const indent = Math.min(...lines.filter((line) => line.trim()).map((line) => line.search(/\S/)));
  return lines
    .map((line) => line.slice(indent))
    .join('\n')
    .trim();
}

function entryValue(value: string, below: string[]): string | string[] | undefined {
  if (/^[|>][-+]?$/.test(value)) return blockScalar(below, value.startsWith('>'));
  if (/^\[.*\]$/.test(value)) return value.slice(1, -1).split(',').map(unquote).filter(Boolean);
  if (value) return unquote(value);
  const items = below.flatMap((line) => /^\s+-\s+(.*)$/.exec(line)?.[1] ?? []).map(unquote);
  return items.length > 0 ? items : undefined;
}

function textValue(value: string, below: string[]): string {
  if (/^[|>][-+]?$/.test(value)) return blockScalar(below, value.startsWith('>'));
  return value ? unquote(value) : blockScalar(below, true);
}

function readBlock<Value>(
  text: string,
  read: (value: string, below: string[]) => Value | undefined,
): FrontMatter<Value> | null {
  const block = BLOCK.exec(text);
  if (!block) return null;
  const lines = (block[1] ?? '').split(/\r?\n/);
  const data: Record<string, Value> = Object.create(null);
  lines.forEach((line, i) => {
    const entry = ENTRY.exec(line);
    if (!entry) return;
    const value = read(entry[2], continuation(lines, i + 1));
    if (value !== undefined) data[entry[1]] = value;
  });
  return { data, body: text.slice(block[0].length) };
}

/**
 * Reads the `---` block at the top of a skill's, a subagent's or a bot's file. People write these by hand, with colons
 * and quotes that YAML would refuse, so this takes only texts and lists and skips what it does not understand.
 */
export const parseFrontMatter = (text: string): FrontMatter | null =>
  readBlock(text, (value, below) => entryValue(withoutComment(value), below));

/** The same where every value is a text as it was written, brackets and `#` included. */
export const parseFrontMatterTexts = (text: string): FrontMatter<string> | null =>
  readBlock(text, (value, below) => textValue(value.trim(), below));
