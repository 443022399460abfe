import type { Card, CardAnchor } from '@lumivane/core/formats';
import type { CardFields } from '@lumivane/core/library';

/** Without `map`, the set's first map is meant; without `parent`, its root. */
export interface AddCard {
  kind: 'add';
  card: CardFields & { id: string };
  node: string;
  map?: string;
  parent?: string;
  position?: number;
}

/** `before` is the card as the model knew it, so that what others wrote since can be told from the change. */
export interface EditCard {
  kind: 'edit';
  before: Card;
  after: Card;
}

export interface MoveNode {
  kind: 'move';
  map: string;
  node: string;
  parent: string;
  position?: number;
}

export interface DeleteNode {
  kind: 'delete';
  map: string;
  node: string;
  /** The fingerprints of the cards that are meant to go. */
  cards: string[];
}

export type Change = AddCard | EditCard | MoveNode | DeleteNode;

/** A place in a source that a change quotes. */
export interface QuotedPlace {
  set: string;
  source: string;
  label: string;
  anchor: CardAnchor;
}

/** What the review shows of a change. Both texts are Markdown. */
export interface ChangeEntry {
  kind: Change['kind'];
  text: string;
  /** The words that the change would write. */
  detail?: string;
  places?: QuotedPlace[];
}

/** Why a change no longer fits the library. */
export type Conflict = 'card-deleted' | 'card-changed' | 'node-gone';

/** A change that waits for the user. Plain data: it is saved with its conversation, and any window can apply it. */
export interface Proposal {
  id: string;
  entry: ChangeEntry;
  selected: boolean;
  change: Change;
  /** Set when applying it was held back. Ticked again, it is applied in spite of that. */
  conflict?: Conflict;
}
