import type { Stroke } from '@lumivane/core/ink';
import { memo } from 'react';
import { inkCss } from '../tools/palette.ts';
import { pathOf } from './draw.ts';

/** Strokes are drawn in batches, so that a new one costs the same on a full page as on an empty one. */
const BATCH = 128;

const Batch = memo(
  function Batch({ strokes, open }: { strokes: Stroke[]; open?: boolean }) {
    return (
      <svg className={open ? 'ink-svg open' : 'ink-svg'} viewBox="0 0 1 1" aria-hidden>
        {strokes.map((stroke) => (
          <path
            key={stroke.id}
            className={stroke.tool === 'marker' ? 'ink-marker' : 'ink-pen'}
            d={pathOf(stroke)}
            style={{ color: inkCss(stroke.color), strokeWidth: stroke.size }}
          />
        ))}
      </svg>
    );
  },
  ({ strokes: before, open: wasOpen }, { strokes, open }) =>
    wasOpen === open && before.length === strokes.length && before.every((stroke, at) => stroke === strokes[at]),
);

function batches(strokes: Stroke[]) {
  const count = Math.ceil(strokes.length / BATCH);
  return Array.from({ length: count }, (_, index) => (
    <Batch
      key={index}
      strokes={strokes.slice(index * BATCH, (index + 1) * BATCH)}
      open={index === count - 1 || undefined}
    />
  ));
}

/** Shows strokes in a positioned parent that is one unit wide. Markers lie below the pen's lines. */
export const Strokes = memo(function Strokes({ ink }: { ink: Stroke[] }) {
  const markers = ink.filter(({ tool }) => tool === 'marker');
  return (
    <>
      {markers.length > 0 && <div className="ink-markers">{batches(markers)}</div>}
      {batches(ink.filter(({ tool }) => tool !== 'marker'))}
    </>
  );
});
