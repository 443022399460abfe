export type JsonRecord = Record<string, unknown>;

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** What others have written, as a list or record of whatever it holds. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
export const recordsOf = (value: unknown): JsonRecord[] => listOf(value).map(recordOf);
/** The records of a list, without whatever else stands in it. */
export const recordsIn = (value: unknown): JsonRecord[] => listOf(value).filter(isRecord);
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The value that a JSON text holds, or undefined when it is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.charCodeAt(0) === 0xfeff ? text.slice(1) : text);
  } catch {
    return undefined;
  }
}

/** The form of every JSON file in a library. */
export const toJsonFile = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

/** The entries whose keys are not among the known ones, or undefined when there are none. */
export function unknownKeys(record: JsonRecord, known: ReadonlySet<string>): JsonRecord | undefined {
  const rest = Object.keys(record).filter((key) => !known.has(key));
  if (!rest.length) return undefined;
  // Object.fromEntries defines own members, so that even a key like __proto__ is just a key.
  return Object.fromEntries(rest.map((key) => [key, record[key]]));
}
