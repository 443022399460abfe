import { germanSpellings } from '../text/index.ts';
import { Arena } from './arena.ts';
import { bestOf } from './best.ts';
import { LongList } from './long-list.ts';
import { isCharacter, tokenize } from './tokens.ts';
import { DF, PREFIX, TF, Vocabulary } from './vocabulary.ts';
import { WideMap } from './wide-map.ts';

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

/** By document: its score, how many groups it has, the last of them, and that one's part of the score. */
const talliesFor = (size: number) => ({
  scores: new Float64Array(size),
  covered: new Uint16Array(size),
  lastGroup: new Uint16Array(size),
  ofGroup: new Float64Array(size),
});

/** BM25 over an inverted index. A removed document leaves its postings behind, and is skipped. */
export class KeywordIndex {
  private readonly arena = new Arena();
  private readonly words = new Vocabulary(this.arena);
  private readonly ids = new LongList<string>();
  private readonly lengths = new LongList<number>();
  private readonly numbers = new WideMap<number>();
  private total = 0;
  /** Kept from one search to the next: fresh memory costs more than most searches. */
  private tallies = talliesFor(0);

  get size(): number {
    return this.numbers.size;
  }

  get removed(): number {
    return this.ids.length - this.size;
  }

  add(id: string, text: string): void {
    const doc = this.ids.push(id);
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
    this.total -= this.lengths.at(doc);
    this.lengths.set(doc, REMOVED);
    this.numbers.delete(id);
  }

  search(query: string, k = 20, filter?: (id: string) => boolean): KeywordResult[] {
    const groups = [...new Set(tokenize(query))].map((token) => this.termsFor(token));
    if (this.tallies.scores.length < this.ids.length) this.tallies = talliesFor(Math.ceil(1.2 * this.ids.length));
    const { scores, covered, lastGroup } = this.tallies;
    for (const tally of [scores, covered, lastGroup]) tally.fill(0);
    for (const [at, group] of groups.entries()) for (const term of group) this.score(term, at + 1);
    const passes = (doc: number) => !filter || filter(this.ids.at(doc));
    return bestOf(scores, k, passes, 0).map((doc) => ({
      id: this.ids.at(doc),
      score: scores[doc]!,
      cover: covered[doc]! / groups.length,
    }));
  }

  /** A word that no document has stands for those that begin with it; one character also for its pairs in a text. */
  private termsFor(token: string): number[] {
    const isUsed = (term: number) => term !== 0 && this.arena.get(term + DF) > 0;
    if (isCharacter(token)) return [this.words.term(token), ...this.words.around(token)].filter(isUsed);
    const spellings = germanSpellings(token);
    const terms = spellings.map((word) => this.words.term(word)).filter(isUsed);
    if (terms.length > 0 || token.length < PREFIX) return terms;
    return spellings.flatMap((word) =>
      word.length < PREFIX ? [] : this.words.beginningWith(word).filter(isUsed).take(MOST_EXPANSIONS).toArray(),
    );
  }

  /** Of the terms of one group, a document gets the score of the best. */
  private score(term: number, group: number): void {
    const { arena, lengths, size } = this;
    const { scores, covered, lastGroup, ofGroup } = this.tallies;
    const df = arena.get(term + DF);
    const weight = Math.log(1 + (size - df + 0.5) / (df + 0.5)) * (K1 + 1);
    const perToken = (K1 * B) / (this.total / size || 1);
    for (const slice of arena.slices(term)) {
      for (let at = 0; at < slice.length; at++) {
        const doc = slice[at]! >>> 8;
        const tf = slice[at]! & MOST_REPEATS;
        const length = lengths.at(doc);
        if (length === REMOVED) continue;
        const score = (weight * tf) / (tf + K1 * (1 - B) + perToken * length);
        const former = lastGroup[doc] === group ? ofGroup[doc]! : 0;
        if (score <= former) continue;
        if (former === 0) covered[doc]!++;
        scores[doc]! += score - former;
        ofGroup[doc] = score;
        lastGroup[doc] = group;
      }
    }
  }
}
