// Kinds of values in the form that every model vendor takes: some refuse values without a type, most a list that names a
// kind for each place.
import Type, { type Static, type TSchema } from 'typebox';

export const oneOf = <const T extends string>(...values: T[]) => Type.Enum<T[]>(values, { type: 'string' });
export const pair = <T extends TSchema>(schema: T) =>
  Type.Unsafe<[Static<T>, Static<T>]>(Type.Array(schema, { minItems: 2, maxItems: 2 }));
/** What this engine takes, but has no use for. */
export const unused = Type.Union([Type.Boolean(), Type.Number(), Type.String(), Type.Null(), Type.Object({})]);
