export { deletionImpact } from './deletion.ts';
export { relationDistances } from './distances.ts';
export { addLink, flipLink, removeLink, replaceLink } from './edits.ts';
export type { CardLibrary } from './graph.ts';
export { inverseKind, RELATION_KINDS } from './kinds.ts';
export { kinshipTitles } from './kinship.ts';
