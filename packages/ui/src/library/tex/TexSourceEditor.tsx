/*
 * Puts a source editor beside a live preview, both fed from the same text. Typing goes out through
 * `onChange` and comes back as `text`, which is what updates the preview.
 */
import { EditorView, highlightActiveLine } from '@codemirror/view';
import { useEffect } from 'react';
import { mayTakeFocus } from '../../kit/controls/index.ts';
import { keepTyping } from '../../kit/shortcuts/index.ts';
import { editingFor, useEditorView } from '../../text/editor/index.ts';
import type { TexPlace } from './pictures.ts';
import { TexPreview } from './TexPreview.tsx';

export interface TexSourceEditorProps {
  /** What others change in it is taken in beside what is typed. */
  text: string;
  /** The file's. */
  name: string;
  /** Of the preview, in pixels. */
  fontSize: number;
  place: TexPlace;
  /** Each new object puts the cursor on its line. */
  wanted?: { line: number };
  onChange: (text: string) => void;
  /**
   * Called when the editor loses the focus.
   */
  onLeave: () => void;
}

/** A TeX source beside the article that it makes. */
export default function TexSourceEditor({
  text,
  name,
  place,
  fontSize,
  wanted,
  onChange,
  onLeave,
}: TexSourceEditorProps) {
  // Set while the extensions are built and called once the view exists, so `extensions` has to run
  // before `onCreate`.
  let start: ((view: EditorView) => void) | undefined;
  const { box, view } = useEditorView({
    value: text,
    onChange,
    onBlur: onLeave,
    extensions() {
      const editing = editingFor('source.tex');
      start = editing.start;
      return [editing.extensions, highlightActiveLine(), EditorView.contentAttributes.of({ 'aria-label': name })];
    },
    onCreate(editor) {
      start?.(editor);
      if (mayTakeFocus()) editor.focus();
    },
  });

  useEffect(() => {
    const editor = view.current;
    if (!wanted || !editor) return;
    const { to } = editor.state.doc.line(Math.min(wanted.line, editor.state.doc.lines));
    editor.dispatch({ selection: { anchor: to }, effects: EditorView.scrollIntoView(to, { y: 'center' }) });
    editor.focus();
  }, [wanted, view]);

  // Removal works only with the very function that was added.
  useEffect(() => {
    const element = box.current;
    element?.addEventListener('keydown', keepTyping);
    return () => element?.removeEventListener('keydown', keepTyping);
  }, [box]);

  return (
    <div className="tex-editor">
      <div ref={box} className="tex-source" />
      <TexPreview text={text} fontSize={fontSize} place={place} />
    </div>
  );
}
