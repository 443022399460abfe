import { EditorState, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { refreshUndo } from '../../frame/app/index.ts';
import { registerEditorFinder } from '../text-fields/index.ts';
import { documentText } from './document-math.ts';
import { OutsideText } from './outside-text.ts';
import { shareUndo } from './undo-scope.ts';

registerEditorFinder((element) => EditorView.findFromDOM(element));

export interface EditorViewOptions {
  value: string;
  onChange: (text: string) => void;
  onFocus?: () => void;
  onBlur?: () => void;
  /** Asked for once, when the editor is made. */
  extensions: () => Extension;
  onCreate?: (view: EditorView) => void;
}

/**
 * Makes a code editor in the element that gets `box`, and makes it anew when `kind` changes. A value that was changed
 * elsewhere replaces only what differs, so the cursor stays where it is.
 */
export function useEditorView(
  options: EditorViewOptions,
  kind?: string,
): { box: RefObject<HTMLDivElement | null>; view: RefObject<EditorView | null> } {
  const { value } = options;
  const box = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView>(null);
  const outside = useRef<OutsideText>(null);
  const latest = useRef(options);
  latest.current = options;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind of text needs another editor
  useLayoutEffect(() => {
    const known = new OutsideText(latest.current.value);
    const follow = EditorView.updateListener.of((update) => {
      const text = known.follow(update);
      if (text) latest.current.onChange(documentText(text));
      if (update.docChanged || update.focusChanged) refreshUndo();
      if (update.focusChanged) (update.view.hasFocus ? latest.current.onFocus : latest.current.onBlur)?.();
    });
    const editor = new EditorView({
      parent: box.current!,
      // `follow` comes first: a listener that expands what was typed would have it hear of that before the key.
      state: EditorState.create({ doc: latest.current.value, extensions: [follow, latest.current.extensions()] }),
    });
    view.current = editor;
    outside.current = known;
    const stopSharing = shareUndo(editor);
    latest.current.onCreate?.(editor);
    return () => {
      stopSharing();
      view.current = null;
      editor.destroy();
    };
  }, [kind]);

  useEffect(() => {
    if (view.current) outside.current?.receive(view.current, value);
  }, [value]);

  return { box, view };
}
