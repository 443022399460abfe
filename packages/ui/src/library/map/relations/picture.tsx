/*
 * Renders the scene's lines and cards once more for a PDF, using the components of the live view
 * but with idle handlers, no selection and no emphasis.
 */
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { exportMapPdf } from '../../exporting/index.ts';
import { RelationEdgeLine, type RelationScene } from '../../relations/index.ts';
import { drawn } from '../export/picture.tsx';
import { RelationCardNode } from './RelationCardNode.tsx';

/** Exports the cards and lines of the view of relations. */
export const exportRelationsPicture = (title: string, { nodes, edges, boxes, bounds }: RelationScene): Promise<void> =>
  exportMapPdf(title, async (stage) => {
    // Awaited before drawing, so that the typesetter is ready when the cards render.
    await loadTypesetter();
    const viewport = await drawn(stage, [
      edges.map((edge) => <RelationEdgeLine key={edge.id} edge={edge} boxes={boxes} onEdit={() => {}} />),
      nodes.map((node) => (
        <RelationCardNode key={node.key} node={node} box={boxes.get(node.key)!} selected={false} onPress={() => {}} />
      )),
    ]);
    // The class of the live canvas, so that its styles apply here too.
    viewport.className = 'map-world';
    return { viewport, bounds: { x: bounds.x, y: bounds.y, width: bounds.w, height: bounds.h } };
  });
