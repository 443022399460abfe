import type { Card, MindMap } from '../formats/index.ts';
import { dropLinks } from './card-edits.ts';
import { NotReadError, type Unread } from './errors.ts';
import { cardsToRead } from './letting-go.ts';
import type { LibraryState } from './library-state.ts';
import { loadTexts } from './loading.ts';
import { EditOverlay } from './overlay.ts';
import { setOf } from './paths.ts';
import type { VaultPatch } from './types.ts';
import { goneSet, noSuchSet, type Written, writePatches } from './writing.ts';

const cardsNaming = (vault: LibraryState, keys: ReadonlySet<string>): string[] =>
  cardsToRead(vault, ({ links }) => links?.some((link) => keys.has(link.to) || keys.has(link.v)) ?? false);

/** The library while some of its sets have yet to be read: whatever asks for one of these ends. */
class PartialLibrary extends EditOverlay {
  /** What was asked for, also by a mutator that has caught the error. */
  lacking: NotReadError | undefined;
  private readonly vault: LibraryState;

  constructor(vault: LibraryState) {
    super(vault);
    this.vault = vault;
  }

  override card(key: string): Card | undefined {
    const card = super.card(key);
    if (!card && !this.cards.has(key)) {
      this.need(setOf(key));
      // It shows already, and its making waits.
      if (this.vault.card(key)) this.end('texts');
    }
    return card;
  }

  override map(key: string): MindMap | undefined {
    const map = super.map(key);
    if (!map && !this.maps.has(key)) this.needMaps(setOf(key));
    return map;
  }

  override cardsLinkedTo(keys: ReadonlySet<string>): Card[] {
    const cards = cardsNaming(this.vault, keys);
    if (cards.length > 0) this.end({ cards });
    return super.cardsLinkedTo(keys);
  }

  override cardsOf(set: string): Card[] {
    this.need(set);
    return super.cardsOf(set);
  }

  override allCards(): never {
    return this.end('texts');
  }

  override allMaps(): MindMap[] {
    this.needMaps();
    return super.allMaps();
  }

  /** Maps of any set may show the card. */
  override deleteCard(key: string): void {
    this.needMaps();
    this.card(key);
    super.deleteCard(key);
  }

  override toPatches(): VaultPatch[] {
    const patches = super.toPatches();
    // Of a set that was let go, a card may be here by itself.
    const isHere = ({ kind, before }: VaultPatch) => kind === 'card' && before !== null && this.vault.isRead();
    for (const patch of patches) if (!isHere(patch)) this.need(setOf(patch.key));
    return patches;
  }

  private need(set: string): void {
    if (!this.vault.isRead(set)) this.end({ set });
  }

  private needMaps(set?: string): void {
    if (!this.vault.parts.has('maps') && !this.vault.isRead(set)) this.end(set === undefined ? 'texts' : { set });
  }

  private end(unread: Unread): never {
    this.lacking ??= new NotReadError(unread);
    throw this.lacking;
  }
}

/** What the mutator would change. Fails with a `NotReadError` where it needs more of the library than has been read. */
export function plan<Result>(
  vault: LibraryState,
  mutate: (overlay: EditOverlay) => Result,
): { result: Result; patches: VaultPatch[] } {
  const partial = vault.parts.hasTexts ? undefined : new PartialLibrary(vault);
  const overlay = partial ?? new EditOverlay(vault);
  try {
    const planned = { result: mutate(overlay), patches: overlay.toPatches() };
    const gone = partial?.lacking ? undefined : goneSet(vault, planned.patches);
    if (gone !== undefined) throw noSuchSet(gone);
    if (!partial?.lacking) return planned;
  } catch (error) {
    if (!partial?.lacking) throw error;
  }
  throw partial.lacking;
}

/** Takes the links away that cards which were read later have to those that were deleted meanwhile. */
export async function dropLateLinks(vault: LibraryState): Promise<void> {
  for (const step of vault.undoStack) {
    const deleted = step.patches.flatMap(({ kind, key, after }) => (kind === 'card' && !after ? key : []));
    const gone = new Set(deleted.filter((key) => !vault.cards.has(key) && !vault.heads.has(key)));
    if (gone.size === 0) continue;
    await loadTexts(vault, cardsNaming(vault, gone)).catch(() => {});
    const overlay = new EditOverlay(vault);
    dropLinks(overlay, gone);
    const written: Written = new Map();
    await writePatches(vault, overlay.toPatches(), { written }).catch(() => {});
    step.patches.push(...written.keys());
  }
}
