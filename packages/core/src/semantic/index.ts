export {
  hitKey,
  type Pace,
  type RelatedTarget,
  type SearchMode,
  SemanticEngine,
  type SemHit,
  wordsOf,
} from './engine.ts';
export { type ImageRequest, indexSet } from './index-set.ts';
export {
  cardImageItems,
  cardItems,
  type IndexItem,
  isNoteLike,
  noteItems,
  noteText,
  type PdfPages,
  type PdfPageText,
  pageItems,
  withoutHeadings,
} from './items.ts';
export { itemHash, MODEL_KEY, queryInput } from './model.ts';
export { otherWordings, rememberVector } from './query.ts';
export { gather, itemsOfCard, itemsOfNote, type ReadingFS, setChunks } from './set-chunks.ts';
export {
  encodeShard,
  type Manifest,
  readManifest,
  readShard,
  SHARD_FOLDER,
  type Shard,
  usableShard,
} from './shard.ts';
export { placeOf, snippet } from './snippet.ts';
export { isCharacter, tokenize, wordPattern } from './tokens.ts';
export { TextMap } from './wide-map.ts';
