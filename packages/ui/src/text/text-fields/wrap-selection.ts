import type { EditorView } from '@codemirror/view';
import { isTextField, isWritable, replaceInField } from './field-text.ts';

let findEditor: (element: HTMLElement) => EditorView | null = () => null;

/** Lets the code editor say which of its views an element belongs to; it is loaded only where it is used. */
export function registerEditorFinder(find: typeof findEditor): void {
  findEditor = find;
}

/** What a letter with the Control key puts around the selection. On macOS these keys move the cursor. */
export const formulaMarkers = { n: '$', m: '$$' };

/** Puts a marker before and after the selection of an editor, a text field or an editable element. */
export function wrapSelection(target: HTMLElement, marker: string): boolean {
  if (target.closest('.cm-editor')) return wrapInEditor(findEditor(target), marker);
  if (isTextField(target)) {
    if (!isWritable(target)) return false;
    const [start, end] = [target.selectionStart ?? 0, target.selectionEnd ?? 0];
    replaceInField(target, start, end, marker + target.value.slice(start, end) + marker);
    target.setSelectionRange(start + marker.length, end + marker.length);
    return true;
  }
  return target.isContentEditable && wrapInElement(marker);
}

function wrapInEditor(view: EditorView | null, marker: string): boolean {
  if (!view || view.state.readOnly) return false;
  const { from, to } = view.state.selection.main;
  view.dispatch({
    changes: { from, to, insert: marker + view.state.sliceDoc(from, to) + marker },
    selection: { anchor: from + marker.length, head: to + marker.length },
    userEvent: 'input',
    scrollIntoView: true,
  });
  return true;
}

function wrapInElement(marker: string): boolean {
  const selection = getSelection();
  if (!selection?.rangeCount) return false;
  const selected = selection.toString();
  document.execCommand('insertText', false, marker + selected + marker);
  const step = (how: 'move' | 'extend', count: number) => {
    while (count-- > 0) selection.modify(how, 'backward', 'character');
  };
  step('move', marker.length);
  step('extend', selected.length);
  return true;
}
