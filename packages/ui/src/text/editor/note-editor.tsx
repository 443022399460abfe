import { Compartment, EditorState } from '@codemirror/state';
import { EditorView, placeholder as placeholderText } from '@codemirror/view';
import { type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { useMayDo } from '../../frame/app/index.ts';
import { notePlace } from './live-preview/index.ts';
import { markdownEditing } from './markdown-editing.ts';
import { useEditorView } from './use-editor-view.ts';

export interface NoteEditorProps {
  /** The markdown text. A new value from outside replaces only what differs, so the cursor stays where it is. */
  value: string;
  onChange: (text: string) => void;
  onFocus?: () => void;
  onBlur?: () => void;
  placeholder?: string;
  /** Name for assistive technology; the placeholder serves where it is missing. */
  label?: string;
  /** The set in which relative pictures and linked sources are looked up. The text may go to another one meanwhile. */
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

type Changing = Pick<NoteEditorProps, 'readOnly' | 'placeholder' | 'label' | 'set' | 'imageAddress'>;

const changing = ({ readOnly = false, placeholder = '', label, set, imageAddress }: Changing) => [
  notePlace.of({ set, imageAddress, webImages: true }),
  EditorState.readOnly.of(readOnly),
  EditorView.editable.of(!readOnly),
  placeholderText(placeholder),
  EditorView.contentAttributes.of({ 'aria-label': label ?? placeholder, spellcheck: 'true' }),
];

/** The markdown editor of notes, cards and documents: the text as it reads, with its source where the cursor is. */
export function NoteEditor(props: NoteEditorProps) {
  const { value, onChange, onFocus, onBlur, set, imageAddress, placeholder, label, className } = props;
  const mayWrite = useMayDo('operate');
  const readOnly = props.readOnly || !mayWrite;
  const settings = useRef(new Compartment());
  const { box, view } = useEditorView({
    value,
    onChange,
    onFocus,
    onBlur,
    extensions: () => [settings.current.of(changing({ ...props, readOnly })), markdownEditing()],
    onCreate(editor) {
      if (props.autoFocus) editor.focus();
    },
  });
  useImperativeHandle<EditorView | null, EditorView | null>(props.editorRef, () => view.current, [view]);

  useEffect(() => {
    const now = changing({ readOnly, placeholder, label, set, imageAddress });
    view.current?.dispatch({ effects: settings.current.reconfigure(now) });
  }, [view, readOnly, placeholder, label, set, imageAddress]);

  return <div ref={box} className={className ? `note-editor ${className}` : 'note-editor'} />;
}
