import { cardToMarkdown, parseCard } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { annotationPath, baseName, freeFileName, joinPath, parentOf, withMovedSources } from '../library/index.ts';
import type { SyncOptions } from './engine.ts';
import { isCard, needsBase } from './merge.ts';
import { textMergeable } from './paths.ts';
import type { Entry } from './plan.ts';
import { StatusError } from './remote.ts';
import type { SyncResult } from './state.ts';

const SOURCE = /^[^/]+\/sources\/(?:[^./][^/]*\/)*[^./][^/]*$/;

/** A source that each side has taken in without knowing of the other's. */
export const isNewOnBoth = ({ key, record, forgotten, local, remote }: Entry): boolean =>
  !record && !forgotten && Boolean(local && remote) && SOURCE.test(key);

/** Two books under one name, as their sizes tell already. */
export const areNamesakes = (entry: Entry): boolean =>
  isNewOnBoth(entry) &&
  !needsBase(entry.key) &&
  entry.remote!.stat.size > 0 &&
  entry.remote!.stat.size !== entry.local!.stat.size;

/**
 * Gives this device's source a free name, so that the other side's can have the old one. What was written over it and
 * the cards that were cut from it here go with it. Then it fails with status 412, as the run must look again. It does
 * nothing to two versions of one source, which a card on both sides cites, nor to a text that nothing here cites.
 */
export async function makeRoom(
  { key, local: own }: Entry,
  entries: readonly Entry[],
  { local, onSourceMoved }: Pick<SyncOptions, 'local' | 'onSourceMoved'>,
  result: SyncResult,
): Promise<void> {
  const set = key.slice(0, key.indexOf('/'));
  const inSet = entries.filter((entry) => entry.key.startsWith(`${set}/`) && (entry.local || entry.remote));
  const sources = inSet.filter((entry) => SOURCE.test(entry.key));
  const name = freeFileName(
    baseName(key),
    sources.map((entry) => baseName(entry.key)),
  );
  const to = joinPath(parentOf(key), name);
  const within = (path: string) => path.slice(set.length + 1);
  const moved = new Map([[within(key), within(to)]]);

  const cards: { path: string; expected: NonNullable<Entry['local']>['stat']; text: string }[] = [];
  let [isCited, isShared] = [false, false];
  for (const { key: path, local: listed, remote, record } of inSet) {
    if (!listed || record?.foreign || !isCard(path)) continue;
    const bytes = await local.read(listed.path);
    const card = bytes && parseCard(new TextDecoder().decode(bytes), set);
    const after = card && withMovedSources(card, moved);
    // An earlier run may have been cut off between the cards and their source.
    isCited ||= Boolean(after || card?.source === within(to));
    if (!after) continue;
    isShared ||= Boolean(remote && !record);
    cards.push({ path: listed.path, expected: listed.stat, text: cardToMarkdown(after) });
  }
  const [writing, writingThere] = [annotationPath(own!.path), annotationPath(to)];
  const annotated = inSet.find((entry) => entry.local?.path === writing)?.local;
  if (isShared || (textMergeable(key) && !isCited && !annotated)) return;

  const require = (path: string, isDone: unknown) => {
    if (!isDone) throw new StatusError(path, 412);
    result.changed.push(path);
  };
  for (const { path, expected, text } of cards)
    require(path, await local.write(path, new TextEncoder().encode(text), expected, true));
  if (annotated) require(writingThere, await local.move(writing, writingThere, annotated.stat));
  require(to, await local.move(own!.path, to, own!.stat));
  onSourceMoved?.(set, within(key), within(to));
  result.changed.push(own!.path);
  result.conflicts.push(
    `${key} — ${tx('两台设备各有一份同名的原文：两份都留下了，这台设备的改名为「{name}」，它的摘录和批注也跟着它', { name })}`,
  );
  throw new StatusError(key, 412);
}
