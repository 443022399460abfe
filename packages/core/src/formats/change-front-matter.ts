import { Document, isCollection, isMap, isScalar, isSeq, type Node, parseDocument } from 'yaml';
import { type KeyKinds, READ_OPTIONS, WRITE_OPTIONS, withMissingQuotes, writeFrontMatter } from './front-matter.ts';
import type { JsonRecord } from './json.ts';

/** The first line, and the one after the last. */
interface Lines {
  start: number;
  end: number;
}

interface Entry extends Lines {
  key: string;
  value: Node | null;
  /** Those of a list that begin on lines of their own. */
  items?: Lines[];
  /** Where the value stands, if it shares the key's line and was readable there. */
  columns?: [from: number, to: number];
}

function entriesOf(lines: readonly string[], keys: KeyKinds): Entry[] | undefined {
  const written = lines.join('\n');
  let yaml = written;
  let document = parseDocument(yaml, READ_OPTIONS);
  if (document.errors.length) {
    yaml = withMissingQuotes(written, keys);
    document = parseDocument(yaml, READ_OPTIONS);
  }
  const { contents, errors } = document;
  if (errors.length || !isMap(contents) || contents.flow) return undefined;
  const lineAt = (offset: number) => yaml.slice(0, offset).split('\n').length - 1;
  const linesOf = (from: number, to: number): Lines => ({
    start: lineAt(from),
    end: lineAt(from + yaml.slice(from, to).trimEnd().length) + 1,
  });
  const readable = yaml.split('\n');
  return contents.items.map(({ key, value }) => {
    const [from, keyEnd] = key.range;
    const afterColon = yaml.indexOf(':', keyEnd) + 1;
    const range = value?.range;
    const [valueStart, valueEnd] = range && range[1] > range[0] ? range : [afterColon, afterColon];
    const { start, end } = linesOf(from, valueEnd);
    const lineStart = yaml.lastIndexOf('\n', from) + 1;
    const entry: Entry = { key: String(isScalar(key) ? key.value : key), start, end, value };
    if (end === start + 1 && readable[start] === lines[start])
      entry.columns = [valueStart - lineStart, valueEnd - lineStart];
    const items = isSeq<Node>(value) ? value.items.map(({ range }) => linesOf(range![0], range![1])) : [];
    if (items.length > 0 && items.every((item) => /^ *- /.test(readable[item.start]!))) entry.items = items;
    return entry;
  });
}

/** The value in the style of the one-line value that it replaces; undefined where it takes more than one line. */
function inStyleOf(former: Node | null, value: unknown): string | undefined {
  const document = new Document({ x: value }, READ_OPTIONS);
  const node = document.get('x', true) as unknown;
  if (isScalar(former) && isScalar(node) && former.type?.startsWith('QUOTE')) node.type = former.type;
  if (isCollection(node)) node.flow = true;
  const text = document.toString(WRITE_OPTIONS).slice('x: '.length, -1);
  return text.includes('\n') ? undefined : text;
}

/** The line with another value at these columns. */
function withValue(line: string, [from, to]: [number, number], text: string): string {
  const gap = line[from - 1] === ':' ? ' ' : '';
  return line.slice(0, from) + gap + text + line.slice(to);
}

/**
 * The YAML of a record, which may have line ends of either kind, with the entries that differ between `before` and
 * `after`. Every other line stays as it is. Undefined for YAML that has no lines for each entry.
 */
export function changeFrontMatter(
  yaml: string,
  before: JsonRecord,
  after: JsonRecord,
  keys: KeyKinds,
): string | undefined {
  const lines = yaml.split('\n');
  const plain = lines.map((line) => line.replace(/\r$/, ''));
  const entries = entriesOf(plain, keys);
  if (!entries?.[0]) return undefined;
  // By their former places.
  const changed = lines.map((line) => [line]);
  const replace = ({ start, end }: Lines, by: string[]) => {
    for (let at = start; at < end; at++) changed[at] = at === start ? by : [];
  };
  /** Takes items out of a list and puts others at its end; false for any other change. */
  function changeItems(items: readonly Lines[], was: unknown, now: unknown, lineEnd: string): boolean {
    if (!Array.isArray(was) || !Array.isArray(now) || was.length !== items.length) return false;
    const [former, next] = [was, now].map((list) => list.map((item) => JSON.stringify(item))) as [string[], string[]];
    const kept = former.filter((item) => next.includes(item));
    if (kept.length === 0 || kept.some((item, at) => item !== next[at])) return false;
    for (const [at, item] of items.entries()) if (!next.includes(former[at]!)) replace(item, []);
    const indent = /^ */.exec(lines[items[0]!.start]!)![0];
    const added = writeFrontMatter({ x: now.slice(kept.length) })
      .split('\n')
      .slice(1, -1);
    changed[items.at(-1)!.end - 1]!.push(...added.map((line) => indent + line.slice('  '.length) + lineEnd));
    return true;
  }
  for (const entry of entries) if (entry.key in before && !(entry.key in after)) replace(entry, []);
  let previous = entries[0];
  for (const [key, value] of Object.entries(after)) {
    const entry = entries.findLast((one) => one.key === key);
    previous = entry ?? previous;
    if (JSON.stringify(value) === JSON.stringify(before[key])) continue;
    const end = lines[previous.start]!.endsWith('\r') ? '\r' : '';
    if (entry?.items && changeItems(entry.items, before[key], value, end)) continue;
    const whole = writeFrontMatter({ [key]: value })
      .slice(0, -1)
      .split('\n');
    const own = whole.map((line) => line + end);
    const text = entry?.columns && inStyleOf(entry.value, value);
    if (!entry) changed[previous.end - 1]!.push(...own);
    else replace(entry, text === undefined ? own : [withValue(lines[entry.start]!, entry.columns!, text)]);
  }
  return changed.flat().join('\n');
}
