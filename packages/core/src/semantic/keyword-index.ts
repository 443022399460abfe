import { bestOf } from './best.ts';
import { Postings } from './postings.ts';
import { tokenize } from './tokens.ts';

export interface KeywordResult {
  id: string;
  score: number;
  /** The share of the query's words that the document has. */
  cover: number;
}

const K1 = 1.2;
const B = 0.75;
const PREFIX = 3;
const MOST_EXPANSIONS = 30;
/** A posting holds the document's number above, and the count of the word in, its lowest byte. */
const MOST_REPEATS = 255;
const REMOVED = -1;

/** BM25 over an inverted index. A removed document leaves its postings behind, and is skipped. */
export class KeywordIndex {
  private readonly terms = new Map<string, number>();
  /** The longer words by their first letters, in the order in which they were first seen. */
  private readonly byPrefix = new Map<string, string[]>();
  private readonly postings = new Postings();
  private readonly df: number[] = [];
  /** By term, while one document is counted. */
  private readonly tf: number[] = [];
  private readonly ids: string[] = [];
  private readonly lengths: number[] = [];
  private readonly numbers = new Map<string, number>();
  private total = 0;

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
    const { tf } = this;
    const met: number[] = [];
    for (const token of tokens) {
      const term = this.terms.get(token) ?? this.learn(token);
      if (tf[term]!++ === 0) met.push(term);
    }
    for (const term of met) {
      this.postings.append(term, doc * 256 + Math.min(tf[term]!, MOST_REPEATS));
      this.df[term]!++;
      tf[term] = 0;
    }
  }

  /** `text` is what the document was added with. */
  remove(id: string, text: string): void {
    const doc = this.numbers.get(id);
    if (doc === undefined) return;
    for (const token of new Set(tokenize(text))) this.df[this.terms.get(token)!]!--;
    this.total -= this.lengths[doc]!;
    this.lengths[doc] = REMOVED;
    this.numbers.delete(id);
  }

  /** The known words that begin with it, or else itself. */
  prefixed(token: string): string[] {
    const found = (this.byPrefix.get(token.slice(0, PREFIX)) ?? [])
      .values()
      .filter((word) => word.startsWith(token) && this.knows(word))
      .take(MOST_EXPANSIONS)
      .toArray();
    return found.length > 0 ? found : [token];
  }

  search(query: string, k = 20, filter?: (id: string) => boolean): KeywordResult[] {
    const groups = [...new Set(tokenize(query))].map((token) =>
      this.knows(token) || token.length < PREFIX ? [token] : this.prefixed(token),
    );
    const scores = new Float64Array(this.ids.length);
    const covered = new Uint16Array(this.ids.length);
    const ofGroup = new Float64Array(this.ids.length);
    for (const group of groups) {
      const found: number[] = [];
      for (const token of group) if (this.knows(token)) this.score(this.terms.get(token)!, ofGroup, found);
      for (const doc of found) {
        scores[doc]! += ofGroup[doc]!;
        covered[doc]!++;
        ofGroup[doc] = 0;
      }
    }
    return bestOf(scores, k, (doc) => covered[doc]! > 0 && (!filter || filter(this.ids[doc]!))).map((doc) => ({
      id: this.ids[doc]!,
      score: scores[doc]!,
      cover: covered[doc]! / groups.length,
    }));
  }

  private knows(token: string): boolean {
    const term = this.terms.get(token);
    return term !== undefined && this.df[term]! > 0;
  }

  private learn(token: string): number {
    const term = this.postings.create();
    // A copy: a piece of a text would keep the whole of it in memory.
    const word = token.length > 12 ? [...token].join('') : token;
    this.terms.set(word, term);
    this.df.push(0);
    this.tf.push(0);
    if (word.length >= PREFIX) {
      const start = word.slice(0, PREFIX);
      if (!this.byPrefix.get(start)?.push(word)) this.byPrefix.set(start, [word]);
    }
    return term;
  }

  /** Raises each document's entry of `best` to the term's score in it; those met first are added to `found`. */
  private score(term: number, best: Float64Array, found: number[]): void {
    const { lengths, size } = this;
    const df = this.df[term]!;
    const weight = Math.log(1 + (size - df + 0.5) / (df + 0.5)) * (K1 + 1);
    const perToken = (K1 * B) / (this.total / size || 1);
    for (const slice of this.postings.slices(term)) {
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
