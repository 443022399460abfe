import { dropLinks } from './card-edits.ts';
import { record } from './history.ts';
import { EditOverlay } from './overlay.ts';
import { setOf } from './paths.ts';
import type { UndoStep } from './types.ts';
import { requireSeen } from './unseen.ts';
import type { Vault } from './vault.ts';
import { type Written, writePatches } from './writing.ts';

class NotRead extends Error {}

/** The library while only some of its sets have been read, with all maps: whatever asks for the others ends. */
class PartialLibrary extends EditOverlay {
  private readonly vault: Vault;

  constructor(vault: Vault) {
    super(vault);
    this.vault = vault;
  }

  override card(key: string) {
    const card = super.card(key);
    if (!card && !this.cards.has(key) && !this.vault.firstSets.has(setOf(key))) throw new NotRead();
    return card;
  }

  override deleteCard(key: string): void {
    this.card(key);
    super.deleteCard(key);
  }

  override allCards(): never {
    throw new NotRead();
  }
}

/** An edit that keeps to the sets that are read first, as one step to undo. Null, with nothing done, for any other. */
export async function editEarly<Result>(
  vault: Vault,
  label: string,
  mutate: (overlay: EditOverlay) => Result,
  mergeWith?: (previous: UndoStep) => boolean,
): Promise<{ result: Result } | null> {
  if (vault.firstSets.size === 0) return null;
  const overlay = new PartialLibrary(vault);
  let result: Result;
  try {
    result = mutate(overlay);
  } catch (error) {
    if (error instanceof NotRead) return null;
    throw error;
  }
  const patches = overlay.toPatches();
  if (!patches.every(({ key }) => vault.firstSets.has(setOf(key)))) return null;
  await requireSeen(vault, patches);
  await record(vault, { label, origin: 'user', patches }, mergeWith);
  return { result };
}

/** Takes the links away that cards which were read later have to those that were deleted meanwhile. */
export async function dropLateLinks(vault: Vault): Promise<void> {
  for (const step of vault.undoStack) {
    const deleted = step.patches.flatMap(({ kind, key, after }) => (kind === 'card' && !after ? key : []));
    const gone = new Set(deleted.filter((key) => !vault.cards.has(key)));
    if (gone.size === 0) continue;
    const overlay = new EditOverlay(vault);
    dropLinks(overlay, gone);
    const written: Written = new Map();
    await writePatches(vault, overlay.toPatches(), { written }).catch(() => {});
    step.patches.push(...written.keys());
  }
}
