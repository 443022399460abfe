import { Arena } from './arena.ts';
import { bestOf } from './best.ts';
import { tokenize } from './tokens.ts';
import { DF, PREFIX, TF, Vocabulary } from './vocabulary.ts';

export interface KeywordResult {
  id: string;
  score: number;
  /** The share of the query's words that the document has. */
  cover: number;
}

const K1 = 1.2;
const B = 0.75;
const MOST_EXPANSIONS = 30;
/** A posting holds the document's number above, and the count of the word in, its lowest byte. */
const MOST_REPEATS = 255;
const REMOVED = -1;

/** BM25 over an inverted index. A removed document leaves its postings behind, and is skipped. */
export class KeywordIndex {
  private readonly arena = new Arena();
  private readonly words = new Vocabulary(this.arena);
  private readonly ids: string[] = [];
  private readonly lengths: number[] = [];
  private readonly numbers = new Map<string, number>();
  private total = 0;
  /** By document, and kept from one search to the next: fresh memory costs more than most searches. */
  private tallies = { scores: new Float64Array(), ofGroup: new Float64Array(), covered: new Uint16Array() };

  get size(): number {
    return this.numbers.size;
  }

  get removed(): number {
    return this.ids.length - this.size;
  }

  add(id: string, text: string): void {
    const doc = this.ids.push(id) - 1;
    const tokens = tokenize(text);
    this.numbers.set(id, doc);
    this.lengths.push(tokens.length);
    this.total += tokens.length;
    const { arena, words } = this;
    const met: number[] = [];
    for (const token of tokens) {
      const term = words.term(token, true);
      if (arena.add(term + TF, 1) === 0) met.push(term);
    }
    for (const term of met) {
      arena.append(term, doc * 256 + Math.min(arena.get(term + TF), MOST_REPEATS));
      arena.add(term + DF, 1);
      arena.set(term + TF, 0);
    }
  }

  /** `text` is what the document was added with. */
  remove(id: string, text: string): void {
    const doc = this.numbers.get(id);
    if (doc === undefined) return;
    for (const term of new Set(tokenize(text).map((token) => this.words.term(token)))) this.arena.add(term + DF, -1);
    this.total -= this.lengths[doc]!;
    this.lengths[doc] = REMOVED;
    this.numbers.delete(id);
  }

  search(query: string, k = 20, filter?: (id: string) => boolean): KeywordResult[] {
    const groups = [...new Set(tokenize(query))].map((token) => this.termsFor(token));
    if (this.tallies.scores.length < this.ids.length) {
      const size = Math.ceil(1.2 * this.ids.length);
      this.tallies = {
        scores: new Float64Array(size),
        ofGroup: new Float64Array(size),
        covered: new Uint16Array(size),
      };
    }
    const { scores, ofGroup, covered } = this.tallies;
    const matching: number[] = [];
    for (const group of groups) {
      const found: number[] = [];
      for (const term of group) this.score(term, ofGroup, found);
      for (const doc of found) {
        if (covered[doc]!++ === 0) matching.push(doc);
        scores[doc]! += ofGroup[doc]!;
        ofGroup[doc] = 0;
      }
    }
    const docs = new Uint32Array(matching).sort();
    const totals = new Float64Array(docs.length);
    for (let at = 0; at < docs.length; at++) totals[at] = scores[docs[at]!]!;
    const results = bestOf(totals, k, (at) => !filter || filter(this.ids[docs[at]!]!)).map((at) => ({
      id: this.ids[docs[at]!]!,
      score: totals[at]!,
      cover: covered[docs[at]!]! / groups.length,
    }));
    for (const doc of matching) scores[doc] = covered[doc] = 0;
    return results;
  }

  /** A word that no document has stands for those that begin with it. */
  private termsFor(token: string): number[] {
    const isUsed = (term: number) => term !== 0 && this.arena.get(term + DF) > 0;
    const term = this.words.term(token);
    if (isUsed(term)) return [term];
    return token.length < PREFIX ? [] : this.words.beginningWith(token).filter(isUsed).take(MOST_EXPANSIONS).toArray();
  }

  /** Raises each document's entry of `best` to the term's score in it; those met first are added to `found`. */
  private score(term: number, best: Float64Array, found: number[]): void {
    const { arena, lengths, size } = this;
    const df = arena.get(term + DF);
    const weight = Math.log(1 + (size - df + 0.5) / (df + 0.5)) * (K1 + 1);
    const perToken = (K1 * B) / (this.total / size || 1);
    for (const slice of arena.slices(term)) {
      for (let at = 0; at < slice.length; at++) {
        const doc = slice[at]! >>> 8;
        const tf = slice[at]! & MOST_REPEATS;
        const length = lengths[doc]!;
        if (length === REMOVED) continue;
        const score = (weight * tf) / (tf + K1 * (1 - B) + perToken * length);
        if (best[doc] === 0) found.push(doc);
        if (score > best[doc]!) best[doc] = score;
      }
    }
  }
}
