import { parseCard, parseSetMeta, rewriteCard, type SetMeta, setMetaToJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import {
  annotatedName,
  annotationPath,
  baseName,
  clearedFor,
  freeFileName,
  isAnnotationPath,
  joinPath,
  parentOf,
  renamedIn,
  setOf,
  sourceKindOf,
  withMovedSources,
} from '../library/index.ts';
import { createQueue } from '../queue/index.ts';
import type { Local, LocalStat } from './local.ts';
import { citesAnew, isCard, isSetFile, needsBase, textOfCard } from './merge.ts';
import { inText, isCanvas } from './paths.ts';
import type { Entry, Listed } from './plan.ts';
import { StatusError } from './remote.ts';
import type { SyncOptions } from './run.ts';
import type { FileRecord, SyncResult } from './state.ts';

/** What is known of sources and cards without a record, so that a run that is cut leaves no doubt about them. */
export interface Origins {
  /** Those that were taken in or written here, and may have been sent. */
  own?: string[];
  /** Sources that both sides have from elsewhere, such as a backup: what differs there are versions of one. */
  versions?: string[];
  /** Sources that are making room, with the names that they were to get. */
  moving?: Record<string, string[]>;
}

interface Ports extends Pick<SyncOptions, 'local' | 'onSourceMoved'> {
  records: Map<string, FileRecord>;
  result: SyncResult;
  checkpoint(): Promise<void>;
}

const SOURCE = /^[^/]+\/sources\/(?:[^./][^/]*\/)*[^./][^/]*$/;
export const isSource = ({ key }: Entry) => SOURCE.test(key) && sourceKindOf(key) !== undefined;
/** Which cards a source takes along. */
export type Follows = (card: Entry) => boolean | Promise<boolean>;

export const within = (path: string) => path.slice(path.indexOf('/') + 1);

/** A source that each side has taken in without knowing of the other's. */
export const isNewOnBoth = (entry: Entry): boolean =>
  !entry.record && !entry.isVersion && Boolean(entry.local && entry.remote) && isSource(entry);

const differInSize = ({ local, remote }: Entry) => remote!.stat.size > 0 && remote!.stat.size !== local!.stat.size;

/** What to tell of a file that gave nothing: others may just have taken it away, or put another in its place. */
export async function whyUnread(local: Pick<Local, 'isGone' | 'hash'>, path: string): Promise<StatusError> {
  const hasChanged = (await local.isGone(path)) || (await local.hash(path)) !== null;
  return hasChanged
    ? new StatusError(path, 412)
    : new StatusError(tx('读不了本机的文件「{path}」，它还没有同步', { path: inText(path) }), 403);
}

/** Of two new sources with one name, this device's makes room for the other side's. */
export function sourceOrigins(
  known: Origins | undefined,
  { local, onSourceMoved, records, result, checkpoint }: Ports,
) {
  const own = new Set(known?.own);
  const versions = new Set(known?.versions);
  const moving = new Map(Object.entries(known?.moving ?? {}));
  let surveyed: readonly Entry[] = [];
  /** Not in the entries, so that a merge which has read the card before does not replace it. */
  const rewritten = new Map<string, LocalStat>();
  const inTurn = createQueue();

  const isOwnCard = ({ key, record, remote }: Entry): boolean =>
    isCard(key) && (record ? !record.foreign : !remote || own.has(key));

  async function readCard({ path }: NonNullable<Entry['local']>) {
    const bytes = await local.read(path);
    const text = bytes && textOfCard(bytes);
    if (text !== null) return { text, card: parseCard(text, setOf(path)) };
    throw await whyUnread(local, path);
  }

  /** Where a set was copied by other means than the sync, only a source that new cards alone cite is a new one. */
  async function findVersions(inSet: readonly Entry[]): Promise<void> {
    const cards = inSet.filter((entry) => entry.local && isCard(entry.key));
    if (!cards.some(({ remote }) => remote)) return;
    // The other side may still be sending its own.
    const sources = inSet.filter((entry) => entry.local && isSource(entry) && !isCanvas(entry.key));
    const cited = { byNew: new Set<string>(), byCopied: new Set<string>() };
    for (const card of sources.some((entry) => !entry.remote || differInSize(entry)) ? cards : []) {
      const found = (await readCard(card.local!).catch(() => null))?.card;
      for (const { source } of found ? [found, ...(found.parts ?? [])] : [])
        if (source) cited[card.remote ? 'byCopied' : 'byNew'].add(source);
    }
    for (const { key } of sources)
      if (cited.byCopied.has(within(key)) || !cited.byNew.has(within(key))) versions.add(key);
  }

  const inSetOf = ({ key }: Entry) =>
    surveyed.filter((entry) => setOf(entry.key) === setOf(key) && (entry.local || entry.remote));
  const require = (path: string, isDone: unknown) => {
    if (!isDone) throw new StatusError(path, 412);
    result.changed.push(path);
  };

  async function rewrite({ path, stat }: Listed<LocalStat>, text: string): Promise<void> {
    const now = await local.write(path, new TextEncoder().encode(text), rewritten.get(path) ?? stat, true);
    require(path, now);
    rewritten.set(path, now!);
  }

  async function readMeta({ key }: Entry): Promise<{ file: Listed<LocalStat>; meta: SetMeta } | undefined> {
    const file = inSetOf({ key }).find((entry) => isSetFile(entry.key))?.local;
    const bytes = file && (await local.read(file.path));
    const meta = bytes && parseSetMeta(new TextDecoder().decode(bytes), setOf(key));
    return file && meta ? { file, meta } : undefined;
  }

  /** The set's file says when each source was added, by which it is known again. */
  async function renameInSet(entry: Entry, former: readonly string[], to: string, isBegun: boolean): Promise<void> {
    const { file, meta } = (await readMeta(entry)) ?? {};
    if (!file || !meta) return;
    // An earlier run may have renamed it there.
    const cleared = isBegun ? meta : clearedFor(meta, baseName(entry.key), baseName(to));
    const after = former.reduce((now, from) => renamedIn(now, baseName(from), baseName(to)), cleared);
    if (after !== meta) await rewrite(file, setMetaToJson(after));
  }

  /** Whether the card names its sources as this device does. */
  async function hasOwnNames(card: Entry): Promise<boolean> {
    if (isOwnCard(card)) return true;
    const { record, local: here } = card;
    const [now, agreed] = [await local.read(here!.path), record && (await local.bases.get(record.hash))];
    return Boolean(here!.changed && now && agreed && citesAnew(now, agreed));
  }

  async function nameBeside({ key }: Entry, begun: string[], writing?: Listed<LocalStat>): Promise<string> {
    const taken = inSetOf({ key }).flatMap((entry) => {
      if (SOURCE.test(entry.key)) return baseName(entry.key);
      return isAnnotationPath(entry.key) && entry.local !== writing ? annotatedName(baseName(entry.key)) : [];
    });
    const isFree = (path: string) => freeFileName(baseName(path), taken) === baseName(path);
    // A third device may be about to send one of the next name.
    const named = Object.keys((await readMeta({ key }))?.meta.sourceAdded ?? {});
    return begun.findLast(isFree) ?? joinPath(parentOf(key), freeFileName(baseName(key), [...taken, ...named]));
  }

  /** Has the cards cite a source by its new name; false when none had to change. */
  async function recite(entry: Entry, former: readonly string[], to: string, follows: Follows): Promise<boolean> {
    const moved = new Map(former.map((path) => [within(path), within(to)]));
    let isChanged = false;
    for (const card of inSetOf(entry).filter((entry) => entry.local && isCard(entry.key))) {
      const { text, card: found } = await readCard(card.local!);
      const after = found && withMovedSources(found, moved);
      if (!after || !(await follows(card))) continue;
      await rewrite(card.local!, rewriteCard(text, after));
      isChanged = true;
    }
    return isChanged;
  }

  /**
   * Moves a source with what is written over it, and has the cards follow. Without a new name it goes beside the one
   * that it has.
   */
  async function move(entry: Entry, follows: Follows, wanted?: string): Promise<string> {
    const { key, local: listed } = entry;
    const inSet = inSetOf(entry);
    const findLocal = (path: string) => inSet.find((entry) => entry.key === path)?.local;
    // An earlier run may have been cut off between the cards and their source, and its name be taken since.
    const begun = (moving.get(key) ?? []).filter((path) => !findLocal(path));
    const writing = [key, ...begun].map((path) => findLocal(annotationPath(path))).find(Boolean);
    const to = wanted ?? (await nameBeside(entry, begun, writing));
    if (!begun.includes(to)) {
      moving.set(key, [...begun, to]);
      await checkpoint();
    }

    const former = [key, listed!.path, ...begun].filter((path) => path !== to);
    await recite(entry, former, to, follows);
    await renameInSet(entry, former, to, begun.includes(to));
    // This disk may spell the set's folder otherwise.
    const place = joinPath(setOf(listed!.path), within(to));
    const writingThere = annotationPath(place);
    if (writing && writing.path !== writingThere)
      require(writingThere, await local.move(writing.path, writingThere, writing.stat));
    require(place, await local.move(listed!.path, place, listed!.stat));
    moving.delete(key);
    onSourceMoved?.(setOf(listed!.path), within(listed!.path), within(to));
    result.changed.push(listed!.path);
    return to;
  }

  async function moveAside(entry: Entry): Promise<void> {
    const name = baseName(await move(entry, hasOwnNames));
    result.conflicts.push(
      `${entry.key} — ${tx('两台设备各有一份同名的原文：两份都留下了，这台设备的改名为「{name}」，它的摘录和批注也跟着它', { name })}`,
    );
  }

  return {
    move,
    recite,
    noteVersion: (path: string): unknown => versions.add(path),
    noteNamesakes(entry: Entry): void {
      versions.delete(entry.key);
      records.delete(entry.key);
      delete entry.isVersion;
      entry.areTwo = true;
    },

    /** Comes before anything is compared or transferred, which would remove the signs. */
    async survey(entries: readonly Entry[]): Promise<void> {
      surveyed = entries;
      rewritten.clear();
      const isUnsettled = new Set(entries.filter((entry) => entry.local && !entry.record).map(({ key }) => key));
      for (const list of [own, versions, moving])
        for (const key of list.keys()) if (!isUnsettled.has(key)) list.delete(key);
      const sets = Map.groupBy(entries, ({ key }) => setOf(key));
      for (const inSet of sets.values())
        if (!inSet.some(({ key, record }) => record || own.has(key))) await findVersions(inSet);
      for (const entry of entries) if (versions.has(entry.key)) entry.isVersion = true;
    },

    /** The entry loses its record. */
    forget(entry: Entry): void {
      if (!entry.record || !isSource(entry)) return;
      entry.isVersion = true;
      versions.add(entry.key);
    },

    /** Whether it must make room before any card is sent: its date or size tells, or it had begun to. */
    isInTheWay: (entry: Entry): boolean =>
      moving.has(entry.key) || entry.areTwo || (isNewOnBoth(entry) && !needsBase(entry.key) && differInSize(entry)),

    /**
     * Gives this device's source a free name. What was written over it and the cards that were cut from it here go with
     * it. Then it fails with status 412, as the run must look again.
     */
    makeRoom(entry: Entry): Promise<never> {
      return inTurn(async () => {
        await moveAside(entry);
        throw new StatusError(entry.key, 412);
      });
    },

    /** Must be known before the first of these is sent, and before others' come to lie among them. */
    async noteOwn(entries: readonly Entry[]): Promise<void> {
      const fresh = entries.filter((entry) => entry.local && !entry.record && !own.has(entry.key));
      const sources = fresh.filter((entry) => isSource(entry) && !entry.isVersion);
      const sets = new Set(sources.map(({ key }) => setOf(key)));
      const cards = fresh.filter(({ key, remote }) => !remote && isCard(key) && sets.has(setOf(key)));
      for (const { key } of [...sources, ...cards]) own.add(key);
      if (sources.length > 0) await checkpoint();
    },

    isOwnCard,

    state(): Origins | undefined {
      const isOpen = (key: string) => !records.has(key);
      const origins: Origins = {
        own: [...own].filter(isOpen),
        versions: [...versions].filter(isOpen),
        moving: Object.fromEntries(moving),
      };
      return Object.values(origins).some((list) => Object.keys(list).length > 0) ? origins : undefined;
    },
  };
}
