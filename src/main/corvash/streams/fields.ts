// A shell's messages are read tolerantly: a field of another type counts as empty.
import { isRecord, type JsonRecord } from '@lumivane/core/formats';

export { recordOf } from '@lumivane/core/formats';

export const recordsOf = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const numberOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);
