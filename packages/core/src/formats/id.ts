import { customAlphabet } from 'nanoid';

/** A fresh id for a card, a node, an element or a picture; safe as a file name where letter case does not count. */
export const newId: () => string = customAlphabet('0123456789abcdefghijklmnopqrstuvwxyz', 12);
