/*
 * Shows a text in a read-only CodeMirror editor through three effects that share one view. The
 * first builds the editor for a language and label, the second fills in the text, and the third
 * goes to the requested line. They must stay in this order, since the line is looked up in the
 * text just filled in.
 */
import { Compartment, EditorState, StateEffect } from '@codemirror/state';
import { EditorView, highlightActiveLine, highlightSpecialChars, lineNumbers } from '@codemirror/view';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { codeColors, codeLanguage } from '../../../text/editor/index.ts';
import type { PaneTab } from '../../pane-tabs/index.ts';

interface CodeViewProps {
  text: string;
  language: string;
  label: string;
  /** Its target is the line to show. */
  request?: PaneTab['request'];
}

/** A text for reading. Only the lines in sight are drawn, and a new text keeps the scroll position. */
export default function CodeView({ text, language, label, request }: CodeViewProps) {
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<EditorView>();

  useLayoutEffect(() => {
    // Empty until the language has loaded, then filled without rebuilding the editor. If loading
    // fails, the text stays uncoloured.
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
    // One final line break is dropped, so that a text ending in one shows no empty last line.
    view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text.replace(/\r?\n$/, '') } });
    view.scrollDOM.scrollTop = scrollTop;
  }, [view, text]);

  useEffect(() => {
    if (!view || !request?.target) return;
    const { from } = view.state.doc.line(Math.min(Number(request.target), view.state.doc.lines));
    const shown = [
      EditorView.scrollIntoView(from, { y: 'center' }),
      StateEffect.appendConfig.of(highlightActiveLine()),
    ];
    view.dispatch({ selection: { anchor: from }, effects: shown });
  }, [view, request]);

  return <div ref={box} className="file-code" />;
}
