import { type Arena, LIST_SIZE } from './arena.ts';
import { isCharacterPair } from './tokens.ts';

/** A term's record begins with the list of its postings. Then come two counters for the index, and its own fields. */
export const DF = LIST_SIZE;
export const TF = DF + 1;
const HASH = TF + 1;
const LENGTH = HASH + 1;
const LETTERS = LENGTH + 1;

/** Longer words are told apart by their beginning. */
const LONGEST = 64;
export const PREFIX = 3;
const TABLES = 256;

/** FNV-1a. */
export function hashOf(word: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < word.length; at++) hash = Math.imul(hash ^ word.charCodeAt(at), 0x01000193);
  return (hash ^ (hash >>> 15)) & 0x3fffffff;
}

/** Gives each word a record in the arena. Many hash tables with linear probing, so that none takes long to double. */
export class Vocabulary {
  private readonly arena: Arena;
  private readonly tables = Array.from({ length: TABLES }, () => new Uint32Array(8));
  private readonly counts = new Uint32Array(TABLES);
  /** Lists of the terms with these first letters. */
  private readonly byPrefix = new Map<string, number>();
  /** Lists of the pairs that hold this Chinese, Japanese or Korean character. */
  private readonly byCharacter = new Map<string, number>();

  constructor(arena: Arena) {
    this.arena = arena;
  }

  /** The address of a word's record; 0 for an unknown word, unless it is to be learnt. */
  term(token: string, learn = false): number {
    const word = token.length > LONGEST ? token.slice(0, LONGEST) : token;
    const hash = hashOf(word);
    const table = this.tables[hash % TABLES]!;
    const mask = table.length - 1;
    for (let slot = (hash >>> 8) & mask; ; slot = (slot + 1) & mask) {
      const term = table[slot]!;
      if (term === 0) return learn ? this.learn(word, hash, slot) : 0;
      if (this.arena.get(term + LENGTH) === word.length && this.begins(term, word)) return term;
    }
  }

  /** The terms that begin with a word of at least `PREFIX` letters, in the order in which they were first seen. */
  *beginningWith(word: string): Generator<number> {
    const list = this.byPrefix.get(word.slice(0, PREFIX));
    for (const slice of list ? this.arena.slices(list) : [])
      for (const term of slice) if (this.arena.get(term + LENGTH) >= word.length && this.begins(term, word)) yield term;
  }

  /** The pairs of characters that hold this one. */
  *around(character: string): Generator<number> {
    const list = this.byCharacter.get(character);
    for (const slice of list ? this.arena.slices(list) : []) yield* slice;
  }

  private enter(lists: Map<string, number>, key: string, term: number): void {
    if (!lists.has(key)) lists.set(key, this.arena.allocate(LIST_SIZE));
    this.arena.append(lists.get(key)!, term);
  }

  private begins(term: number, word: string): boolean {
    for (let at = 0; at < word.length; at++)
      if (this.arena.get(term + LETTERS + at) !== word.charCodeAt(at)) return false;
    return true;
  }

  private learn(word: string, hash: number, slot: number): number {
    const { arena } = this;
    const term = arena.allocate(LETTERS + word.length);
    arena.set(term + HASH, hash);
    arena.set(term + LENGTH, word.length);
    for (let at = 0; at < word.length; at++) arena.set(term + LETTERS + at, word.charCodeAt(at));
    const number = hash % TABLES;
    this.tables[number]![slot] = term;
    if (2 * ++this.counts[number]! > this.tables[number]!.length) this.double(number);
    if (isCharacterPair(word)) for (const character of new Set(word)) this.enter(this.byCharacter, character, term);
    else if (word.length >= PREFIX) this.enter(this.byPrefix, word.slice(0, PREFIX), term);
    return term;
  }

  private double(number: number): void {
    const table = new Uint32Array(2 * this.tables[number]!.length);
    const mask = table.length - 1;
    for (const term of this.tables[number]!) {
      if (term === 0) continue;
      let slot = (this.arena.get(term + HASH) >>> 8) & mask;
      while (table[slot] !== 0) slot = (slot + 1) & mask;
      table[slot] = term;
    }
    this.tables[number] = table;
  }
}
