import type { IndexItem } from './items.ts';

/** Names the embedding model. A new model gets a new key, so that old shards are ignored. */
export const MODEL_KEY = 'embeddinggemma-2@2188ac1d/q8_0';

/** What the model is given for a search query. */
export const queryInput = (query: string): string => `task: search result | query: ${query}`;

/** What the model is given for a text of the library. */
export const documentInput = ({ title, text }: IndexItem): string => `title: ${title || 'none'} | text: ${text}`;

const hex = (value: number): string => (value >>> 0).toString(16).padStart(8, '0');

/** Tells whether what is embedded of an item has changed: two independent 32-bit multiplicative hashes. */
export function itemHash(item: IndexItem): string {
  const input = item.modality === 'image' ? `image ${item.key}` : documentInput(item);
  let [first, second] = [0x811c9dc5, input.length];
  for (let at = 0; at < input.length; at++) {
    const code = input.charCodeAt(at);
    first = Math.imul(first ^ code, 0x01000193);
    second = Math.imul(second ^ (second >>> 15) ^ code, 0x5bd1e995);
  }
  return hex(first) + hex(second);
}
