import { isMap, isScalar, parseDocument, Scalar, type ScalarTag, Schema, stringify } from 'yaml';
import type { JsonRecord } from './json.ts';
import { readPlainYaml, UNSURE } from './plain-yaml.ts';
import { writePlainEntry } from './write-plain-yaml.ts';

const TEXT_TAG = 'tag:yaml.org,2002:str';

/** Whole numbers that would lose digits stay texts. */
const exactInt: ScalarTag = {
  identify: () => false,
  default: true,
  tag: 'tag:yaml.org,2002:int',
  test: /^[-+]?[0-9]{16,}$/,
  resolve: (text) => (String(Number(text)) === text ? Number(text) : text),
};

/** In a block of their own, lines of nothing but blanks would be lost. */
const quoteBlanks = (text: ScalarTag): ScalarTag => ({
  ...text,
  stringify(item, ...rest) {
    const quoted = new Scalar(item.value);
    quoted.type = Scalar.QUOTE_DOUBLE;
    const blank = typeof item.value === 'string' && !item.value.trim();
    return text.stringify?.(blank ? quoted : item, ...rest) ?? '';
  },
});

const schema = new Schema({
  schema: 'core',
  resolveKnownTags: false,
  customTags: (tags) => [
    exactInt,
    ...tags.map((tag) => (typeof tag === 'object' && tag.tag === TEXT_TAG ? quoteBlanks(tag as ScalarTag) : tag)),
  ],
});

export const READ_OPTIONS = { version: '1.2', schema, uniqueKeys: false, logLevel: 'silent' } as const;

export const WRITE_OPTIONS = {
  version: '1.2',
  schema,
  lineWidth: 0,
  flowCollectionPadding: false,
  aliasDuplicateObjects: false,
  // Broken over several lines, some quoted texts would read back differently.
  doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER,
} as const;

export const writeAnyYaml = (record: JsonRecord): string => stringify(record, WRITE_OPTIONS);

function writeEntry(key: string, value: unknown): string {
  try {
    return writePlainEntry(key, value);
  } catch (error) {
    if (error === UNSURE) return writeAnyYaml({ [key]: value });
    throw error;
  }
}

/** The YAML text of a record, the same as `writeAnyYaml` gives but many times faster. */
export const writeFrontMatter = (record: JsonRecord): string =>
  Object.keys(record)
    .map((key) => writeEntry(key, record[key]))
    .join('');

/** A record's YAML read in full; the texts among the keys named come as they were typed, also those like 1.10. */
export function readAnyYaml(yaml: string, textKeys: ReadonlySet<string>): JsonRecord | undefined {
  try {
    const document = parseDocument(yaml, READ_OPTIONS);
    if (document.errors.length || !isMap(document.contents)) return undefined;
    const record = document.toJS() as JsonRecord;
    for (const { key, value } of document.contents.items) {
      if (!isScalar(key) || !isScalar(value) || !textKeys.has(String(key.value))) continue;
      if (value.value !== null && typeof value.value !== 'string') record[String(key.value)] = value.source;
    }
    return record;
  } catch {
    return undefined;
  }
}

function readStrictly(yaml: string, textKeys: ReadonlySet<string>): JsonRecord | undefined {
  const record = readPlainYaml(yaml);
  for (const key of textKeys) {
    if (!record) break;
    if (key in record && typeof record[key] !== 'string') return readAnyYaml(yaml, textKeys);
  }
  return record ?? readAnyYaml(yaml, textKeys);
}

/** An entry of one line; what is indented below it would belong to it. */
const ENTRY = /^([^\s:#"'[\]{},-][^\s:]*):[ \t]+(\S.*?)[ \t]*$(?!\n[ \t]+\S)/gm;

/** The YAML with the quotes that somebody forgot, as in `title: Sleep: a summary`. Its lines stay where they are. */
export const withMissingQuotes = (yaml: string, { textKeys, structuredKeys }: KeyKinds): string =>
  yaml.replace(ENTRY, (line, key, text) =>
    structuredKeys.has(key) || readStrictly(line, textKeys) ? line : `${key}: ${JSON.stringify(text)}`,
  );

/** Whether a key stands twice in the same record. */
export const hasKeyTwice = (yaml: string): boolean =>
  parseDocument(yaml, { ...READ_OPTIONS, uniqueKeys: true }).errors.some(({ code }) => code === 'DUPLICATE_KEY');

/** What is known of a record's keys. Texts come as they were typed; structured values must be valid as they stand. */
export interface KeyKinds {
  textKeys: ReadonlySet<string>;
  structuredKeys: ReadonlySet<string>;
}

/** A record's YAML. A text that lacks the quotes it needs is taken as it stands. */
export function readFrontMatter(yaml: string, keys: KeyKinds): JsonRecord | undefined {
  const record = readStrictly(yaml, keys.textKeys);
  if (record) return record;
  const quoted = withMissingQuotes(yaml, keys);
  return quoted === yaml ? undefined : readStrictly(quoted, keys.textKeys);
}
