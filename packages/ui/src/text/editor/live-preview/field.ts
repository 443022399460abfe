/*
 * Keeps the live preview's decorations in step with the editor. A state field holds the focus, the
 * hold and the block decorations, and a view plugin reads the first two from it to build the line
 * decorations of the viewport. The focus, mouse and composition handlers touch no decorations
 * themselves: they dispatch a `change` effect, the field takes it in, and the plugin notices the
 * new field value.
 */
import { syntaxTree } from '@codemirror/language';
import { type EditorState, type Extension, StateEffect, StateField } from '@codemirror/state';
import { type DecorationSet, EditorView, keymap, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { buildBlocks, buildLines } from './decorations.ts';
import { type NotePlace, notePlace } from './note-place.ts';
import { stepKeys } from './step-inside.ts';

interface Preview {
  focused: boolean;
  /** While the mouse is pressed or an input method composes, nothing may move under the hand. */
  held: boolean;
  blocks: DecorationSet;
}

const change = StateEffect.define<Partial<Pick<Preview, 'focused' | 'held'>>>();

const preview = StateField.define<Preview>({
  create: (state) => ({ focused: false, held: false, blocks: buildBlocks(state, false) }),
  update(value, { state, startState, docChanged, selection, changes, effects }) {
    const changed = effects.filter((effect) => effect.is(change));
    // An effect carries only what it changes and is laid over the old value: `{ held: true }` on a
    // focused preview leaves `focused` true.
    const { focused, held } = Object.assign({}, value, ...changed.map((effect) => effect.value)) as Preview;
    // Positions follow the edits, but nothing is rebuilt. The effect that ends the hold counts as
    // a change below and brings the rebuild.
    if (held) return { focused, held, blocks: value.blocks.map(changes) };
    // Parsing goes on in the background and delivers its tree without an edit. Tables found that
    // late would otherwise stay unrendered.
    const parsed = syntaxTree(state) !== syntaxTree(startState);
    const moved = state.facet(notePlace).set !== startState.facet(notePlace).set;
    // The same object must come back when nothing changed, since `LinePreview` compares field
    // values by identity.
    if (!docChanged && !selection && changed.length === 0 && !parsed && !moved) return value;
    return { focused, held, blocks: buildBlocks(state, focused) };
  },
  provide: (field) => EditorView.decorations.from(field, ({ blocks }) => blocks),
});

/** Draws only what is in sight, so that long documents stay quick to type in. */
class LinePreview {
  decorations: DecorationSet;

  constructor(view: EditorView) {
    this.decorations = this.build(view);
  }

  update({ view, state, startState, changes, docChanged, selectionSet, viewportChanged }: ViewUpdate): void {
    const now = state.field(preview);
    if (now.held) this.decorations = this.decorations.map(changes);
    else if (docChanged || selectionSet || viewportChanged || now !== startState.field(preview, false))
      this.decorations = this.build(view);
  }

  private build({ state, viewport }: EditorView): DecorationSet {
    return buildLines(state, state.field(preview).focused, viewport.from, viewport.to);
  }
}

/** Whether an editor with a live preview has the focus. */
export const hasFocus = (state: EditorState): boolean => state.field(preview, false)?.focused ?? false;

const hold = (view: EditorView, held: boolean) => view.dispatch({ effects: change.of({ held }) });

/** Shows markdown constructs rendered in the text, and their source where the cursor is. */
export const livePreview = (place: NotePlace = {}): Extension => [
  notePlace.of(place),
  preview,
  ViewPlugin.fromClass(LinePreview, { decorations: ({ decorations }) => decorations }),
  keymap.of(stepKeys),
  EditorView.updateListener.of(({ focusChanged, view }) => {
    if (focusChanged) view.dispatch({ effects: change.of({ focused: view.hasFocus }) });
  }),
  EditorView.domEventHandlers({
    compositionstart: (_event, view) => hold(view, true),
    // Ends the hold in a later task, after the handlers of this event have run.
    compositionend: (_event, view) => void setTimeout(() => hold(view, false)),
    mousedown(_event, view) {
      hold(view, true);
      // One signal removes both listeners, whichever of the two events comes first.
      const released = new AbortController();
      const release = () => {
        released.abort();
        requestAnimationFrame(() => hold(view, false));
      };
      // Dragged text ends with no `mouseup`.
      for (const end of ['mouseup', 'dragend']) document.addEventListener(end, release, { signal: released.signal });
    },
  }),
];
