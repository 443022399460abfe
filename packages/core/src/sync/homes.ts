import { type MapNode, type MindMap, mapPath, mapToJson, parseCard, parseMapJson } from '../formats/index.ts';
import {
  baseName,
  cardsShown,
  insertNodes,
  parentOf,
  removeNodes,
  walkMapNodes,
  withNodesOf,
} from '../library/index.ts';
import type { Local } from './local.ts';
import { isMap } from './merge.ts';
import type { Entry, Plan } from './plan.ts';
import type { SyncResult } from './state.ts';

/** A card without a place in any map. */
export interface Homeless {
  since: number;
  /** The hash of a map's version that showed it. */
  map?: string;
}

interface Ports {
  local: Local;
  result: SyncResult;
  now(): number;
  /** Whether the set was brought back after a device had deleted it, maybe with all its maps. */
  wasDeleted(set: string): boolean;
}

/** A map of cards whose maps are all gone. Two devices that make one make the same. */
function mapOfCards(set: string, cards: ReadonlySet<string>): MindMap {
  const [root, ...children] = [...cards]
    .sort()
    .map((card) => ({ node: idOf(card, set), card, children: [] as MapNode[] }));
  return { id: root!.node, set, title: set, root: { ...root!, children } };
}

/** Another device may still be about to delete the card: its deletions come last. */
const PATIENCE = 600_000;

/** No copy of one, and no file of a document's folder. */
export const isCard = (path: string): boolean => /^[^./][^/]*\/cards\/[^/]+\.md$/.test(path);
const setOf = (path: string) => parentOf(parentOf(path));
const idOf = (card: string, set: string) => card.slice(set.length + 1);
const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
const isOneSided = ({ record, local, remote }: Entry) => record && !local !== !remote;

/**
 * Who deletes a card also takes it out of the maps. Where the card stays all the same, because another device has
 * changed it or had yet to send it, it would be in the library and nowhere to be seen.
 */
export function cardHomes(
  known: Readonly<Record<string, Homeless>> | undefined,
  { local, result, now, wasDeleted }: Ports,
) {
  const homeless = new Map(Object.entries(known ?? {}));
  /** The map version that showed a card before this run changed it, by the card's file. */
  const formerly = new Map<string, string | undefined>();

  const fileOf = (card: string) => card.replace(/\/([^/]*)$/, '/cards/$1.md');
  async function readMap({ key, local: here, place }: Entry): Promise<MindMap | null> {
    const bytes = await local.read(here?.path ?? place!);
    return bytes && parseMapJson(decode(bytes), setOf(key));
  }
  const mapsIn = (entries: readonly Entry[], set: string) =>
    entries.filter(({ key, local, remote }) => isMap(key) && setOf(key) === set && (local || remote));

  async function cardsIn(entries: readonly Entry[]): Promise<Set<string>> {
    const there = entries.filter(({ key, local, remote }) => isMap(key) && (local || remote));
    const maps = await Promise.all(there.map(readMap));
    return new Set(maps.flatMap((map) => (map ? [...cardsShown(map)] : [])));
  }
  const filesShown = async (entries: readonly Entry[], set: string) =>
    new Set(Array.from(await cardsIn(mapsIn(entries, set)), fileOf));

  /** The maps of a set with these cards in them again, as far as that changes them. */
  async function withCards(maps: readonly (readonly [Entry, MindMap])[], cards: ReadonlySet<string>) {
    const changed = new Map(maps);
    let missing = cards;
    for (const [entry, map] of maps) {
      const versions = new Set(Array.from(missing, (card) => homeless.get(fileOf(card))?.map));
      for (const hash of versions) {
        const bytes = hash ? await local.bases.get(hash) : null;
        const former = bytes && parseMapJson(decode(bytes), map.set);
        if (former?.id !== map.id) continue;
        const isMissing = ({ card }: MapNode) => missing.has(card);
        changed.set(entry, withNodesOf(former, changed.get(entry)!, isMissing));
        missing = missing.difference(cardsShown(changed.get(entry)!));
      }
    }
    const [largest] = maps.toSorted(([, a], [, b]) => cardsShown(b).size - cardsShown(a).size);
    if (missing.size > 0 && largest) {
      const map = changed.get(largest[0])!;
      // Another device that does the same gives the node the same id.
      const nodes = Array.from(missing, (card) => ({ node: idOf(card, map.set), card, children: [] }));
      changed.set(largest[0], insertNodes(map, map.root.node, nodes));
    }
    return maps.flatMap(([entry, map]) => (changed.get(entry) === map ? [] : [[entry, changed.get(entry)!] as const]));
  }

  /** Two devices may have found a card two places: the one that only stands for a place goes. */
  function withoutDoubles(maps: readonly (readonly [Entry, MindMap])[]): (readonly [Entry, MindMap])[] {
    const nodes = new Map<string, MapNode[]>();
    for (const [, map] of maps)
      walkMapNodes(map, (node) => nodes.set(node.card, [...(nodes.get(node.card) ?? []), node]));
    // A root can't go.
    const isDouble = (node: MapNode, map: MindMap) =>
      node !== map.root &&
      node.node === idOf(node.card, map.set) &&
      node.children.length === 0 &&
      nodes.get(node.card)!.length > 1;
    return maps.flatMap(([entry, map]) => {
      const doubles = new Set<string>();
      walkMapNodes(map, (node) => isDouble(node, map) && doubles.add(node.node));
      return doubles.size > 0 ? [[entry, removeNodes(map, doubles)] as const] : [];
    });
  }

  async function settleSet(entries: Entry[], set: string): Promise<void> {
    const due = entries.filter(({ key }) => setOf(key) === set && (isMap(key) || homeless.has(key)));
    if (!due.every((entry) => entry.local && entry.remote && !entry.local.changed && !entry.remote.changed)) return;
    const [cards, isMapless] = [new Set<string>(), !due.some(({ key }) => isMap(key))];
    const patience = isMapless && wasDeleted(set) ? 0 : PATIENCE;
    // A clock that was ahead for a while must not hide the card until then.
    const isRecent = ({ since }: Homeless) => Math.abs(now() - since) < patience;
    // Another device may still be sending the cards, and then the maps.
    if (isMapless && due.some(({ key }) => isRecent(homeless.get(key)!))) return;
    for (const { key, local: here } of due) {
      const place = homeless.get(key);
      if (!place || isRecent(place)) continue;
      const bytes = await local.read(here!.path);
      const card = bytes && parseCard(decode(bytes), set);
      // Some cards need no map: those that describe relations, and pictures that were only put by.
      const isPutBy = card && place.since > 0 && !place.map && card.image && !card.source && !card.title;
      if (!bytes) continue;
      if (card?.relation || isPutBy || (isMapless && !card)) homeless.delete(key);
      else cards.add(`${set}/${baseName(key).replace(/\.md$/, '')}`);
    }
    const maps: [Entry, MindMap][] = [];
    for (const entry of mapsIn(due, set)) {
      const map = await readMap(entry);
      if (map) maps.push([entry, map]);
    }
    if (maps.length === 0 && !isMapless) {
      // Nothing can be done before somebody has repaired a map.
      for (const card of cards) homeless.set(fileOf(card), { ...homeless.get(fileOf(card)), since: now() });
      return;
    }
    const shown = new Set(maps.flatMap(([, map]) => [...cardsShown(map)]));
    const missing = cards.difference(shown);
    // A card that went to this set with its source stays in the maps of the one that it came from.
    const elsewhere = missing.size > 0 ? await cardsIn(entries.filter(({ key }) => setOf(key) !== set)) : shown;
    for (const card of missing.intersection(elsewhere)) homeless.delete(fileOf(card));
    const lost = missing.difference(elsewhere);
    if (isMapless && lost.size > 0) {
      const first = mapOfCards(set, lost);
      const path = mapPath(first);
      const stat = await local.write(path, new TextEncoder().encode(mapToJson(first)), null);
      if (!stat) return;
      entries.push({ key: path, local: { path, stat, changed: true } });
      result.changed.push(path);
      return;
    }
    const added = await withCards(maps, lost);
    const changed = added.length > 0 ? added : withoutDoubles(maps);
    for (const [entry, map] of changed) {
      const { path, stat } = entry.local!;
      const written = await local.write(path, new TextEncoder().encode(mapToJson(map)), stat, true);
      if (!written) continue;
      entry.local = { path, stat: written, changed: true };
      result.changed.push(path);
    }
    if (changed.length > 0) return;
    for (const card of shown) homeless.delete(fileOf(card));
  }

  /** At once, as the run may be cut off before it can look again. */
  function watch(key: string, map?: string): void {
    formerly.set(key, map);
    if (!homeless.has(key)) homeless.set(key, { since: now(), map });
  }

  return {
    /** One side has deleted it, and the other's change keeps it. */
    keep({ key }: Entry): void {
      if (isCard(key)) homeless.set(key, { since: 0, map: formerly.get(key) });
    },

    /** Whether a folder without a set's file holds cards or maps all the same. */
    async isSet(entries: readonly Entry[], folder: string): Promise<boolean> {
      const items = entries.filter(
        ({ key, local: here }) => here && (isCard(key) || isMap(key)) && setOf(key) === folder,
      );
      for (const { key, local: here } of items.slice(0, 9)) {
        const bytes = await local.read(here!.path);
        if (bytes && (isMap(key) ? parseMapJson : parseCard)(decode(bytes), folder)) return true;
      }
      return false;
    },

    /** Puts cards back into the maps of sets on which both sides agree. */
    async settle(entries: Entry[]): Promise<void> {
      const there = new Set(entries.filter(({ local, remote }) => local || remote).map(({ key }) => key));
      const withMaps = new Set(Array.from(there, (key) => (isMap(key) ? setOf(key) : '')));
      for (const key of there)
        if (isCard(key) && !withMaps.has(setOf(key)) && !homeless.has(key)) homeless.set(key, { since: now() });
      if (homeless.size === 0) return;
      for (const key of homeless.keys()) if (!there.has(key)) homeless.delete(key);
      for (const set of new Set(Array.from(homeless.keys(), setOf))) await settleSet(entries, set);
    },

    /** Notes which cards are shown, before the plan changes the maps. */
    async lookBefore({ copies, deletions }: Plan): Promise<void> {
      const planned = [...copies.map(({ entry }) => entry), ...deletions.local, ...deletions.remote];
      const losesCards = planned.some((entry) => isCard(entry.key) && isOneSided(entry));
      for (const entry of planned) {
        const { key, record, local: here, remote } = entry;
        // New ones may come without a map: their sender may have been cut off, and then have deleted them.
        if (isCard(key) && !record) watch(key);
        // Whoever deletes a map may have been cut off before its cards.
        const isNews = losesCards || isOneSided(entry) || (here && remote?.changed);
        if (!isMap(key) || !record || !isNews) continue;
        const bytes = here && !here.changed ? await local.read(here.path) : await local.bases.get(record.hash);
        const map = bytes && parseMapJson(decode(bytes), setOf(key));
        for (const card of map ? cardsShown(map) : []) watch(fileOf(card), record.hash);
      }
    },

    /** Cards that one side has deleted while the other hung them up anew. */
    async takenUp(deletions: readonly Entry[], changedMaps: readonly Entry[]): Promise<Entry[]> {
      const found: Entry[] = [];
      const bySet = Map.groupBy(
        deletions.filter(({ key }) => isCard(key)),
        ({ key }) => setOf(key),
      );
      for (const [set, cards] of bySet) {
        const shown = await filesShown(changedMaps, set);
        found.push(...cards.filter(({ key }) => shown.has(key)));
      }
      return found;
    },

    /** Notes which cards no map shows any more. */
    async lookAfter(entries: readonly Entry[]): Promise<void> {
      const maps = entries.filter(({ key }) => isMap(key));
      for (const set of new Set(Array.from(formerly.keys(), setOf))) {
        const shown = await filesShown(maps, set);
        for (const key of shown) if (homeless.get(key)?.since !== 0) homeless.delete(key);
      }
    },

    /** Whether one more round can bring cards back into sight. */
    isUnsettled: (): boolean => homeless.values().some(({ since }) => since === 0),
    versions: (): Iterable<string> => homeless.values().flatMap(({ map }) => (map ? [map] : [])),
    state: () => (homeless.size > 0 ? Object.fromEntries(homeless) : undefined),
  };
}
