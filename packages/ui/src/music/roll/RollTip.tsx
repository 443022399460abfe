/*
 * Shows the remarks on one note in a tip beside it. The tip and the size of the area come from the
 * piano roll's state. The box is rendered first, then measured, and placeRollTip turns its size
 * into a position that is written straight to its style.
 */
import { translated, tx } from '@lumivane/core/i18n';
import { lyricRemark } from '@lumivane/core/music';
import { useLayoutEffect, useRef } from 'react';
import { clamp, usePianoRoll } from '../state/index.ts';
import { stressOf } from './labels.ts';

const MARGIN = 6;
const GAP = 6;

export interface TipPlace {
  x: number;
  y: number;
  side: 'right' | 'left' | 'above' | 'below';
}

/** Beside the note where there is room, else above or below it. */
export function placeRollTip(
  note: { x: number; y: number; width: number; height: number },
  width: number,
  height: number,
  areaWidth: number,
  areaHeight: number,
): TipPlace {
  // Only the visible part of the note counts, so one that begins left of the area is treated as
  // starting at 0.
  const left = Math.max(0, note.x);
  const right = clamp(note.x + note.width, 0, areaWidth);
  // The inner maximum keeps the upper bound from falling under the lower one: a tip taller than
  // the area sits at the top margin.
  const beside = clamp(note.y - 4, MARGIN, Math.max(MARGIN, areaHeight - height - MARGIN));
  // In an area 600 wide with a tip of 200, a note from 100 to 140 fits it on the right at 146. For
  // a note from 500 to 550 the right would need 756, so it goes left, to 294.
  if (right + GAP + width <= areaWidth - MARGIN) return { x: right + GAP, y: beside, side: 'right' };
  if (left - GAP - width >= MARGIN) return { x: left - GAP - width, y: beside, side: 'left' };
  const x = clamp(left, MARGIN, Math.max(MARGIN, areaWidth - width - MARGIN));
  const above = { x, y: note.y - GAP - height, side: 'above' as const };
  const below = { x, y: note.y + note.height + GAP, side: 'below' as const };
  if (above.y >= MARGIN) return above;
  if (below.y + height <= areaHeight - MARGIN) return below;
  // Neither side has room, so the larger one is taken although the tip will stick out; a tie goes
  // below.
  return note.y > areaHeight - (note.y + note.height) ? above : below;
}

const POSITIONS: Record<string, () => string> = {
  downbeat: () => tx('小节头'),
  beat: () => tx('拍点'),
  offbeat: () => tx('弱拍'),
};

/** What the engine has to say of one note. */
export function RollTip() {
  const tip = usePianoRoll((roll) => roll.tip);
  const width = usePianoRoll((roll) => roll.width);
  const height = usePianoRoll((roll) => roll.height);
  const element = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the tip is not seen at its unplaced
  // position.
  useLayoutEffect(() => {
    const box = element.current;
    if (!box || !tip) return;
    box.style.transform = 'none';
    const { x, y, side } = placeRollTip(tip.rect, box.offsetWidth, box.offsetHeight, width, height);
    box.style.transform = `translate(${Math.round(x)}px, ${Math.round(y)}px)`;
    box.dataset.side = side;
  }, [tip, width, height]);
  if (!tip) return null;
  return (
    <div ref={element} className="menu mu-roll-tip" role="tooltip" data-note={tip.id}>
      {tip.issues.map((issue) => {
        const stress = stressOf(issue);
        // A code known to the core gets its translated texts; for others the engine's own message
        // and hint are shown.
        const known = lyricRemark(issue.code);
        const hint = known ? translated(known.fixHint) : issue.fixHint;
        // Undefined without stress information, which leaves the attribute off the element.
        const strength = stress && (stress.strong ? 'strong' : 'weak');
        return (
          <div
            key={`${issue.code} ${issue.where}`}
            className="mu-roll-tip-item"
            data-code={issue.code}
            data-strength={strength ?? undefined}
          >
            {stress && (
              <span className="mu-roll-tip-tag">
                {POSITIONS[stress.position ?? '']?.() ?? (stress.strong ? tx('强拍') : tx('弱拍'))}
              </span>
            )}
            <span className="mu-roll-tip-msg">{known ? translated(known.message) : issue.message}</span>
            {hint && <span className="mu-roll-tip-hint">{hint}</span>}
          </div>
        );
      })}
    </div>
  );
}
