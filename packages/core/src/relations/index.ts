export { type DeletionImpact, deletionImpact } from './deletion.ts';
export { type DistanceEntry, relationDistances } from './distances.ts';
export { addLink, flipLink, hasLink, removeLink, replaceLink } from './edits.ts';
export { type CardLibrary, type Ends, type Relation, type RelationGraph, relationGraph } from './graph.ts';
export { inverseKind, RELATION_KINDS, type RelationKind } from './kinds.ts';
export { type KinshipTitle, kinshipTitles } from './kinship.ts';
