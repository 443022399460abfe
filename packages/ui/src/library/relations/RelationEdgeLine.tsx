import { tx } from '@lumivane/core/i18n';
import type { CSSProperties } from 'react';
import { type Box, curvedEdgePath, type Point } from './curve.ts';
import type { RelationEdge } from './edges.ts';

interface RelationEdgeLineProps {
  edge: RelationEdge;
  /** Where the nodes are now, in pixels of the canvas. */
  boxes: ReadonlyMap<string, Box>;
  /** Opens a relation's editor: the card that holds the link, and the link's place in it. */
  onEdit: (owner: string, index: number) => void;
}

/** How far the button stands from a label in the curve's middle. */
const ASIDE = 30;
const LABEL = 60;
const ARROW = 11;

const at = ({ x, y }: Point): CSSProperties => ({ left: x, top: y });

/** The spot beside the curve's middle, on its outer side. */
function besideMiddle(start: Point, middle: Point, end: Point): Point {
  const chord = { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 };
  let [dx, dy] = [middle.x - chord.x, middle.y - chord.y];
  if (Math.hypot(dx, dy) < 1) [dx, dy] = [start.y - end.y, end.x - start.x];
  const length = Math.hypot(dx, dy) || 1;
  return { x: middle.x + (dx / length) * ASIDE, y: middle.y + (dy / length) * ASIDE };
}

function arrowHead(from: Point, tip: Point): string {
  const angle = Math.atan2(tip.y - from.y, tip.x - from.x);
  const corner = (turn: number) =>
    `${tip.x - ARROW * Math.cos(angle + turn)} ${tip.y - ARROW * Math.sin(angle + turn)}`;
  return `M${tip.x} ${tip.y}L${corner(0.45)}L${corner(-0.45)}Z`;
}

/** A relation between two cards: its curve, and what each is to the other. */
export function RelationEdgeLine({ edge, boxes, onEdit }: RelationEdgeLineProps) {
  const { source, target, data } = edge;
  const drawn = curvedEdgePath(boxes.get(source), boxes.get(target), data.bend ?? 0);
  if (!drawn) return null;
  const { color, dim, same, near, far, title, owner, index, collapse } = data;
  const inset = Math.min(0.3, LABEL / (drawn.chord || 1));
  const labels = same
    ? [{ t: 0.5, text: far }]
    : [near, far].map((text, end) => ({ t: end ? 1 - inset : inset, text }));
  const middle = drawn.at(0.5);
  return (
    <div className={dim ? 'relation dim' : 'relation'} style={{ '--own': color } as CSSProperties}>
      <svg aria-hidden="true">
        <path d={drawn.path} />
        {data.arrow && <path className="relation-arrow" d={arrowHead(drawn.at(0.95), drawn.at(1))} />}
      </svg>
      {labels
        .filter(({ text }) => text !== '')
        .map(({ t, text }) => (
          <button
            key={t}
            type="button"
            className={same ? 'relation-label same' : 'relation-label'}
            title={title}
            style={at(drawn.at(t))}
            onClick={() => onEdit(owner, index)}
          >
            {text}
          </button>
        ))}
      {collapse && (
        <button
          type="button"
          className="relation-label"
          title={tx('收起成关系束')}
          style={at(same ? besideMiddle(drawn.at(0), middle, drawn.at(1)) : middle)}
          onClick={collapse}
        >
          {tx('收起')}
        </button>
      )}
    </div>
  );
}
