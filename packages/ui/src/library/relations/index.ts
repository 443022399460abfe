import './relations.css';

export { type Box, curvedEdgePath } from './curve.ts';
export { dimUnfocused, RELATION_NODE, type RelationEdge, type RelationEdgeData, routeEdgeBend } from './edges.ts';
export { cachedLayout, type RelationsInput } from './layout-cache.ts';
export { RelationEdgeLine } from './RelationEdgeLine.tsx';
export { placeRelationNodes, type RelationNode } from './relation-nodes.ts';
export { isotonicSpacing } from './spacing.ts';
export { useRelationsView } from './view-state.ts';
