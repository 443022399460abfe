import { type Card, cardKey } from '../formats/index.ts';
import type { Vault } from '../library/index.ts';
import { cardQuoteItem } from './cards.ts';
import { appendToLog, loadPracticeFiles, practiceFolder, writeBatch } from './files.ts';
import { type PrereqGraph, prereqOrder } from './prerequisites.ts';
import type { PracticeEvent, PracticeItem } from './records.ts';

/** What can be practised. */
export interface Pool {
  pool: PracticeItem[];
  graph: PrereqGraph;
  /** By key. */
  cards: Map<string, Card>;
}

/** The first item of each id: two devices may each have quoted a card. */
export const uniqueItems = (items: readonly PracticeItem[]): PracticeItem[] =>
  [...Map.groupBy(items, ({ id }) => id).values()].map(([first]) => first!);

const plainQuotes = new WeakMap<Card, PracticeItem | []>();

/** The pool is rebuilt after every edit, which leaves nearly all cards as they were. */
function plainQuote(card: Card): PracticeItem | [] {
  if (!plainQuotes.has(card)) plainQuotes.set(card, cardQuoteItem(card) ?? []);
  return plainQuotes.get(card)!;
}

/** Builds the pools of sets of one library, in which only one of them looks through all cards. */
export function buildPools(practices: readonly SetPractice[]): void {
  const cards = Map.groupBy(practices[0]?.vault.allCards() ?? [], ({ set }) => set);
  for (const practice of practices) practice.buildPool(cards.get(practice.set) ?? []);
}

/** The items and events of one set, as a window holds them. */
export class SetPractice {
  readonly vault: Vault;
  readonly set: string;
  stored: PracticeItem[] = [];
  /** Of every device, saved or not. */
  events: PracticeEvent[] = [];
  unsaved: PracticeEvent[] = [];
  private readonly device: string;
  private readonly skipped = new Set<string>();
  private built: Pool | undefined;

  constructor(vault: Vault, set: string, device: string) {
    this.vault = vault;
    this.set = set;
    this.device = device;
  }

  /** Reading waits for writing, so that it misses nothing which was just saved. */
  private inTurn(work: () => Promise<void>): Promise<void> {
    return this.vault.turns.take(practiceFolder(this.set), work);
  }

  load(): Promise<void> {
    return this.inTurn(async () => {
      const { stored, all, own } = await loadPracticeFiles(this.vault.fs, this.set, this.device);
      const written = new Set(this.unsaved.length > 0 ? own.map((event) => JSON.stringify(event)) : []);
      this.stored = stored;
      this.events = [...all, ...this.unsaved.filter((event) => !written.has(JSON.stringify(event)))];
      // From here on, only the stored items say which cards are not worth a quote.
      this.skipped.clear();
      this.built = undefined;
    });
  }

  get pool(): Pool {
    return this.built ?? this.buildPool();
  }

  /** `own` are the set's cards. */
  buildPool(own: readonly Card[] = this.vault.allCards().filter((card) => card.set === this.set)): Pool {
    for (const item of this.stored) if (item.skip) for (const card of item.cards) this.skipped.add(card);
    const shown = this.stored.filter((item) => !item.skip);
    const quoted = new Set(shown.filter((item) => item.type === 'quote').flatMap((item) => item.cards));
    const cards = new Map(own.map((card) => [cardKey(card), card]));
    const fromCards = [...cards].flatMap(([key, card]) =>
      this.skipped.has(key) || quoted.has(key) ? [] : plainQuote(card),
    );
    this.built = {
      pool: uniqueItems([...shown, ...fromCards]),
      graph: prereqOrder(this.vault.mapsOf(this.set), own),
      cards,
    };
    return this.built;
  }

  /** It holds the texts of the set's cards. The next `load` builds it anew. */
  dropPool(): void {
    this.built = undefined;
  }

  /** In map order; none before the pool is built. */
  cardsNeedingQuotes(): Card[] {
    if (!this.built) return [];
    const { pool, graph, cards } = this.built;
    const quoted = new Set(pool.flatMap((item) => (item.type === 'quote' && item.model !== 'card' ? item.cards : [])));
    return graph.order
      .filter((key) => !this.skipped.has(key) && !quoted.has(key))
      .map((key) => cards.get(key)!)
      .filter((card) => card.excerpt?.trim());
  }

  addItems(items: readonly PracticeItem[]): Promise<void> {
    return this.inTurn(async () => {
      if (!this.exists) return;
      await writeBatch(this.vault.fs, this.set, items);
      this.stored = [...this.stored, ...items];
      this.buildPool();
    });
  }

  /** The event counts at once; `save` writes it. */
  record(event: PracticeEvent): void {
    this.events.push(event);
    this.unsaved.push(event);
  }

  /** When it rejects, the events stay for the next try. */
  save(): Promise<void> {
    return this.inTurn(async () => {
      const saving = [...this.unsaved];
      if (saving.length > 0 && this.exists) await appendToLog(this.vault.fs, this.set, this.device, saving);
      this.unsaved = this.unsaved.slice(saving.length);
    });
  }

  /** A write would bring back the folder of a deleted set, and stand in the way of restoring it. */
  private get exists(): boolean {
    return this.vault.sets.has(this.set);
  }
}
