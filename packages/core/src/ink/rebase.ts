import { isRecord, type JsonRecord, recordsIn } from '../formats/index.ts';
import { mergeTexts } from '../text/index.ts';
import type { InkDoc } from './documents.ts';
import { LISTS } from './reconcile.ts';
import { sameValue } from './same.ts';

const byId = (list: unknown) => new Map(recordsIn(list).map((element) => [element.id, element]));

/** Whether a page or band holds something that its former version did not. */
const hasGained = (former: JsonRecord, holder: JsonRecord): boolean =>
  LISTS.some((key) => {
    const had = byId(former[key]);
    return recordsIn(holder[key]).some(({ id }) => !had.has(id));
  });

function rebaseList(baseList: unknown, editedList: unknown, ontoList: unknown): unknown[] {
  if (baseList === ontoList && Array.isArray(editedList)) return editedList;
  const [base, edited, onto] = [byId(baseList), byId(editedList), byId(ontoList)];
  // What the edit brought, by the element that it follows; what it put last stays last.
  const added = new Map<unknown, JsonRecord[]>();
  const first: JsonRecord[] = [];
  let run = first;
  for (const [id, element] of edited) {
    if (onto.has(id)) {
      run = [];
      added.set(id, run);
    } else if (!sameValue(base.get(id), element)) run.push(element);
  }
  const last = run.splice(0);
  const kept = recordsIn(ontoList).flatMap((element) => {
    const [former, wanted] = [base.get(element.id), edited.get(element.id)];
    if (former && !wanted && !hasGained(former, element)) return [];
    return [former && wanted ? rebaseRecord(former, wanted, element) : element, ...(added.get(element.id) ?? [])];
  });
  return [...first, ...kept, ...last];
}

/** A board item's data is merged field by field; of words that both sides typed, none are lost. */
function rebaseField(key: string, base: unknown, edited: unknown, onto: unknown): unknown {
  if (key === 'data' && isRecord(base) && isRecord(edited) && isRecord(onto)) return rebaseRecord(base, edited, onto);
  if (key !== 'text' || typeof edited !== 'string' || typeof onto !== 'string') return edited;
  return mergeTexts(typeof base === 'string' ? base : '', edited, onto);
}

function rebaseRecord(base: JsonRecord, edited: JsonRecord, onto: JsonRecord): JsonRecord {
  if (base === edited) return onto;
  const changed = Object.keys({ ...base, ...edited }).filter((key) => !sameValue(base[key], edited[key]));
  if (changed.length === 0) return onto;
  const result = { ...onto };
  for (const key of changed) {
    if (LISTS.includes(key)) result[key] = rebaseList(base[key], edited[key], onto[key]);
    else if (edited[key] === undefined) delete result[key];
    else result[key] = rebaseField(key, base[key], edited[key], onto[key]);
  }
  return result;
}

/**
 * Three-way merge: makes in `onto` the edit that led from `base` to `edited`. Elements that the edit left alone stay
 * the very objects of `onto`, and a page that others wrote on meanwhile is not removed.
 */
export const rebaseInk = <T extends InkDoc>(base: T, edited: T, onto: T): T =>
  rebaseRecord(...([base, edited, onto] as unknown as [JsonRecord, JsonRecord, JsonRecord])) as unknown as T;
