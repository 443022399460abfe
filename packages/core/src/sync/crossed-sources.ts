import { parseCard, rewriteCard } from '../formats/index.ts';
import { setOf, withSourceOf } from '../library/index.ts';
import { isCard, textOfCard } from './merge.ts';
import { isSource, within } from './namesakes.ts';
import type { Entry } from './plan.ts';
import type { Round } from './round.ts';
import type { Run } from './run.ts';

/**
 * A source that goes to another set takes the cards along that its device knows of. Those that were cut from it meanwhile
 * on another one stay, and remember where it is now. It comes before the source is deleted in the set that it has left.
 */
export async function followCrossedSources(
  { options, records, result }: Run,
  round: Round,
  due: Set<Entry>,
  surveyed: readonly Entry[],
): Promise<void> {
  const { local, state } = options;
  const left = [...due].filter((entry) => isSource(entry) && entry.record!.size > 0);
  if (left.length === 0) return;
  // One that was there before is a copy, and its cards have nothing to do with it.
  const isNew = (entry: Entry) => isSource(entry) && !state.files[entry.key] && records.has(entry.key);
  const arrived = Map.groupBy(surveyed.filter(isNew), ({ key }) => records.get(key)!.hash);

  /** Some of the cards have just come. */
  let now: Awaited<ReturnType<typeof local.walk>> | undefined;

  async function follow(card: Entry, source: Entry, to: Entry): Promise<boolean> {
    const path = card.local?.path ?? card.place!;
    // Before it is read: somebody may write in it at any moment.
    now ??= await local.walk();
    const stat = now.get(path);
    const bytes = await local.read(path);
    const former = bytes && textOfCard(bytes);
    const found = former && parseCard(former, setOf(path));
    if (!found || found.source !== within(source.key)) return true;
    const { anchor, ...rest } = withSourceOf(found, {});
    const origin = { set: setOf(to.key), source: within(to.key), ...(anchor && { anchor }) };
    const text = new TextEncoder().encode(rewriteCard(former, { ...rest, origin }));
    round.overtaken.add(card);
    if (!stat || !(await local.write(path, text, stat, true))) return false;
    result.changed.push(path);
    return true;
  }

  for (const source of left) {
    const there = arrived.get(source.record!.hash) ?? [];
    const [to] = there;
    if (!to || there.some(({ key }) => setOf(key) === setOf(source.key))) continue;
    const stay = surveyed.filter((entry) => isCard(entry.key) && setOf(entry.key) === setOf(source.key));
    for (const card of stay) {
      if (due.has(card) || !(card.local || card.remote) || (await follow(card, source, to))) continue;
      // Somebody writes in it just now.
      due.delete(source);
      round.overtaken.add(source);
    }
  }
}
