/*
 * Puts one notebook cell into a CodeMirror view and reports typing, focus and run keys to the
 * parent through callbacks. The handlers read the newest props from a ref, because the view can
 * live longer than the render that made it. Focus requests come through the shared `focusMe` ref
 * and are taken either when the view is created or after a later render. Colouring for the code
 * language is loaded separately and added once it arrives.
 */
import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands';
import { bracketMatching, indentOnInput, indentUnit } from '@codemirror/language';
import { Compartment, type Extension, Prec } from '@codemirror/state';
import { drawSelection, EditorView, type KeyBinding, keymap } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { type RefObject, useEffect, useRef } from 'react';
import { keepTyping } from '../../kit/shortcuts/index.ts';
import { codeColors, codeLanguage, markdownEditing, useEditorView } from '../../text/editor/index.ts';
import { useWebPictures } from '../reading/index.ts';
import type { NotebookCell } from './notebook-file.ts';

export interface NotebookCellEditorProps {
  cell: NotebookCell;
  /** Runs the cell and goes to the next one; with the flag a new cell is put in after it. */
  onRunAdvance: (insert: boolean) => void;
  onRun: () => void;
  onSource: (text: string) => void;
  onSelect: () => void;
  /** Holds the id of the cell that should take the focus next. */
  focusMe: RefObject<string | null>;
  /** A markdown cell is being edited. */
  editingMd?: boolean;
  /**
   * Must be set for a focus request to reach an editor that already exists.
   */
  selected?: boolean;
  /** The language of the notebook's code. */
  language?: string;
}

const codeEditing = (): Extension => [
  history(),
  drawSelection(),
  indentOnInput(),
  bracketMatching(),
  closeBrackets(),
  codeColors,
  EditorView.lineWrapping,
  keymap.of([...closeBracketsKeymap, ...historyKeymap]),
];

/** The editor of one notebook cell, with the keys that run it. */
export function NotebookCellEditor(props: NotebookCellEditorProps) {
  const { cell, focusMe, selected, language = 'python' } = props;
  // A raw cell counts as text here, so it gets the markdown editing setup.
  const isCode = cell.cell_type === 'code';
  const latest = useRef(props);
  latest.current = props;
  // Starts empty and is filled when the language has loaded, so the view and its undo history
  // survive the change.
  const coloring = useRef(new Compartment());
  const { held } = useWebPictures();

  // Returning true marks the key as handled, so later bindings, such as Mod-Enter in
  // `defaultKeymap`, do not act as well.
  const run = (action: (now: NotebookCellEditorProps) => void) => () => {
    action(latest.current);
    return true;
  };
  const runKeys: KeyBinding[] = [
    { key: 'Shift-Enter', run: run((now) => now.onRunAdvance(false)) },
    {
      key: 'Mod-Enter',
      run: run((now) => (now.cell.cell_type === 'markdown' ? now.onRunAdvance(false) : now.onRun())),
    },
    { key: 'Alt-Enter', run: run((now) => now.onRunAdvance(true)) },
    {
      key: 'Escape',
      // Tab indents in this editor, so Escape gives keyboard users a way out of it.
      run(view) {
        view.contentDOM.blur();
        return true;
      },
    },
  ];

  const { box, view } = useEditorView(
    {
      value: cell.source,
      onChange: (text) => latest.current.onSource(text),
      onFocus: () => latest.current.onSelect(),
      extensions: () => [
        Prec.highest(keymap.of(runKeys)),
        indentUnit.of('    '),
        EditorView.contentAttributes.of({ 'aria-label': isCode ? tx('代码') : tx('文字') }),
        isCode ? [codeEditing(), coloring.current.of([])] : markdownEditing({ webImages: !held }),
        keymap.of([indentWithTab, ...defaultKeymap]),
      ],
      onCreate(editor) {
        // The request is cleared once it is met, or a later render would take the focus again.
        if (focusMe.current === cell.id || latest.current.editingMd) {
          focusMe.current = null;
          editor.focus();
        }
      },
    },
    cell.cell_type,
  );

  useEffect(() => {
    if (!isCode) return;
    // If the language changes while the first one is still loading, the cleanup clears this flag
    // and the late result is dropped instead of replacing the newer colouring.
    let wanted = true;
    void codeLanguage(language)
      ?.load()
      .then((support) => {
        if (wanted) view.current?.dispatch({ effects: coloring.current.reconfigure(support) });
      });
    return () => {
      wanted = false;
    };
  }, [isCode, language, view]);

  // Has no dependency list on purpose: writing to a ref causes no render, so the request is looked
  // for after each one. This serves editors already on the page, for which `onCreate` does not run
  // again.
  useEffect(() => {
    if (!selected || focusMe.current !== cell.id) return;
    focusMe.current = null;
    view.current?.contentDOM.focus();
  });

  useEffect(() => {
    // Kept in a constant so that the cleanup removes the listener from the same element, even if
    // the ref has been emptied by then.
    const element = box.current;
    element?.addEventListener('keydown', keepTyping);
    return () => element?.removeEventListener('keydown', keepTyping);
  }, [box]);

  return <div ref={box} className={isCode ? 'nb-editor nb-editor-code' : 'nb-editor note-editor'} />;
}
