import { isRecord } from '@lumivane/core/formats';

export { textOf } from '@lumivane/core/formats';

/** What reads the engine's replies: whatever is missing or of another kind becomes null, empty text or an empty list. */
export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields | null => (isRecord(value) ? value : null);

export const listOf = (value: unknown): Fields[] =>
  Array.isArray(value) ? value.map(fieldsOf).filter((one) => one !== null) : [];

export const numberOf = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'string') : [];
