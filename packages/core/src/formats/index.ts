export * from './card.ts';
export { imageLink, quoteBlock } from './card-body.ts';
export { contentsOfCard, hasWords, textsOfCard, WORD_FIELDS, wordsOf } from './card-fields.ts';
export { cardToMarkdown, hasFieldTwice, parseCard, rewriteCard, withOwnLineEnds } from './card-file.ts';
export { expandKey } from './card-refs.ts';
export { writeFrontMatter } from './front-matter.ts';
export * from './id.ts';
export { isInnerPath } from './inner-path.ts';
export {
  isRecord,
  type JsonRecord,
  listOf,
  parseJson,
  recordOf,
  recordsIn,
  recordsOf,
  textOf,
  toJsonFile,
} from './json.ts';
export { isUnreadableLib, LIB_FILE, type LibDoc, libToJson, libToV2, parseLib, type SetKey } from './lib-file.ts';
export { type FloatNode, type MapNode, type MindMap, mapKey, mapPath, mapToJson, parseMapJson } from './map.ts';
export { dissolveSetNode, moveSetsTo } from './move-sets.ts';
export { isFromAgent, parseSetMeta, SET_FILE, type SetMeta, setMetaToJson, sourceIdAt } from './set-file.ts';
export { buildSetTree, kidsOf, type SetTree, type SetTreeRow, setTreeRows } from './set-tree.ts';
export { unreadableCopy } from './unreadable.ts';
