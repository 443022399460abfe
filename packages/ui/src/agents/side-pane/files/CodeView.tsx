import { Compartment, EditorState } from '@codemirror/state';
import { EditorView, highlightSpecialChars, lineNumbers } from '@codemirror/view';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { codeColors, codeLanguage } from '../../../text/editor/index.ts';

/** A text for reading. Only the lines in sight are drawn, and a new text keeps the scroll position. */
export default function CodeView({ text, language, label }: { text: string; language: string; label: string }) {
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<EditorView>();

  useLayoutEffect(() => {
    const colouring = new Compartment();
    const made = new EditorView({
      parent: box.current!,
      extensions: [
        EditorState.readOnly.of(true),
        EditorView.contentAttributes.of({ 'aria-label': label }),
        EditorView.lineWrapping,
        lineNumbers(),
        highlightSpecialChars(),
        codeColors,
        colouring.of([]),
      ],
    });
    setView(made);
    codeLanguage(language)
      ?.load()
      .then((support) => made.dispatch({ effects: colouring.reconfigure(support) }))
      .catch(() => {});
    return () => made.destroy();
  }, [language, label]);

  useEffect(() => {
    if (!view) return;
    const { scrollTop } = view.scrollDOM;
    view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text.replace(/\r?\n$/, '') } });
    view.scrollDOM.scrollTop = scrollTop;
  }, [view, text]);

  return <div ref={box} className="file-code" />;
}
