/*
 * Shows a rendered preview below the formula at the main cursor. A state field works out the
 * tooltip on each transaction and passes it to `showTooltip`; the tooltip then draws the formula's
 * source and measures the formula on screen to place itself. Both drawing and measuring look the
 * formula up again in the current state, because a tooltip outlives the state it was made from.
 */
import { type EditorState, type Extension, StateField } from '@codemirror/state';
import { type EditorView, type Rect, showTooltip, type Tooltip } from '@codemirror/view';
import { latexSuite, showMathPreview } from '../../text-fields/index.ts';
import { hasFocus } from '../live-preview/index.ts';
import { mathContextAt } from './context.ts';

/**
 * Used when the formula's start has no screen coordinates; a box this far off keeps the preview
 * out of sight.
 */
const nowhere: Rect = { left: -100000, right: -100000, top: -100000, bottom: -100000 };

/**
 * A formula with only blanks inside counts as none, so no empty preview appears.
 */
const formulaAtCursor = (state: EditorState) => {
  const math = mathContextAt(state, state.selection.main.head);
  return math && state.sliceDoc(math.innerFrom, math.innerTo).trim() ? math : null;
};

/** The box that the whole formula takes, so that the preview covers none of it. */
function formulaBox(view: EditorView, anchor: number): Rect {
  const start = view.coordsAtPos(anchor);
  if (!start) return nowhere;
  const { doc, selection } = view.state;
  const math = formulaAtCursor(view.state);
  if (!math) return start;
  // Takes the formula's end or the cursor, whichever is further, but no position beyond the text.
  // Without coordinates there, the start serves.
  const end = view.coordsAtPos(Math.min(doc.length, Math.max(math.outerTo, selection.main.head))) ?? start;
  const first = view.coordsAtPos(math.outerFrom) ?? start;
  // For a formula whose first line has its top at 100 and whose last has its bottom at 160, the
  // box spans 100–160 and the preview goes under the last line.
  return {
    left: start.left,
    right: Math.max(start.right, end.right),
    top: Math.min(start.top, end.top, first.top),
    bottom: Math.max(start.bottom, end.bottom),
  };
}

/** The preview of the formula under the cursor, or nothing. */
export function mathPreviewTooltip(state: EditorState): Tooltip | null {
  const math = latexSuite.get() && hasFocus(state) ? formulaAtCursor(state) : null;
  if (!math) return null;
  const anchor = math.outerFrom;
  return {
    pos: anchor,
    above: false,
    arrow: false,
    create(view) {
      const dom = document.createElement('div');
      dom.className = 'cm-math-preview';
      const body = document.createElement('div');
      body.className = 'cm-math-preview-body';
      dom.append(body);
      const render = (now: EditorState) => {
        const found = formulaAtCursor(now);
        // When nothing is found, the last drawing stays until the field removes the tooltip.
        if (found) showMathPreview(body, now.sliceDoc(found.innerFrom, found.innerTo), found.block);
      };
      render(view.state);
      return { dom, update: ({ state: now }) => render(now), getCoords: (position) => formulaBox(view, position) };
    },
  };
}

const previewState = StateField.define<Tooltip | null>({
  create: mathPreviewTooltip,
  update(value, { state }) {
    // Returning the old object lets the editor keep the tooltip's DOM while someone types in the
    // formula. If text put ahead of the formula moves it from 20 to 25, a new tooltip is made.
    const next = mathPreviewTooltip(state);
    // The same place keeps its tooltip, which renders itself anew.
    return value && next && value.pos === next.pos ? value : next;
  },
  provide: (field) => showTooltip.from(field),
});

export const mathPreview: Extension = previewState;
