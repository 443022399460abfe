/*
 * Draws a chart as SVG and answers the pointer with a readout. `Plot` measures the width,
 * `Drawing` has the layout computed for it, and the series, marks and pointer layer all place
 * themselves by that one layout, in pixels from the top left corner of the area inside the axes.
 * The pointer's position is state of `Pointing` alone, so moving it does not lay out the chart
 * again.
 */
import { formatWidgetValue } from '@lumivane/ai/widgets';
import { type PointerEvent, useId, useState } from 'react';
import { textWidth, useWidth } from '../sizes.ts';
import { type Layer, layOutPlot, type Mark, type PlotContent, type PlotLayout } from './layout.ts';
import { layerPaths, PATH_SCALE } from './paths.ts';

/** How far beside the plot a dot may reach. */
const OVERHANG = 4;
const widthOf = (text: string) => textWidth(text, 11);

function SeriesPaths({ layer, layout, stack }: { layer: Layer; layout: PlotLayout; stack: boolean }) {
  // Unstacked bars stand side by side, so each needs its place among the bar layers alone: with
  // bar, line, bar, the last is number 1 of 2. Stacked ones have the whole band to themselves.
  const beside = stack ? [layer] : layout.layers.filter(({ kind }) => kind === 'bar');
  const { line, area, bars, dots } = layerPaths(layer, layout, beside.indexOf(layer), beside.length);
  const { color, dash, kind, name } = layer;
  // Paths are in units of 1 / `PATH_SCALE` pixel and `Drawing` scales their group back, so dashes
  // and stroke widths must be multiplied to come out in pixels.
  const dashes = dash ? `${5 * PATH_SCALE} ${5 * PATH_SCALE}` : undefined;
  return (
    <g className="gw-series" data-name={name} fill="none">
      {area && <path d={area} fill={color} opacity={stack ? 0.35 : 0.16} />}
      {bars && (
        <path
          d={bars}
          fill={color}
          {...(dash && { fillOpacity: 0.35, stroke: color, strokeWidth: PATH_SCALE, strokeDasharray: dashes })}
        />
      )}
      {line && <path d={line} stroke={color} strokeWidth={2 * PATH_SCALE} strokeDasharray={dashes} />}
      {dots && (
        <path
          d={dots}
          stroke={color}
          strokeWidth={(kind === 'scatter' && layer.xs.length < 300 ? 7 : 5) * PATH_SCALE}
        />
      )}
    </g>
  );
}

function MarkLines({ mark, layout: { toX, toY, width, height } }: { mark: Mark; layout: PlotLayout }) {
  const [x, y] = [toX(mark.x), toY(mark.y)];
  // A NaN coordinate fails these comparisons just as one outside the plot does, so a mark can have
  // one line, both or none.
  const upright = x >= 0 && x <= width;
  const level = y >= 0 && y <= height;
  if (!upright && !level) return null;
  // The label goes to the side with more room: at x 300 of 400 it ends at 295. With only a level
  // line it ends at the right edge. Near the top it moves below that line, so y 10 puts it at 23.
  const onLeft = !upright || x > width / 2;
  return (
    <g>
      <path
        d={(upright ? `M${x},0V${height}` : '') + (level ? `M0,${y}H${width}` : '')}
        stroke="var(--text3)"
        strokeDasharray="3 3"
      />
      <text
        className="gw-halo"
        x={(upright ? x : width) + (onLeft ? -5 : 5)}
        y={level ? (y < 16 ? y + 13 : y - 5) : 11}
        textAnchor={onLeft ? 'end' : 'start'}
        fill="var(--text2)"
      >
        {mark.label}
      </text>
    </g>
  );
}

/** The point that is nearest to the pointer, and those of the other series at the same x. */
function pointsAt(layout: PlotLayout, pointer: { x: number; y: number }) {
  const { layers, toX, toY, width } = layout;
  const nearest = layers.flatMap((layer) => {
    let best: { layer: Layer; x: number; y: number; px: number; py: number; distance: number } | undefined;
    layer.xs.forEach((x, at) => {
      // The point's own value, which the readout shows; only its height on screen includes the
      // base of a stack.
      const y = layer.ys[at]!;
      const [px, py] = [toX(x), toY(y + (layer.bases?.[at] ?? 0))];
      // Height hardly counts except for dots: a line's point 3 pixels aside and 200 above is about
      // 3 away, a dot there about 200.
      const distance = Math.hypot(px - pointer.x, (py - pointer.y) * (layer.kind === 'scatter' ? 1 : 0.001));
      // A NaN position or distance fails here, so gaps in the data are never picked. On a tie the
      // earlier point stays.
      if (px >= -1 && px <= width + 1 && distance < (best?.distance ?? Number.POSITIVE_INFINITY))
        best = { layer, x, y, px, py, distance };
    });
    // The empty array makes `flatMap` drop a layer without a point in range.
    return best ?? [];
  });
  // A dot under the pointer wins over a line, which is near at any height.
  const dot = nearest.find(({ layer, distance }) => layer.kind === 'scatter' && distance < 8);
  const lead = dot ?? nearest.toSorted((a, b) => a.distance - b.distance)[0];
  // Undefined when no layer has a point. Otherwise the lead is among the points, being 0 away from
  // itself.
  return lead && { lead, points: nearest.filter(({ px }) => Math.abs(px - lead.px) < 2) };
}

function Pointing({ content, layout }: { content: PlotContent; layout: PlotLayout }) {
  const [pointer, setPointer] = useState<{ x: number; y: number }>();
  const { left, top, width, height } = layout;
  const point = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const box = currentTarget.getBoundingClientRect();
    // The box is as large as on screen, which differs from the layout under a CSS scale. In a box
    // 200 wide for a layout of 400, 50 pixels from the left become 100.
    setPointer({ x: ((clientX - box.left) / box.width) * width, y: ((clientY - box.top) / box.height) * height });
  };
  const found = pointer && pointsAt(layout, pointer);
  const px = found?.lead.px ?? 0;
  // The readout opens towards the wider side: at 300 of 400 it is set 110 from the right, and so
  // ends 10 before the line.
  const side =
    px > width / 2 ? { right: width - px + 10, maxWidth: px + left - 10 } : { left: px + 10, maxWidth: width - px };
  return (
    <div
      className="gw-pointing"
      style={{ left, top, width, height }}
      onPointerDown={point}
      onPointerMove={point}
      onPointerLeave={() => setPointer(undefined)}
    >
      {found && (
        <>
          <svg width={width} height={height} aria-hidden="true">
            <path d={`M${px},0V${height}`} stroke="var(--text3)" opacity={0.6} />
            {found.points.map(
              ({ layer, px, py }) =>
                layer.kind !== 'bar' &&
                py >= 0 &&
                py <= height && (
                  <circle
                    key={layer.index}
                    cx={px}
                    cy={py}
                    r={4.5}
                    fill={layer.color}
                    stroke="var(--card)"
                    strokeWidth={1.5}
                  />
                ),
            )}
          </svg>
          <div className="gw-readout" style={side}>
            <span>
              {content.categories?.[found.lead.x] ??
                `${content.x.label} ${formatWidgetValue(found.lead.x, content.x.format)}`}
            </span>
            {found.points.map(({ layer: { index, color, name }, y }) => [
              <i key={`swatch${index}`} className="gw-swatch" style={{ background: color }} />,
              <span key={`name${index}`}>{name}</span>,
              <b key={`value${index}`}>{formatWidgetValue(y, content.y.format)}</b>,
            ])}
          </div>
        </>
      )}
    </div>
  );
}

function Drawing({ content, outerWidth }: { content: PlotContent; outerWidth: number }) {
  // Several charts can share a page, and the clip path is referred to by id.
  const clip = useId();
  const layout = layOutPlot(content, outerWidth, widthOf);
  const { left, top, width, height, xTicks, yTicks, layers } = layout;
  // Shifts a label left where its right half would be cut off: with 390 pixels from the axis to
  // the outer edge, a label 40 wide is centred at 370 at most.
  const inside = (at: number, label: string) => Math.min(at, outerWidth - left - widthOf(label) / 2);
  return (
    <>
      <svg width={outerWidth} height={content.height} role="img" aria-label={layers.map(({ name }) => name).join(', ')}>
        <text y={11}>{content.y.label}</text>
        <g transform={`translate(${left} ${top})`}>
          <path
            d={`${yTicks.map(({ at }) => `M0,${at}H${width}`).join('')}M0,${height}H${width}`}
            stroke="var(--sep)"
            shapeRendering="crispEdges"
          />
          {yTicks.map(({ at, label }, index) => (
            <text key={index} x={-8} y={at + 4} textAnchor="end">
              {label}
            </text>
          ))}
          {xTicks.map(({ at, label }, index) => (
            <text key={index} x={inside(at, label)} y={height + 17} textAnchor="middle">
              {label}
            </text>
          ))}
          <text x={width / 2} y={height + 35} textAnchor="middle">
            {content.x.label}
          </text>
          <clipPath id={clip}>
            <rect x={-OVERHANG} y={-OVERHANG} width={width + 2 * OVERHANG} height={height + 2 * OVERHANG} />
          </clipPath>
          <g clipPath={`url(#${clip})`}>
            <g transform={`scale(${1 / PATH_SCALE})`}>
              {layers.map((layer) => (
                <SeriesPaths key={layer.index} {...{ layer, layout }} stack={content.stack} />
              ))}
            </g>
          </g>
          {content.marks.map((mark, index) => (
            <MarkLines key={index} {...{ mark, layout }} />
          ))}
        </g>
      </svg>
      <Pointing {...{ content, layout }} />
    </>
  );
}

export function Plot(content: PlotContent) {
  // Nothing can be laid out before the width is known; the fixed height keeps the place meanwhile.
  const [ref, width] = useWidth<HTMLDivElement>();
  return (
    <div ref={ref} className="gw-plot" style={{ height: content.height }}>
      {width > 0 && <Drawing content={content} outerWidth={width} />}
    </div>
  );
}
