/*
 * Holds the state that the preview's commands share: packs by id, event listeners, accepted terms
 * and damage records. Callers get the live maps and sets, so a change by one is seen by the
 * others. Refusals are thrown as Refused, whose error field carries the structured answer.
 */
import type { LibraryError, LibraryEvent } from '@lumivane/core/music';
import { basePacks, bigPacks, type FixturePack } from './catalog.ts';
import { termsOf } from './rows.ts';

export type Args = Record<string, unknown>;

export class Refused extends Error {
  readonly error: LibraryError;
  constructor(code: string, message: string, more: Partial<LibraryError> = {}) {
    super(message);
    this.error = { code, message, ...more };
  }
}

/** The made-up packs, and who hears of them. */
export function createShelf(big: boolean) {
  const packs = new Map([...basePacks(), ...(big ? bigPacks() : [])].map((pack) => [pack.id, pack]));
  const listeners = new Set<(event: LibraryEvent) => void>();
  const accepted = new Set<string>();

  function emit(event: LibraryEvent): void {
    // A deep copy for each listener keeps one from altering live state or what the next one
    // receives. An event must therefore hold only cloneable data, as a function in it would throw.
    for (const listener of listeners) listener(structuredClone(event));
  }

  return {
    packs,
    listeners,
    /** The terms that the user has agreed to. */
    accepted,
    damaged: new Map<string, { missing: string[]; corrupted: string[] }>(),
    emit,
    packNamed({ pack }: Args): FixturePack {
      const found = packs.get(String(pack));
      if (!found) throw new Refused('not_in_catalog', `目录里没有 ${pack}`);
      return found;
    },
    changed: (pack: string, change: string) => emit({ event: 'libraryChanged', pack, change }),
    agree(pack: FixturePack, acceptedTerms: unknown): void {
      const terms = termsOf(pack);
      if (!terms || accepted.has(terms.termsId)) return;
      // The id must match exactly. The refusal carries the terms, so the caller can show them and
      // try again with their id.
      if (acceptedTerms !== terms.termsId) throw new Refused('consent_required', '要先同意条款', { terms });
      accepted.add(terms.termsId);
    },
  };
}

export type Shelf = ReturnType<typeof createShelf>;
