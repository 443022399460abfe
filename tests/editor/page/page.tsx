/*
 * Renders a title field, a note editor, a formula field, an editable text and a Markdown card, and
 * gives tests a handle on them as window.editor. The component passes its state setter and current
 * note to module variables as it renders, and the tools read those from outside React. The
 * typesetter is loaded before the first render, and the handle is set after it.
 */
import '@lumivane/ui/kit/appearance';
import type { EditorView } from '@codemirror/view';
import { loadTypesetter } from '@lumivane/ui/kit/typeset';
import { NoteEditor } from '@lumivane/ui/text/editor';
import { MarkdownCard } from '@lumivane/ui/text/markdown';
import {
  installFieldMath,
  installInputFormatting,
  installMathCopy,
  MathInput,
  wrapSelection,
} from '@lumivane/ui/text/text-fields';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

installFieldMath();
installInputFormatting();
installMathCopy();

let view: EditorView | null = null;
let setNote: (text: string) => void;
let saved = '';

const keepView = (made: EditorView | null) => {
  view = made;
};

function Editors() {
  const [note, set] = useState('');
  const [title, setTitle] = useState('');
  const [excerpt, setExcerpt] = useState('area x');
  // Assigned on each render, so saved follows what React holds, which can lag behind the text in
  // the editor itself.
  setNote = set;
  saved = note;
  return (
    <div style={{ display: 'grid', gap: 12, padding: 12 }}>
      <input id="title" data-latex="" value={title} onChange={(event) => setTitle(event.target.value)} />
      <NoteEditor value={note} onChange={set} editorRef={keepView} />
      <MathInput value={excerpt} onChange={setExcerpt} rows={2} />
      <div id="words" contentEditable suppressContentEditableWarning>
        some words
      </div>
      <MarkdownCard text={'before $E = mc^2$ after\n\n$$\n\\frac12\n$$'} />
    </div>
  );
}

const tools = {
  /** The note with "¦" at the cursor. */
  note() {
    // Uses the moving end of the main selection: "ab" with the cursor after "a" gives "a¦b".
    const { doc, selection } = view!.state;
    return `${doc.sliceString(0, selection.main.head)}¦${doc.sliceString(selection.main.head)}`;
  },
  saved: () => saved,
  wrapSelection: (marker: string) => wrapSelection(document.activeElement as HTMLElement, marker),
  /** Gives the editor another text from outside. */
  show: (text: string) => flushSync(() => setNote(text)),
};

declare global {
  interface Window {
    editor: typeof tools;
  }
}

await loadTypesetter();
flushSync(() => createRoot(document.querySelector('main')!).render(<Editors />));
window.editor = tools;
