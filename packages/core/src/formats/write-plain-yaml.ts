import { isPlainKey, isPlainText, UNSURE } from './plain-yaml.ts';

/** What a literal block holds as it is: several lines that neither begin nor end with white space. */
const LITERAL = /^[^\s\0-\x1f\x7f-\x9f](?:[^\0-\x09\x0b-\x1f\x7f-\x9f]*[^\s\0-\x1f\x7f-\x9f])?$/;

const isPlainRecord = (value: object): value is Record<string, unknown> =>
  [Object.prototype, null].includes(Object.getPrototypeOf(value));

function writeScalar(value: unknown, indent: string): string {
  if (typeof value === 'number' && Number.isFinite(value) && !Object.is(value, -0)) return ` ${value}\n`;
  if (typeof value === 'boolean' || value === null) return ` ${value}\n`;
  if (typeof value !== 'string') throw UNSURE;
  if (isPlainText(value)) return ` ${value}\n`;
  if (!value.includes('\n') || !LITERAL.test(value) || !value.isWellFormed()) throw UNSURE;
  return ` |-\n${indent}${value.replace(/\n+/g, `$&${indent}`)}\n`;
}

/** The lines of a list or a record at an indentation; none for an empty one. */
function writeLines(value: object, indent: string): string {
  const deeper = `${indent}  `;
  if (Array.isArray(value)) {
    return value
      .map((item: unknown) => {
        const lines = typeof item === 'object' && item !== null && writeLines(item, deeper);
        // The first line of what an item holds stands behind its dash.
        return `${indent}-${lines ? lines.slice(indent.length + 1) : writeValue(item, indent)}`;
      })
      .join('');
  }
  if (!isPlainRecord(value)) throw UNSURE;
  return Object.keys(value)
    .map((key) => writePlainEntry(key, value[key], indent))
    .join('');
}

function writeValue(value: unknown, indent: string): string {
  if (typeof value !== 'object' || value === null) return writeScalar(value, `${indent}  `);
  const lines = writeLines(value, `${indent}  `);
  if (lines) return `\n${lines}`;
  return Array.isArray(value) ? ' []\n' : ' {}\n';
}

/** One key of a record with its value; throws `UNSURE` for what needs quotes or care. */
export function writePlainEntry(key: string, value: unknown, indent = ''): string {
  if (value === undefined) return '';
  if (!isPlainKey(key)) throw UNSURE;
  return `${indent}${key}:${writeValue(value, indent)}`;
}
