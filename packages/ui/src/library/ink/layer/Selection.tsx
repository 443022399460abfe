/*
 * Draws a frame around the strokes and text boxes that the lasso holds, and turns drags, keys and
 * buttons into edits. The frame is measured from `content` and `ids` after each change, so it also
 * follows the preview during a drag. Lasting changes go through `target.edit` as functions of the
 * content at that moment, not as finished content, so edits made in between are not overwritten.
 */
import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { Copy, ScanText, Trash2 } from 'lucide-react';
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { IconButton, useLayer } from '../../../kit/controls/index.ts';
import { toBase64 } from '../../cards/index.ts';
import { duplicated, type InkContent, only, shifted, strokeRect, union, without } from './content.ts';
import { dragInLayer } from './drag.ts';
import { renderInkRegion } from './draw.ts';
import { recognizeLasso } from './recognize.ts';
import { type InkTarget, keptOn, preview, select, shows, slicesOf, textRects, toUnits } from './targets.ts';

/**
 * In units, like the copy offset: on a page 800 pixels wide, the frame stands off by 6.4 pixels.
 * The buttons' height is in pixels and has to be divided by `unit` before it is compared.
 */
const MARGIN = 0.008;
const COPY_OFFSET = 0.03;
const BUTTONS_HEIGHT = 44;
/** Pixels of one unit in the picture that is read. */
const SHARPNESS = 1600;

/** A rectangle in units, placed in a layer. */
export const placed = ([x, y, w, h]: PageRect, unit: number): CSSProperties => ({
  left: x * unit,
  top: y * unit,
  width: w * unit,
  height: h * unit,
});

interface SelectionProps {
  target: InkTarget;
  /**
   * Ids of strokes and of text boxes alike.
   */
  ids: ReadonlySet<string>;
  /** As it shows now. */
  content: InkContent;
  /**
   * Layout pixels of one unit. `toUnits` measures the unit on the screen, and the ratio of the two
   * becomes `--unzoom`: 0.5 when the layer is shown at double size.
   */
  unit: number;
}

/** Pages, slices and bands cut off what reaches over their edges. */
function buttonsPlace({ bounded, slice, element }: InkTarget, [, y, , h]: PageRect, unit: number): string {
  // At 800 pixels a unit the buttons need 0.055. A frame at y 0.03 with height 0.1 has no room
  // above, but ends at 0.185 with the buttons below, which fits a page 1.4 high.
  const room = BUTTONS_HEIGHT / unit;
  if (!bounded || y - room >= Math.max(0, slice?.top ?? 0)) return 'above';
  return y + h + room <= Math.min(element.offsetHeight / unit, slice?.bottom ?? Infinity) ? 'below' : 'inside';
}

/** What the lasso holds: it can be dragged, copied, deleted and turned into text. */
export function Selection({ target, ids, content, unit }: SelectionProps) {
  const frame = useRef<HTMLDivElement>(null);
  // Null until the first measurement, so nothing is drawn before the place is known.
  const [rect, setRect] = useState<PageRect | null>(null);
  const canRead = useAppStore((app) => Boolean(app.platform?.ai));
  const onClose = () => select(target, null);
  // Every slice of a page shows its part of the frame; the topmost has the buttons and the keys.
  const above = slicesOf(target).filter(({ slice }) => slice && slice.top < target.slice!.top);
  // This target stands at index 0, so the last match is 0 only if it shows part of the frame and
  // no higher slice does. If none shows it, the result is -1.
  const leads =
    rect !== null && [target, ...above].findLastIndex((one) => shows(one, rect[1], rect[1] + rect[3])) === 0;
  useLayer(frame, leads, onClose, false);
  // A layout effect runs after the text boxes are in the document, but before the browser paints,
  // so the frame does not trail behind what it surrounds.
  useLayoutEffect(() => {
    const texts = [...textRects(target)].filter(([id]) => ids.has(id)).map(([, box]) => box);
    setRect(union([...only(content, ids).ink.map((stroke) => strokeRect(stroke, stroke.size / 2)), ...texts], MARGIN));
  }, [target, content, ids]);
  // The keys are handled on the frame itself, so Delete and Backspace work only once it has the
  // focus. Scrolling is prevented, or taking the focus could move the page.
  useEffect(() => void (leads && frame.current?.focus({ preventScroll: true })), [leads]);
  if (!rect) return null;

  const remove = () => {
    target.edit((now) => without(now, ids), tx('擦除手写'));
    onClose();
  };
  // The strokes and the rectangle are taken from this render, so closing the selection first does
  // not lose them. Only strokes are drawn and sent by id; text boxes in the lasso are not read.
  const recognize = async () => {
    const { ink } = only(content, ids);
    const [x, y, w, h] = rect;
    onClose();
    const image = toBase64(await renderInkRegion(ink, rect, SHARPNESS, '#fff'));
    await recognizeLasso({ target: target.id, image, ids: ink.map(({ id }) => id), x, y, w, h });
  };
  const fail = (error: unknown) => useAppStore.getState().showToast(cleanErrorText(error));
  // One function serves both the preview and the final edit, so the drop lands where the drag
  // showed it.
  const move = (offset: [number, number]) => (now: InkContent) => shifted(now, ids, ...offset);
  return (
    <div
      ref={frame}
      className="ink-selection ink-own"
      role="toolbar"
      aria-label={tx('圈选的手写')}
      tabIndex={-1}
      style={{ ...placed(rect, unit), '--unzoom': unit / toUnits(target.element).unit } as CSSProperties}
      onKeyDown={(event) => {
        if (event.key !== 'Delete' && event.key !== 'Backspace') return;
        event.stopPropagation();
        remove();
      }}
      onMouseDown={(event) => event.stopPropagation()}
      onPointerDown={(down) =>
        dragInLayer(down, {
          // The offset is applied to the stored content, not to the last preview; otherwise the
          // offsets of successive moves would add up.
          show: (offset) => preview(target, offset && move(offset)(target.content)),
          drop: (offset) => target.edit(move(offset), tx('移动手写')),
        })
      }
    >
      <div
        className={`ink-group ${buttonsPlace(target, rect, unit)}`}
        hidden={!leads}
        onPointerDown={(event) => event.stopPropagation()}
      >
        {canRead && (
          <IconButton label={tx('手写转文字')} onClick={() => void recognize().catch(fail)}>
            <ScanText size={16} aria-hidden />
          </IconButton>
        )}
        <IconButton
          label={tx('复制手写')}
          onClick={() =>
            target.edit(
              (now) => duplicated(now, ids, ...keptOn(target, rect, [COPY_OFFSET, COPY_OFFSET])),
              tx('复制手写'),
            )
          }
        >
          <Copy size={16} aria-hidden />
        </IconButton>
        <IconButton label={tx('删除')} onClick={remove}>
          <Trash2 size={16} aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}
