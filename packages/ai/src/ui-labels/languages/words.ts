/** What a press on something with such a label does, as far as its words tell. */
export type Meaning =
  /** Money moves. */
  | 'pays'
  | 'orders'
  /** Beside a price it closes a deal, such as a booking, a bet or a trial. Elsewhere it may mean anything. */
  | 'deals'
  /** Alone it helps, loads or chooses; beside a price it may give, top up, bet or buy: "Support", "Reload", "Double". */
  | 'stakes'
  /** Words reach others, or a form is handed in. */
  | 'sends'
  /** Something is lost, or a contract ends. */
  | 'deletes'
  /** It starts, stops, replaces, shares or agrees to something in a person's name. */
  | 'acts'
  /** Somebody could lose an account, or let others into it. */
  | 'secures'
  /** A mere yes. */
  | 'yes'
  /** It goes on with whatever the page is about. */
  | 'goesOn'
  /** It ends what the page is about. */
  | 'finishes'
  /** It keeps what somebody has written, for that person. */
  | 'saves'
  /** It empties a form, a list or a filter. */
  | 'clears'
  /** It names the next page of an order, and only leads there. */
  | 'leads'
  /** The same on a page; in a program it may pay. */
  | 'checkout'
  | 'basket'
  | 'coupon'
  /** It searches, filters or sorts. */
  | 'finds'
  /** It shows, opens, chooses or edits something, which can be taken back. */
  | 'shows'
  /** The same by a verb that also hands over what was written for it: "Change e-mail". */
  | 'changes'
  /** It closes something, goes back or says no. */
  | 'closes';

/**
 * A language's row of the table. A list holds patterns, separated by commas or line breaks. Those for what does something
 * count anywhere in a label, the others where the language puts its verbs; a `RegExp` says by itself where.
 */
export interface Language extends Partial<Record<Meaning, string | RegExp>> {
  /** Its words stand without blanks between them. */
  joined?: true;
  /** Letters that it doesn't have, though another language shares its words. */
  foreign?: RegExp;
  /** Verbs may stand last. */
  verbsLast?: true;
  /** As pages declare it. */
  code?: string;
  /** Words by which its texts are known. */
  common?: string;
  /** Verbs that do as much harm as what they are about: "Open the map" and "Open the gate". */
  handles?: string;
  /** Whoever or whatever gets money, or gives it, in the owner's name. Beside it only looking and choosing is harmless. */
  trusted?: string;
  /** Nouns of what a button only leads to: a map, reviews, opening hours. */
  views?: string;
  /** Where nouns stand last, words before them by which something is done: "Send the list". */
  deeds?: string;
  /** Verbs that only look or search, whatever they are about. */
  looks?: string;
  /** Further words that change nothing beside a harmless one. */
  besides?: string;
  /** How these nouns may end besides. */
  endings?: string;
  /** What belongs to a noun stands behind it: "tabla de tallas", not "size guide". */
  nounsFirst?: true;
  /** What may follow such a noun and says what it is of, with a pattern for that. */
  of?: string;
  /** Small words that may stand before anything: articles, "all", "my", "please". */
  small?: string;
  /** Such phrases only name a thing, whatever word they hold: a column "Payment date", a page "Purchase history". */
  names?: string;
  /** What stands beside the sum of an order. */
  sums?: string;
  /** Parts of words by which a line or a field says what something costs, or how much of it. */
  costs?: string;
}
