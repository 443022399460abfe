/** A card's key as it stands in a file of the set: cards of the same set by their bare id. */
export const shortenKey = (key: string, set: string): string =>
  key.startsWith(`${set}/`) ? key.slice(set.length + 1) : key;

/** The key behind a card reference in a file of the set. */
export const expandKey = (ref: string, set: string): string => (ref.includes('/') ? ref : `${set}/${ref}`);
