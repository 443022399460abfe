import { parseCard, parseSetMeta, SET_FILE } from '../formats/index.ts';
import { baseName, joinPath, setOf } from '../library/index.ts';
import { mdImageRefs } from '../text/index.ts';
import { isNoRoom } from './failures.ts';
import { isCard } from './homes.ts';
import { citesAnew, textOfCard } from './merge.ts';
import type { Entry, Plan, Side } from './plan.ts';
import type { Round } from './round.ts';
import type { Run } from './run.ts';

/** Whether the card shows a picture or a source that its earlier version does not, and that may lie in its set alone. */
function showsMore(now: Uint8Array, before: Uint8Array): boolean {
  const [pictures, former] = [now, before].map((bytes) => {
    const text = textOfCard(bytes);
    const card = parseCard(text, '');
    return new Set([...mdImageRefs(text), ...[card, ...(card?.parts ?? [])].map((piece) => piece?.image)]);
  }) as [Set<string | undefined>, Set<string | undefined>];
  return citesAnew(now, before) || pictures.difference(former).size > 0;
}

/**
 * Cards that one side has put into another set while the other wrote in them. What was written follows them there, and
 * then they leave their former set. Both stay where both sides have changed the same passage.
 */
export function crossedCards({ options, steps, failures }: Run, round: Round, { copies }: Plan, surveyed: Entry[]) {
  const { local, merge } = options;
  const isAlone = (entry: Entry) => entry.record && !entry.local !== !entry.remote && isCard(entry.key);
  const written = copies.map(({ entry }) => entry).filter(isAlone);
  // One that a side has lost since may be about to go itself.
  const isStaying = ({ key, record, local, remote }: Entry) => isCard(key) && (!record || (local && remote));
  const staying = Map.groupBy(written.length > 0 ? surveyed.filter(isStaying) : [], ({ key }) => baseName(key));

  async function read({ local: here, remote }: Entry, side: Side): Promise<Uint8Array | null | undefined> {
    if (side === 'local') return here && local.read(here.path);
    return remote && (await steps.readThere(remote)).bytes;
  }

  /** A copied set has the same cards, and the time at which the first one was made. */
  async function whenMade({ key }: Entry): Promise<string | undefined> {
    const file = surveyed.find((entry) => entry.key === joinPath(setOf(key), SET_FILE));
    const bytes = file && (await read(file, file.local ? 'local' : 'remote'));
    return (bytes && parseSetMeta(new TextDecoder().decode(bytes), ''))?.created;
  }

  async function canFollow(card: Entry, there: Entry, side: Side): Promise<boolean> {
    const now = await read(card, side === 'local' ? 'remote' : 'local');
    const [other, agreed] = [await read(there, side), await local.bases.get(card.record!.hash)];
    if (!now || !other || !agreed || showsMore(now, agreed)) return false;
    const [own, moved] = [now, other].map((bytes) => parseCard(textOfCard(bytes), ''));
    if (!own?.created || own.created !== moved?.created) return false;
    if (!(merge(card.key, now, other, false, agreed) instanceof Uint8Array)) return false;
    return (await whenMade(card)) !== (await whenMade(there));
  }

  return {
    written,
    async follow(card: Entry): Promise<void> {
      const side = card.local ? 'remote' : 'local';
      const [there, ...others] = (staying.get(baseName(card.key)) ?? []).filter((other) => other[side]);
      if (!there || others.length > 0 || round.mustWait(there) || !(await canFollow(card, there, side))) return;
      try {
        // Until it is there, the one that stays has it all.
        await steps.takeOver({ ...card, [side]: there[side] });
      } catch (error) {
        if (!isNoRoom(error)) throw error;
        failures.noteFull([card], error);
      }
    },
  };
}
