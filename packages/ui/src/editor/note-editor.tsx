import { redo, redoDepth, undo, undoDepth } from '@codemirror/commands';
import { Compartment, EditorState } from '@codemirror/state';
import { EditorView, placeholder as placeholderText } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { refreshUndo, registerUndoScope } from '../app/index.ts';
import { markdownEditing } from './markdown-editing.ts';
import { OutsideText } from './outside-text.ts';

export interface NoteEditorProps {
  /** The markdown text. A new value from outside replaces only what differs, so the cursor stays where it is. */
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
  /** `md` gives the sizes of a document; without it the text has those of a card. */
  className?: string;
  /** The editor's view while it exists. */
  editorRef?: Ref<EditorView | null>;
}

const changing = ({ readOnly = false, placeholder = '', label }: NoteEditorProps) => [
  EditorState.readOnly.of(readOnly),
  EditorView.editable.of(!readOnly),
  placeholderText(placeholder),
  EditorView.contentAttributes.of({ 'aria-label': label ?? placeholder, spellcheck: 'true' }),
];

const inputText = () => tx('输入文字');

/** While an editor has the focus, the window's undo command is about its text. */
const undoScope = (view: EditorView) => ({
  exclusive: () => view.hasFocus,
  canUndo: () => view.hasFocus && undoDepth(view.state) > 0,
  canRedo: () => view.hasFocus && redoDepth(view.state) > 0,
  undo: () => (undo(view) ? inputText() : ''),
  redo: () => (redo(view) ? inputText() : ''),
});

/** The markdown editor of notes, cards and documents: the text as it reads, with its source where the cursor is. */
export const NoteEditor = (props: NoteEditorProps) => <EditorOfSet key={props.set} {...props} />;

function EditorOfSet(props: NoteEditorProps) {
  const { value, readOnly, placeholder, label, className } = props;
  const box = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView | null>(null);
  const outside = useRef<OutsideText>(null);
  const settings = useRef(new Compartment());
  const latest = useRef(props);
  latest.current = props;

  useLayoutEffect(() => {
    const { value: text, set, imageAddress, autoFocus } = latest.current;
    const known = new OutsideText(text);
    const editor = new EditorView({
      parent: box.current!,
      state: EditorState.create({
        doc: text,
        extensions: [
          settings.current.of(changing(latest.current)),
          markdownEditing({ set, ...(imageAddress && { imageAddress }) }),
          EditorView.updateListener.of((update) => {
            if (update.docChanged && !known.isFromOutside(update)) {
              const now = update.state.doc.toString();
              known.sent(now);
              latest.current.onChange(now);
            }
            if (update.docChanged || update.focusChanged) refreshUndo();
            if (update.focusChanged) (editor.hasFocus ? latest.current.onFocus : latest.current.onBlur)?.();
          }),
        ],
      }),
    });
    view.current = editor;
    outside.current = known;
    const unregister = registerUndoScope(undoScope(editor));
    if (autoFocus) editor.focus();
    return () => {
      unregister();
      view.current = null;
      editor.destroy();
    };
  }, []);

  useImperativeHandle<EditorView | null, EditorView | null>(props.editorRef, () => view.current, []);

  useEffect(() => {
    if (view.current) outside.current?.receive(view.current, value);
  }, [value]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what `changing` reads
  useEffect(() => {
    view.current?.dispatch({ effects: settings.current.reconfigure(changing(latest.current)) });
  }, [readOnly, placeholder, label]);

  return <div ref={box} className={className ? `note-editor ${className}` : 'note-editor'} />;
}
