import { isRecord, type JsonRecord } from '../formats/index.ts';
import { LISTS } from './reconcile.ts';
import { sameValue } from './same.ts';

/** What turns one version of a document, page or band into the next. */
export interface InkDelta {
  /** Plain members with their new values. */
  set?: JsonRecord;
  /** Members that are gone. */
  unset?: string[];
  lists?: Record<string, ListDelta>;
}

interface ListDelta {
  /** New elements and new versions of old ones. */
  put?: JsonRecord[];
  /** What has changed in pages and bands, by their ids. */
  edit?: Record<string, InkDelta>;
  drop?: string[];
  /** All ids, where new elements do not simply stand behind the old ones. */
  order?: string[];
}

type Element = JsonRecord & { id: string };

const isElement = (value: unknown): value is Element => isRecord(value) && typeof value.id === 'string';

/** The elements by id; null for a list that holds anything else, or one id twice. */
function elementsOf(list: unknown): Map<string, Element> | null {
  if (!Array.isArray(list) || !list.every(isElement)) return null;
  const elements = new Map(list.map((element) => [element.id, element]));
  return elements.size === list.length ? elements : null;
}

const holdsElements = (element: JsonRecord): boolean => LISTS.some((key) => Array.isArray(element[key]));
const sameOrder = (a: readonly string[], b: readonly string[]): boolean =>
  a.length === b.length && a.every((id, at) => id === b[at]);

/** The order that elements get by themselves: the old ones as they stood, then the new ones. */
function naturalOrder(former: Iterable<string>, dropped: ReadonlySet<string>, put: readonly Element[]): string[] {
  const kept = [...former].filter((id) => !dropped.has(id));
  const known = new Set(kept);
  return [...kept, ...put.flatMap(({ id }) => (known.has(id) ? [] : [id]))];
}

function listDelta(former: Map<string, Element>, next: Map<string, Element>): ListDelta | null {
  const put: Element[] = [];
  const edit: Record<string, InkDelta> = {};
  for (const [id, element] of next) {
    const old = former.get(id);
    if (old && sameValue(old, element)) continue;
    if (old && holdsElements(old) && holdsElements(element)) edit[id] = inkDelta(old, element);
    else put.push(element);
  }
  const drop = [...former.keys()].filter((id) => !next.has(id));
  const order = [...next.keys()];
  const isNatural = sameOrder(naturalOrder(former.keys(), new Set(drop), put), order);
  const delta: ListDelta = {
    ...(put.length > 0 && { put }),
    ...(Object.keys(edit).length > 0 && { edit }),
    ...(drop.length > 0 && { drop }),
    ...(!isNatural && { order }),
  };
  return Object.keys(delta).length > 0 ? delta : null;
}

/** What of a document's next version is new, so that a device need not send all of it after each stroke. */
export function inkDelta(former: object, next: object): InkDelta {
  const [before, after] = [former, next] as [JsonRecord, JsonRecord];
  const set: JsonRecord = {};
  const lists: Record<string, ListDelta> = {};
  for (const [key, value] of Object.entries(after)) {
    const elements = LISTS.includes(key) ? elementsOf(value) : null;
    const old = elements && elementsOf(before[key]);
    const changed = elements && old && listDelta(old, elements);
    if (changed) lists[key] = changed;
    else if (!old && value !== undefined && !sameValue(before[key], value)) set[key] = value;
  }
  const unset = Object.keys(before).filter((key) => before[key] !== undefined && after[key] === undefined);
  return {
    ...(Object.keys(set).length > 0 && { set }),
    ...(unset.length > 0 && { unset }),
    ...(Object.keys(lists).length > 0 && { lists }),
  };
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

function applyToList(former: Map<string, Element>, delta: JsonRecord): Element[] | null {
  const { put = [], edit = {}, drop = [], order } = delta;
  if (!Array.isArray(put) || !put.every(isElement) || !isRecord(edit) || !isTexts(drop)) return null;
  const next = new Map(former);
  for (const id of drop) next.delete(id);
  for (const element of put) next.set(element.id, element);
  for (const [id, change] of Object.entries(edit)) {
    const old = former.get(id);
    const edited = old && applyInkDelta(old, change);
    if (!isElement(edited)) return null;
    next.set(id, edited);
  }
  if (order === undefined) return [...next.values()];
  if (!isTexts(order) || order.length !== next.size || new Set(order).size !== next.size) return null;
  const ordered = order.flatMap((id) => next.get(id) ?? []);
  return ordered.length === next.size ? ordered : null;
}

/** The next version of a document; null for a delta that can't be read or was made for another version. */
export function applyInkDelta(former: JsonRecord, delta: unknown): JsonRecord | null {
  if (!isRecord(delta)) return null;
  const { set = {}, unset = [], lists = {} } = delta;
  if (!isRecord(set) || !isTexts(unset) || !isRecord(lists)) return null;
  const next: JsonRecord = { ...former, ...set };
  for (const key of unset) delete next[key];
  for (const [key, change] of Object.entries(lists)) {
    const elements = elementsOf(former[key]);
    const list = elements && isRecord(change) ? applyToList(elements, change) : null;
    if (!list) return null;
    next[key] = list;
  }
  return next;
}
