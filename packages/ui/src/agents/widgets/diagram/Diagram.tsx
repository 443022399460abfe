/*
 * Draws a diagram as SVG, with nodes that can send a prompt when clicked or chosen by key. The
 * texts and colours are first worked out from the widget's scope, then the layout is charged to
 * the budget, and only then does `Drawing` compute positions and paint. Parts and layout are
 * separate lists that belong together by index alone, so neither may be filtered or sorted without
 * the other. The layout is kept until the texts, tones or direction change, or the diagram turns
 * out too wide.
 */
import type { NodeOf } from '@lumivane/ai/widgets';
import { type CSSProperties, type KeyboardEvent, useId, useMemo } from 'react';
import { useSingleClick, useWidget } from '../scope/context.ts';
import { fieldColor, fieldText, type Scope } from '../scope/fields.ts';
import { textWidth, useWidth } from '../sizes.ts';
import './diagram.css';
import { type DiagramLayout, LINE_HEIGHT, layOutDiagram, layoutSize, SUB_LINE_HEIGHT } from './layout.ts';
import { diagramNodeShape, edgeCurvePath, loopPath } from './outlines.ts';

/** Smaller than this its words could not be read: a diagram that is still too wide scrolls. */
const LEAST_SCALE = 0.72;
/** What the layout costs the budget, for each unit of its size. */
const LAYOUT_STEPS = 1000;

function partsOf(scope: Scope, { nodes, edges = [], groups = [] }: NodeOf<'diagram'>) {
  // `none` is a paint but not a CSS colour, so it becomes `transparent`, which a custom property
  // can pass on wherever a colour is expected.
  const filled = <Part extends { label?: unknown; tone?: unknown }>(part: Part) => ({
    ...part,
    label: fieldText(scope, part.label),
    tone: { '--tone': fieldColor(scope, part.tone, 'var(--text3)').replace('none', 'transparent') } as CSSProperties,
  });
  return {
    nodes: nodes.map((node) => ({
      ...filled(node),
      sub: fieldText(scope, node.sub),
      prompt: fieldText(scope, node.prompt).trim(),
    })),
    edges: edges.map(filled),
    groups: groups.map(filled),
  };
}

type Parts = ReturnType<typeof partsOf>;

/**
 * `part` and `box` have to come from the same index: the words are measured and wrapped in the
 * box, while shape, tone and prompt come from the part.
 */
interface NodeProps {
  part: Parts['nodes'][number];
  box: DiagramLayout['nodes'][number];
  onPrompt: (text: string) => void;
}

function DiagramNode({
  part: { shape, tone, label, prompt },
  box: { x, y, w, h, lines, subLines },
  onPrompt,
}: NodeProps) {
  const once = useSingleClick();
  const send = () => once(() => onPrompt(prompt));
  const onKeyDown = (event: KeyboardEvent) => {
    // An SVG group gets no key handling from its button role, so Enter and the space bar are
    // handled here. Without `preventDefault` the space bar would also scroll the page.
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    send();
  };
  // The words move down to clear the lid of a cylinder, and up from the wavy lower edge of a
  // document.
  const lowered = shape === 'cylinder' ? 4 : shape === 'doc' ? -3 : 0;
  // The group is moved to the centre of the box, so the block of lines is spread around 0. A
  // single label line without a sub-label has its top at -8.5 and its text at 0.
  const top = lowered - (lines.length * LINE_HEIGHT + subLines.length * SUB_LINE_HEIGHT) / 2;
  return (
    <g
      className="gw-node"
      style={tone}
      transform={`translate(${x} ${y})`}
      {...(prompt && { role: 'button', tabIndex: 0, onClick: send, onKeyDown })}
    >
      <title>{prompt || label}</title>
      <path d={diagramNodeShape(shape, w, h)} />
      {lines.map((line, index) => (
        <text key={index} className="gw-node-label" y={top + (index + 0.5) * LINE_HEIGHT}>
          {line}
        </text>
      ))}
      {subLines.map((line, index) => (
        <text key={index} y={top + lines.length * LINE_HEIGHT + (index + 0.5) * SUB_LINE_HEIGHT}>
          {line}
        </text>
      ))}
    </g>
  );
}

function Drawing({ parts, dir, onPrompt }: { parts: Parts; dir: 'LR' | 'TB'; onPrompt: (text: string) => void }) {
  const [ref, available] = useWidth<HTMLDivElement>();
  // Markers are found by an id that counts for the whole page, so each drawing needs its own.
  const arrow = useId();
  // Most changes of the widget's values change none of the diagram's texts.
  const content = JSON.stringify(parts);
  // Parsing the string again makes it the sole source of the layout, so nothing can reach the
  // layout that the dependencies miss.
  const wished = useMemo(() => layOutDiagram(JSON.parse(content), dir, textWidth), [content, dir]);
  // A diagram that runs to the right is laid out again downwards when it does not fit. A width of
  // 0 does not count as too narrow.
  const tooWide = dir === 'LR' && available > 0 && wished.width > available;
  const { width, height, ...layout } = useMemo(
    () => (tooWide ? layOutDiagram(JSON.parse(content), 'TB', textWidth) : wished),
    [content, tooWide, wished],
  );
  // A drawing 800 wide in a space of 600 is scaled by 0.75. In a space of 400 it stops at 0.72 and
  // stays 576 wide.
  const scale = Math.min(1, Math.max(LEAST_SCALE, available / width));
  // Later elements cover earlier ones: groups lie at the back, and the edge labels follow all
  // edges so that no line runs through the words.
  return (
    <div ref={ref} className="gw-diagram">
      {/* biome-ignore lint/a11y/noSvgWithoutTitle: its own texts are read */}
      <svg viewBox={`0 0 ${width} ${height}`} width={Math.floor(width * scale)} height={height * scale}>
        <marker
          id={arrow}
          markerUnits="userSpaceOnUse"
          markerWidth={9}
          markerHeight={8}
          refX={7.5}
          refY={4}
          orient="auto"
        >
          <path d="M0,0 L9,4 L0,8 Z" fill="var(--text3)" />
        </marker>
        {layout.groups.map(
          (box, index) =>
            box && (
              <g
                key={index}
                className="gw-group"
                style={parts.groups[index]!.tone}
                transform={`translate(${box.x - box.w / 2} ${box.y - box.h / 2})`}
              >
                <rect width={box.w} height={box.h} rx={10} />
                <text x={10} y={13}>
                  {parts.groups[index]!.label}
                </text>
              </g>
            ),
        )}
        {layout.edges.map(({ route, loop }, index) => (
          <path
            key={index}
            className="gw-edge"
            data-style={parts.edges[index]!.style}
            d={loop ? loopPath(route) : edgeCurvePath(route, layout.dir)}
            markerEnd={`url(#${arrow})`}
          />
        ))}
        {layout.edges.map(({ label: { x, y } }, index) => (
          <text key={index} className="gw-halo" x={x} y={y}>
            {parts.edges[index]!.label}
          </text>
        ))}
        {layout.nodes.map((box, index) => (
          <DiagramNode key={index} part={parts.nodes[index]!} box={box} onPrompt={onPrompt} />
        ))}
      </svg>
    </div>
  );
}

export default function Diagram({ node }: { node: NodeOf<'diagram'> }) {
  const widget = useWidget();
  const parts = partsOf(widget, node);
  // This runs on every render, even when `Drawing` can reuse its layout.
  widget.budget.tick(layoutSize(parts) * LAYOUT_STEPS);
  return <Drawing parts={parts} dir={node.dir ?? 'LR'} onPrompt={widget.prompt} />;
}
