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
  /** The words of the current hit are to be selected as soon as its page shows them. */
  selects?: boolean;
  /** The pages that were looked through so far. */
  searched: number;
}
