export { type Pace, type RelatedTarget, type SearchMode, SemanticEngine, type SemHit } from './engine.ts';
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
export { gather, type ReadingFS, setChunks } from './set-chunks.ts';
export {
  encodeShard,
  type Manifest,
  readManifest,
  readShard,
  SHARD_FOLDER,
  type Shard,
  usableShard,
} from './shard.ts';
export { wordPattern } from './tokens.ts';
