import { isRecord } from '../formats/index.ts';

/** What becomes different in a value, so that several may change parts of one, and a long text need not be said again. */
export type Edit =
  | { is: unknown }
  /** A text goes on like this from there. */
  | { at: number; more: string }
  /** Members or entries, null for those that go. An entry with an `id` is known by that, wherever it stands by now. */
  | { in: Record<string, Edit | null>; length?: number; id?: string | number };

const isObject = (value: unknown): value is Record<string, unknown> => isRecord(value) || Array.isArray(value);

function idOf(entry: unknown): string | number | undefined {
  const id = isRecord(entry) ? entry.id : undefined;
  return typeof id === 'string' || typeof id === 'number' ? id : undefined;
}

function editOfEntry(before: unknown, after: unknown): Edit | undefined {
  const id = idOf(after);
  if (idOf(before) !== id) return { is: after };
  const edit = editBetween(before, after);
  return edit && 'in' in edit && id !== undefined ? { ...edit, id } : edit;
}

/** Undefined where nothing is different. What has not changed must be the same object to be found quickly. */
export function editBetween(before: unknown, after: unknown): Edit | undefined {
  if (before === after) return undefined;
  if (typeof before === 'string' && typeof after === 'string' && after.startsWith(before))
    return { at: before.length, more: after.slice(before.length) };
  if (!isObject(before) || !isObject(after) || Array.isArray(before) !== Array.isArray(after)) return { is: after };
  const edits: Record<string, Edit | null> = {};
  const editOf = Array.isArray(after) ? editOfEntry : editBetween;
  for (const name of Object.keys(after)) {
    const edit = after[name] === undefined ? undefined : editOf(before[name], after[name]);
    if (edit) edits[name] = edit;
  }
  const isShorter = Array.isArray(after) && after.length < (before as unknown as unknown[]).length;
  if (!Array.isArray(after))
    for (const name of Object.keys(before))
      if (before[name] !== undefined && after[name] === undefined) edits[name] = null;
  if (Object.keys(edits).length === 0 && !isShorter) return undefined;
  return { in: edits, ...(isShorter && { length: after.length as number }) };
}

/** Below 0 where the entry has gone. */
function placeOf(entries: unknown[], index: number, edit: Edit): number {
  const id = 'in' in edit ? edit.id : undefined;
  return id === undefined || idOf(entries[index]) === id ? index : entries.findIndex((entry) => idOf(entry) === id);
}

/** The value with an edit that may have been made to an earlier state of it. */
export function withEdit(value: unknown, edit: Edit): unknown {
  if ('is' in edit) return edit.is;
  if ('more' in edit) {
    if (typeof value !== 'string' || value.length < edit.at || value.startsWith(edit.more, edit.at)) return value;
    return value.slice(0, edit.at) + edit.more;
  }
  // Others may have taken away what it was a part of.
  if (Array.isArray(value)) {
    const changed = value.slice(0, edit.length);
    for (const [name, inner] of Object.entries(edit.in)) {
      const at = inner ? placeOf(changed, Number(name), inner) : -1;
      const isNext = at === changed.length && inner && 'is' in inner;
      if (inner && (at in changed || isNext)) changed[at] = withEdit(changed[at], inner);
    }
    return changed;
  }
  if (!isRecord(value)) return value;
  const members = new Map(Object.entries(value));
  for (const [name, inner] of Object.entries(edit.in)) {
    if (!inner) members.delete(name);
    else if (members.has(name) || 'is' in inner) members.set(name, withEdit(members.get(name), inner));
  }
  return Object.fromEntries(members);
}
