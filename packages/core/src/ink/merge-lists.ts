import { isRecord, type JsonRecord } from '../formats/index.ts';
import { canonicalText } from './hash.ts';

export interface Sides {
  preferTheirs: boolean;
  deleted: ReadonlySet<string>;
}

/** Makes one element of two versions, or of the only one there is. */
type Join = (preferred: JsonRecord, other: JsonRecord | undefined, sides: Sides) => JsonRecord;

const updatedAt = (element: JsonRecord): number => (typeof element.updatedAt === 'number' ? element.updatedAt : 0);

/** The version changed last, else the preferred one. */
export const latest: Join = (preferred, other) =>
  other && updatedAt(other) > updatedAt(preferred) ? other : preferred;

/** An element without an id is told from others by what it holds. */
function byId(list: unknown, deleted: ReadonlySet<string>): Map<string, JsonRecord> {
  const elements = new Map<string, JsonRecord>();
  for (const element of Array.isArray(list) ? list.filter(isRecord) : []) {
    const id = typeof element.id === 'string' ? element.id : canonicalText(element);
    if (!deleted.has(id) && !elements.has(id)) elements.set(id, element);
  }
  return elements;
}

/** The ids of a list in runs that only it has, each by the shared id that it follows. */
function ownRuns(ids: Iterable<string>, shared: { has(id: string): boolean }): Map<string | null, string[]> {
  let run: string[] = [];
  const runs = new Map<string | null, string[]>([[null, run]]);
  for (const id of ids) {
    if (shared.has(id)) {
      run = [];
      runs.set(id, run);
    } else run.push(id);
  }
  return runs;
}

/**
 * One order for both lists. New elements stay behind those that they followed,
 * and which list is named first makes no difference to them, so that all devices arrive at the same order.
 */
function joinOrder(preferred: ReadonlyMap<string, unknown>, other: ReadonlyMap<string, unknown>): string[] {
  const ownPreferred = ownRuns(preferred.keys(), other);
  const ownOther = ownRuns(other.keys(), preferred);
  const newAfter = (id: string | null): string[] => {
    const runs = [ownPreferred.get(id) ?? [], ownOther.get(id) ?? []];
    return runs.sort(([a = ''], [b = '']) => (a < b ? -1 : 1)).flat();
  };
  const shared = [...preferred.keys()].filter((id) => other.has(id));
  return [...newAfter(null), ...shared.flatMap((id) => [id, ...newAfter(id)])];
}

/** Two versions of a list of elements as one, without those deleted on either side. */
export function mergeList(mine: unknown, theirs: unknown, sides: Sides, join: Join = latest): JsonRecord[] {
  const [preferred, other] = (sides.preferTheirs ? [theirs, mine] : [mine, theirs]).map((list) =>
    byId(list, sides.deleted),
  ) as [Map<string, JsonRecord>, Map<string, JsonRecord>];
  return joinOrder(preferred, other).map((id) => {
    const element = preferred.get(id);
    return element ? join(element, other.get(id), sides) : join(other.get(id)!, undefined, sides);
  });
}

/** As `mergeList`, but no list when neither side has one. */
export const mergeOptionalList = (mine: unknown, theirs: unknown, sides: Sides): JsonRecord[] | undefined =>
  Array.isArray(mine) || Array.isArray(theirs) ? mergeList(mine, theirs, sides) : undefined;
