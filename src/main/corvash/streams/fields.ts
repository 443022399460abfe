// A shell's messages are read tolerantly: a field of another type counts as empty.
export { recordOf, recordsIn as recordsOf, textOf } from '@lumivane/core/formats';

export const numberOf = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);
