import { Document, isCollection, isMap, isScalar, type Node, parseDocument } from 'yaml';
import { type KeyKinds, READ_OPTIONS, WRITE_OPTIONS, withMissingQuotes, writeFrontMatter } from './front-matter.ts';
import type { JsonRecord } from './json.ts';

interface Entry {
  key: string;
  /** The first of its lines, and the one after them. */
  start: number;
  end: number;
  value: Node | null;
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
  const readable = yaml.split('\n');
  return contents.items.map(({ key, value }) => {
    const [from, keyEnd] = key.range;
    const start = lineAt(from);
    const afterColon = yaml.indexOf(':', keyEnd) + 1;
    const range = value?.range;
    const [valueStart, valueEnd] = range && range[1] > range[0] ? range : [afterColon, afterColon];
    const end = lineAt(from + yaml.slice(from, valueEnd).trimEnd().length) + 1;
    const lineStart = yaml.lastIndexOf('\n', from) + 1;
    const entry: Entry = { key: String(isScalar(key) ? key.value : key), start, end, value };
    if (end === start + 1 && readable[start] === lines[start])
      entry.columns = [valueStart - lineStart, valueEnd - lineStart];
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
  const replace = ({ start, end }: Entry, by: string[]) => {
    for (let at = start; at < end; at++) changed[at] = at === start ? by : [];
  };
  for (const entry of entries) if (entry.key in before && !(entry.key in after)) replace(entry, []);
  let previous = entries[0];
  for (const [key, value] of Object.entries(after)) {
    const entry = entries.findLast((one) => one.key === key);
    if (JSON.stringify(value) !== JSON.stringify(before[key])) {
      const end = lines[(entry ?? previous).start]!.endsWith('\r') ? '\r' : '';
      const whole = writeFrontMatter({ [key]: value })
        .slice(0, -1)
        .split('\n');
      const own = whole.map((line) => line + end);
      const text = entry?.columns && inStyleOf(entry.value, value);
      if (!entry) changed[previous.end - 1]!.push(...own);
      else replace(entry, text === undefined ? own : [withValue(lines[entry.start]!, entry.columns!, text)]);
    }
    previous = entry ?? previous;
  }
  return changed.flat().join('\n');
}
