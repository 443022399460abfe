/** A place where the searched text stands. */
export interface SearchHit {
  page: number;
  /** Its number on the page, from 0. */
  idx: number;
  before: string;
  match: string;
  after: string;
}

export interface SearchState {
  query: string;
  hits: SearchHit[];
  /** The index of the current hit; -1 before the first step. */
  current: number;
  /** The pages that were looked through so far. */
  searched: number;
}
