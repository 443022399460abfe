import type { JsonRecord } from '@lumivane/core/formats';
import { recordOf } from '../../streams/index.ts';

/** An entry that is no object keeps its place, as an empty one. */
export const entriesOf = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.map(recordOf) : []);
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
