/*
 * Draws a node of the layout by its type and recurses into the nodes it contains. Each node reads
 * the widget from context and is given a path that spells out its place in the specification. Tabs
 * and steppers derive the key of their position from that path, and a button uses it to find its
 * stepper. Charts and diagrams are cached, because other nodes are evaluated again with each new
 * pass.
 */
import { type NodeOf, type SpecNode, widgetVarsOf } from '@lumivane/ai/widgets';
import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { lazy } from '../../../kit/controls/index.ts';
import { renderTex } from '../../../kit/typeset/index.ts';
import { MarkdownView } from '../../../text/markdown/index.ts';
import { Chart } from '../chart/Chart.tsx';
import { useWidget, WidgetContext } from '../scope/context.ts';
import { fieldText, isShown } from '../scope/fields.ts';
import { positionIn, positionKey } from '../scope/values.ts';
import { WidgetSegments } from '../WidgetSegments.tsx';
import { Canvas } from './Canvas.tsx';
import { Button, Choice, NumberField, Slider, Toggle } from './controls.tsx';
import { Stats, Table } from './figures.tsx';
import { Stepper } from './Stepper.tsx';

/**
 * The code for diagrams is loaded when one is first drawn, so widgets without any do not wait for
 * it.
 */
const Diagram = lazy(() => import('../diagram/Diagram.tsx'));

/**
 * Pixels for the gap levels 0 to 4. A vertical stack defaults to level 3, which is 12 pixels, and
 * a horizontal one to level 4, which is 20.
 */
const GAPS = [0, 4, 8, 12, 20];

/**
 * The third child of the layout gets the path "layout.children[2]". These paths have to be spelled
 * as the stepper plans spell theirs, or a button would not find the stepper around it.
 */
const nodesAt = (children: SpecNode[], path: string) =>
  children.map((child, index) => <WidgetNode key={index} node={child} path={`${path}.children[${index}]`} />);

function Stack({ node, path }: { node: NodeOf<'stack'>; path: string }) {
  const { dir = 'v', gap = dir === 'h' ? 4 : 3, align = 'stretch', wrap = false, children } = node;
  return (
    <div
      className="gw-stack"
      data-dir={dir}
      data-align={align}
      data-wrap={wrap}
      style={{ gap: GAPS[gap], alignItems: align }}
    >
      {nodesAt(children, path)}
    </div>
  );
}

function Tabs({ node, path }: { node: NodeOf<'tabs'>; path: string }) {
  const widget = useWidget();
  const key = positionKey(node, path);
  const selected = positionIn(widget.vals, key, node.items.length);
  // The panel is keyed by the selected tab, so switching mounts it anew and local state, such as
  // half-typed text, does not pass to a node at the same index in another tab.
  return (
    <div className="gw-tabs">
      <WidgetSegments
        labels={node.items.map(({ label }) => fieldText(widget, label))}
        selected={selected}
        onSelect={(index) => widget.set(new Map([[key, index]]))}
      />
      <div key={selected} className="gw-stack" data-dir="v" data-align="stretch" role="tabpanel">
        {nodesAt(node.items[selected]!.children, `${path}.items[${selected}]`)}
      </div>
    </div>
  );
}

/** The typesetter replaces its placeholder by itself, so React must not own what is inside. */
function Formula({ tex, display }: { tex: string; display: boolean }) {
  const ref = useRef<HTMLDivElement>(null);
  // A layout effect puts the formula in place before the browser paints, so no empty box shows
  // first.
  useLayoutEffect(() => {
    ref.current!.innerHTML = renderTex(tex, display);
  }, [tex, display]);
  return <div ref={ref} className="gw-math" />;
}

/** A chart or diagram, drawn anew only when a variable that it mentions has changed. */
function MemoizedDrawing({ node }: { node: NodeOf<'chart'> | NodeOf<'diagram'> }) {
  // Reading the context renders this component on each pass, but the drawing below is reused while
  // `inputs` stays the same. It sits in a provider of its own that holds the widget of the last
  // real change. Without that, the chart would listen to the outer context and render on each pass
  // despite the memo.
  const widget = useWidget();
  const names = useMemo(() => [...widgetVarsOf(node)], [node]);
  // As texts, since JSON knows neither NaN nor the infinities.
  const inputs = JSON.stringify(names.map((name) => widget.vars.get(name)).map((value) => [value, String(value)]));
  // biome-ignore lint/correctness/useExhaustiveDependencies: `inputs` is all that the node reads of the widget
  return useMemo(
    () => (
      <WidgetContext value={widget}>
        {node.type === 'chart' ? <Chart node={node} /> : <Diagram node={node} />}
      </WidgetContext>
    ),
    [node, inputs],
  );
}

/**
 * The memo spares a node whose parent renders with the same props; a new context value still
 * reaches it through `useWidget`. A hidden node returns before its other fields are evaluated.
 */
export const WidgetNode = memo(function WidgetNode({ node, path }: { node: SpecNode; path: string }) {
  const widget = useWidget();
  if (!isShown(widget, node)) return null;
  switch (node.type) {
    case 'stack':
      return <Stack node={node} path={path} />;
    case 'tabs':
      return <Tabs node={node} path={path} />;
    case 'text':
      return <MarkdownView chat text={fieldText(widget, node.md, 'md')} />;
    case 'callout':
      return (
        <div className="gw-callout" data-tone={node.tone}>
          {node.title !== undefined && <b>{fieldText(widget, node.title)}</b>}
          <MarkdownView chat text={fieldText(widget, node.md, 'md')} />
        </div>
      );
    case 'math':
      return <Formula tex={fieldText(widget, node.tex, 'math')} display={node.display !== false} />;
    case 'chart':
    case 'diagram':
      return <MemoizedDrawing node={node} />;
    case 'slider':
      return <Slider node={node} />;
    case 'number':
      return <NumberField node={node} />;
    case 'choice':
      return <Choice node={node} />;
    case 'toggle':
      return <Toggle node={node} />;
    case 'button':
      return <Button node={node} path={path} />;
    case 'stat':
      return <Stats items={[node]} />;
    case 'stats':
      return <Stats items={node.items} />;
    case 'table':
      return <Table node={node} />;
    case 'stepper':
      // The stepper receives the way to draw a scene as a prop, so it need not import this module,
      // which already imports it.
      return <Stepper node={node} path={path} draw={(scene, at) => <WidgetNode node={scene} path={at} />} />;
    case 'canvas':
      return <Canvas node={node} />;
  }
});
