import type { CardHead } from '../formats/index.ts';

const none: ReadonlyMap<string, CardHead> = new Map();

/** What is known of cards, by their keys. Of a large library most cards are here, so each set has its own at hand. */
export class Heads extends Map<string, CardHead> {
  private readonly sets = new Map<string, Map<string, CardHead>>();

  override set(key: string, head: CardHead): this {
    const own = this.sets.get(head.set) ?? new Map<string, CardHead>();
    this.sets.set(head.set, own.set(key, head));
    return super.set(key, head);
  }

  override delete(key: string): boolean {
    const head = this.get(key);
    if (!head) return false;
    this.sets.get(head.set)!.delete(key);
    return super.delete(key);
  }

  of(set: string): ReadonlyMap<string, CardHead> {
    return this.sets.get(set) ?? none;
  }
}
