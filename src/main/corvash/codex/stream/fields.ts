// Notifications are read tolerantly: a field of another type counts as empty.
import { isRecord, type JsonRecord } from '@lumivane/core/formats';

export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
export const recordsOf = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.map(recordOf) : []);
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const numberOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);
export const isGiven = (value: unknown): boolean => value !== undefined && value !== null;

const warnedFields = new Set<string>();

export const resetFieldWarnings = (): void => warnedFields.clear();

/** Tells that the protocol has drifted. */
export type FieldCheck = (holds: unknown, key: string) => void;

/** Each key is reported once in a run of the application, and never with any content. */
export const fieldCheck =
  (onWarn?: (key: string) => void): FieldCheck =>
  (holds, key) => {
    if (holds || warnedFields.has(key)) return;
    warnedFields.add(key);
    onWarn?.(key);
  };
