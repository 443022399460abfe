import './relations.css';

export { CardRelations } from './CardRelations.tsx';
export type { Box } from './curve.ts';
export { dimUnfocused } from './edges.ts';
export type { RelationDraft } from './edit-relation.ts';
export { cardName, relationColor, relationSentence } from './names.ts';
export { RelationEdgeLine } from './RelationEdgeLine.tsx';
export { RelationEditor } from './RelationEditor.tsx';
export { CARD_NODE, type RelationScene, relationScene, type SceneEdge, type SceneNode } from './scene.ts';
export { useRelationsView } from './view-state.ts';
