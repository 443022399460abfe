export { recordOf as fieldsOf, recordsIn as listOf, textOf } from '@lumivane/core/formats';

// Replies come from engines that may know more or less than this page: what is missing or odd counts as nothing.
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === 'string') : [];
export const numberOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;
