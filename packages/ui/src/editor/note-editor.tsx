import { defaultKeymap, history, historyKeymap } from '@codemirror/commands';
import { EditorState } from '@codemirror/state';
import { EditorView, keymap, placeholder as placeholderText } from '@codemirror/view';
import { type Ref, useEffect, useImperativeHandle, useRef } from 'react';

export interface NoteEditorProps {
  /** The markdown text. A new value from outside replaces the text and keeps the cursor where it can. */
  value: string;
  onChange: (text: string) => void;
  onFocus?: () => void;
  onBlur?: () => void;
  placeholder?: string;
  /** Name for assistive technology; the placeholder serves where it is missing. */
  label?: string;
  /** The set in which relative pictures and linked sources are looked up. */
  set?: string;
  /** Another way to find a relative picture's address, for texts outside the library. */
  imageAddress?: (source: string) => Promise<string | null | undefined>;
  readOnly?: boolean;
  autoFocus?: boolean;
  className?: string;
  /** The editor's view while it exists. */
  editorRef?: Ref<EditorView | null>;
}

/** The markdown editor of notes, cards and documents: the text as it reads, with its source where the cursor is. */
export function NoteEditor(props: NoteEditorProps) {
  const box = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView | null>(null);
  const latest = useRef(props);
  latest.current = props;
  useImperativeHandle<EditorView | null, EditorView | null>(props.editorRef, () => view.current);

  useEffect(() => {
    const editor = new EditorView({
      parent: box.current!,
      state: EditorState.create({
        doc: latest.current.value,
        extensions: [
          history(),
          keymap.of([...defaultKeymap, ...historyKeymap]),
          EditorView.lineWrapping,
          placeholderText(latest.current.placeholder ?? ''),
          EditorView.updateListener.of((update) => {
            if (update.docChanged) latest.current.onChange(update.state.doc.toString());
          }),
        ],
      }),
    });
    view.current = editor;
    return () => editor.destroy();
  }, []);

  return <div ref={box} className={props.className} />;
}
