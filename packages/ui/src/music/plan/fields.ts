import { type Fields, fieldsOf } from '../session/index.ts';

/** Changes of a brief by the dotted path of the field; null takes the field away. */
export type BriefEdits = Record<string, unknown>;

const isEmpty = (record: Fields): boolean => Object.keys(record).length === 0;

export const valueAt = (record: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((at, key) => fieldsOf(at)?.[key], record);

/** A copy with another value at the path. Without a value the field goes, and records that it leaves empty. */
export function withValue(record: Fields, path: string, value: unknown): Fields {
  const [key = '', ...rest] = path.split('.');
  const { [key]: former, ...others } = record;
  const next = rest.length > 0 ? withValue(fieldsOf(former) ?? {}, rest.join('.'), value) : value;
  const gone = next === undefined || next === null || (rest.length > 0 && isEmpty(next as Fields));
  return gone ? others : { ...others, [key]: next };
}

/** The engine's version with the user's own changes: whatever the user has not touched is as the engine has it. */
export const applyEdits = (record: Fields, edits: BriefEdits): Fields =>
  Object.entries(edits).reduce((merged, [path, value]) => withValue(merged, path, value), record);

/** All that a record holds, field by field. Lists count as one value. */
export function editsOf(record: Fields, before = ''): BriefEdits {
  const edits = Object.entries(record).map(([key, value]) => {
    const inner = fieldsOf(value);
    return inner ? editsOf(inner, `${before}${key}.`) : { [`${before}${key}`]: value };
  });
  return Object.assign({}, ...edits);
}

export const sameJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
