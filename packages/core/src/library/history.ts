import { type Card, cardPath, cardToMarkdown, type MindMap } from '../formats/index.ts';
import { type CardPatch, departuresOf } from './crossing.ts';
import type { LibraryState } from './library-state.ts';
import { mergeFields } from './merge-fields.ts';
import { mergeMapEdits } from './merge-maps.ts';
import type { EditOverlay } from './overlay.ts';
import { plan } from './partial-library.ts';
import { type Joining, Passage } from './passage.ts';
import { baseName, setOf } from './paths.ts';
import { withoutLostEdits } from './steps-aside.ts';
import type { Origin, UndoStep, VaultPatch } from './types.ts';
import { nameOf, requireNone, requireSeen, sourceLabel } from './unseen.ts';
import { goneSet, noSuchSet, turned, type Written, writePatches } from './writing.ts';

/** Puts a step that is on disk on top of the history. */
export function pushStep(vault: LibraryState, step: UndoStep, written: Written = new Map()): void {
  vault.steps.push(step, vault.nextSeq());
  touchLater(vault, written);
}

export async function edit<Result>(
  vault: LibraryState,
  label: string,
  mutate: (overlay: EditOverlay) => Result,
  origin: Origin,
  mergeWith?: Joining,
): Promise<Result> {
  const { result, patches } = plan(vault, mutate);
  vault.underWay.add(patches);
  try {
    await requireSeen(vault, patches);
    await record(vault, { label, origin, patches }, mergeWith);
    return result;
  } finally {
    vault.underWay.delete(patches);
  }
}

/** Writes the step's patches and puts it on top of the history, or into the step there when that may take it in. */
export async function record(
  vault: LibraryState,
  { label, origin, patches }: UndoStep,
  mergeWith?: Joining,
): Promise<void> {
  if (patches.length === 0) return;
  const previous = vault.undoStack.at(-1);
  const passage = mergeWith instanceof Passage ? mergeWith : undefined;
  const joins = mergeWith instanceof Passage ? (last: UndoStep) => last === mergeWith.step : mergeWith;
  const step = previous && joins?.(previous) ? previous : { label, origin, patches: [] };
  const written: Written = new Map();
  vault.underWay.add(patches);
  try {
    await writePatches(vault, patches, { written });
  } finally {
    vault.underWay.delete(patches);
    // What was written before a failure can be undone like any step.
    if (written.size > 0) {
      for (const patch of written.keys()) addPatch(step, patch);
      pushStep(vault, step, written);
      if (passage) passage.step = step;
      vault.announce();
    }
  }
}

/** What goes on with the last patch joins it: an undo of long typing then writes the card once. */
function addPatch({ patches }: UndoStep, patch: VaultPatch): void {
  const last = patches.at(-1);
  const goesOn = last?.kind === 'card' && patch.kind === 'card' && last.after && last.after === patch.before;
  if (goesOn && patch.after) patches[patches.length - 1] = { ...last, after: patch.after };
  else patches.push(patch);
}

/** What others changed after its own write, but before the last one of its step, is newer than that. */
function touchLater(vault: LibraryState, written: Written): void {
  for (const [{ key }, seq] of written) if ((vault.touchedAt.get(key) ?? 0) > seq) vault.touch(key);
}

type ItemPatch = Extract<VaultPatch, { kind: 'card' | 'map' }>;

/** Takes the next step back, or does it again, and moves it onto the other stack. It was asked for when `seen` was `seq`. */
export async function revert(vault: LibraryState, redo: boolean, seen: number): Promise<UndoStep | undefined> {
  const step = (redo ? vault.redoStack : vault.undoStack).at(-1);
  if (!step) return undefined;
  const asked = withoutLostEdits(vault, redo ? step.patches.map((patch) => ({ ...patch })) : turned(step.patches));
  const lost = goneSet(vault, asked);
  if (lost !== undefined) {
    // Others have deleted the set. What is written there would be in no collection.
    vault.skipStep(redo);
    throw noSuchSet(lost);
  }
  const departures = departuresOf(vault, asked);
  await vault.reloadPaths([...departures.values()].map(({ before }) => cardPath(before!)));
  // What others write in a card that goes to another set goes along.
  const leaving = new Set<VaultPatch>(departures.values());
  await requireSeen(
    vault,
    asked.filter((patch) => !leaving.has(patch)),
  );
  // Whoever asked for this could not know of what others wrote since.
  // A text that was only read again is none.
  const isNews = ({ kind, key, before, after }: VaultPatch) => {
    if (kind !== 'card' || !before || !after || (vault.touchedAt.get(key) ?? 0) <= seen) return false;
    const now = vault.cards.get(key);
    return now !== undefined && cardToMarkdown(now) !== cardToMarkdown(before);
  };
  requireNone(asked.filter(isNews).map((patch) => nameOf(vault, patch)));
  const since = vault.stepAt.get(step) ?? 0;
  const patches = fromNow(vault, asked, !redo, { departures, since });
  const written: Written = new Map();
  try {
    await writePatches(vault, patches, { since, written, undoing: !redo });
  } catch (error) {
    // The step stays where it is, with what is left of it; the next try goes on from there.
    const left = asked.filter((_, at) => !written.has(patches[at] as VaultPatch));
    step.patches = redo ? left : turned(left);
    vault.steps.noteHalfway(step, written.keys());
    vault.announce();
    throw error;
  }
  const done = [...(vault.steps.halfway.get(step) ?? []), ...written.keys()];
  step.patches = redo ? done : turned(done);
  noteMaking(vault, asked, redo, departures);
  vault.steps.turnOver(redo, vault.nextSeq());
  touchLater(vault, written);
  vault.announce();
  return step;
}

const idOf = (key: string): string => key.slice(setOf(key).length + 1);

/** Remembers the cards that an undo has taken out of the world, wherever other steps may have put them. */
function noteMaking(
  vault: LibraryState,
  asked: readonly VaultPatch[],
  redo: boolean,
  departures: ReadonlyMap<string, CardPatch>,
): void {
  const leaving = new Set([...departures.values()].map(({ key }) => key));
  for (const { kind, key, before, after } of asked) {
    if (kind !== 'card' || leaving.has(key)) continue;
    if (redo && !before) vault.steps.noteMade(idOf(key));
    if (!redo && !after) vault.steps.noteUnmade(idOf(key));
  }
}

/** What was done to a card that has gone to another set since then is done to it there. */
function afterCard(vault: LibraryState, patch: ItemPatch): ItemPatch {
  if (patch.kind !== 'card' || !patch.before || vault.cards.has(patch.key)) return patch;
  const key = vault.presentCard(patch.key);
  const card = vault.cards.get(key);
  if (!card) return patch;
  return { ...patch, key, before: card, after: patch.after && mergeFields(patch.before, card, patch.after) };
}

/**
 * The patches as they begin from what is there now; of a map, the nodes that others added stay, and of a card that goes to
 * another set, the words that were written since.
 */
function fromNow(
  vault: LibraryState,
  patches: readonly VaultPatch[],
  undoing: boolean,
  { departures, since }: { departures: ReadonlyMap<string, CardPatch>; since: number },
): VaultPatch[] {
  const now = new Map<string, Card | MindMap | null>();
  return patches.map((asked) => {
    if (asked.kind === 'source' || asked.kind === 'move') return { ...asked };
    const moved = now.has(`card ${asked.key}`) ? asked : afterCard(vault, asked);
    // What this very step brings back must not go again.
    const patch = departures.has(moved.key) ? asked : moved;
    const { kind, key, before } = patch;
    const id = `${kind} ${key}`;
    const current = now.has(id)
      ? now.get(id)
      : ((kind === 'card' ? vault.cards.get(key) : vault.maps.get(key)) ?? null);
    const next = { ...patch } as typeof patch;
    if (current !== before) {
      next.before = current as typeof before;
      if (next.kind === 'map' && next.after && current)
        next.after = mergeMapEdits(before as MindMap | null, current as MindMap, next.after, undoing);
    }
    const departure = next.kind === 'card' && next.after ? departures.get(key) : undefined;
    const leaving = departure && vault.cards.get(vault.presentCard(departure.key));
    if (leaving && leaving !== departure.before)
      next.after = mergeFields(departure.before as Card, leaving, next.after as Card);
    // Its making was undone since, perhaps where it had gone. What else was done to it must not bring it back.
    const former = before ? key : !leaving && departure?.key;
    const isGone =
      former && ((vault.touchedAt.get(former) ?? 0) <= since || (undoing && vault.steps.isUnmade(idOf(former))));
    if (next.kind === 'card' && !current && isGone) next.after = null;
    // Somebody has brought it back already, and may have written in it.
    if (next.kind === 'card' && !before && next.after && current) next.after = current as Card;
    now.set(id, next.after);
    return next;
  });
}

/** Names what the next step would overwrite although it was changed elsewhere since. */
export function conflictsOf(vault: LibraryState, redo: boolean): string[] {
  const step = (redo ? vault.redoStack : vault.undoStack).at(-1);
  if (!step) return [];
  if (step.renamed && baseName(step.renamed.file) !== step.renamed.name) return [sourceLabel(step.renamed.file)];
  const writtenAt = vault.stepAt.get(step) ?? 0;
  const kept = new Set(
    [...departuresOf(vault, redo ? step.patches : turned(step.patches)).values()].map(({ key }) => key),
  );
  const changed = step.patches.filter(
    ({ kind, key }) =>
      (kind === 'card' || kind === 'map') && !kept.has(key) && (vault.touchedAt.get(key) ?? 0) > writtenAt,
  );
  const isMovedOn = ({ kind, key, after }: VaultPatch) => kind === 'move' && setOf(after as string) !== setOf(key);
  const movedOn = redo ? [] : step.patches.filter(isMovedOn);
  return [...new Set([...changed, ...movedOn].map((patch) => nameOf(vault, patch)))];
}

/** What a step was about, for whoever doesn't see it: a card before all else, and the set. */
export function subjectOf(
  vault: LibraryState,
  { patches, renamed }: UndoStep,
): { name: string; set: string } | undefined {
  if (renamed) return { name: sourceLabel(renamed.file), set: setOf(renamed.file) };
  const patch = patches.find(({ kind }) => kind === 'card') ?? patches[0];
  return patch && { name: nameOf(vault, patch), set: setOf(patch.key) };
}
