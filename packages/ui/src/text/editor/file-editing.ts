/*
 * Chooses the editor extensions for a file by the kind its name gives. Markdown has its own
 * editing, code and TeX get line numbers and colours, and the rest is plain text; search goes with
 * all of them. The caller creates the editor from `extensions` and then passes it to `start`,
 * which loads the language for code and TeX and otherwise does nothing.
 */
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands';
import { search, searchKeymap } from '@codemirror/search';
import { Compartment, EditorState, type Extension } from '@codemirror/state';
import { drawSelection, dropCursor, EditorView, keymap, lineNumbers } from '@codemirror/view';
import { tx } from '@lumivane/core/i18n';
import { extOf, sourceKindOf } from '@lumivane/core/library';
import { codeColors } from './code-colors.ts';
import { codeLanguage } from './code-languages.ts';
import { lineDirection } from './line-direction.ts';
import type { NotePlace } from './live-preview/index.ts';
import { markdownEditing } from './markdown-editing.ts';

/**
 * CodeMirror fills in the number where `$` stands, so the translations receive a literal `$` as
 * their value.
 */
const searching = (): Extension => [
  search({ top: true }),
  EditorView.editorAttributes.of({ class: 'file-editor' }),
  keymap.of(searchKeymap),
  EditorState.phrases.of({
    Find: tx('查找'),
    Replace: tx('替换为'),
    next: tx('下一个'),
    previous: tx('上一个'),
    'match case': tx('区分大小写'),
    replace: tx('替换'),
    'replace all': tx('全部替换'),
    close: tx('关闭'),
    'current match': tx('找到的文字'),
    'on line': tx('在第几行：'),
    'replaced $ matches': tx('替换了 {count} 处', { count: '$' }),
    'replaced match on line $': tx('替换了第 {line} 行的一处', { line: '$' }),
  }),
];

const plainText = (): Extension => [
  history(),
  drawSelection(),
  dropCursor(),
  EditorView.lineWrapping,
  keymap.of([...historyKeymap, ...defaultKeymap]),
];

/** Colours and line numbers for code; the colours come once their rules have loaded. */
function code(name: string): { extension: Extension; load(view: EditorView): void } {
  // Empty at first and filled by `load`, so the editor opens at once and keeps its text and
  // history when the colours arrive.
  const colours = new Compartment();
  return {
    extension: [keymap.of([indentWithTab]), lineNumbers(), codeColors, colours.of([])],
    // An extension without a known language stays uncoloured; a failed load is logged.
    load(view) {
      codeLanguage(extOf(name))
        ?.load()
        .then((language) => view.dispatch({ effects: colours.reconfigure(language) }))
        .catch((error) => console.error(error));
    },
  };
}

/** What an editor for a file of that name needs; `start` runs once with the new editor. */
export function editingFor(name: string, place?: NotePlace): { extensions: Extension; start(view: EditorView): void } {
  const kind = sourceKindOf(name);
  if (kind === 'md') return { extensions: [searching(), markdownEditing(place)], start() {} };
  if (kind !== 'code' && kind !== 'tex') return { extensions: [searching(), plainText(), lineDirection], start() {} };
  const { extension, load } = code(name);
  // TeX is mostly prose, so its lines choose their direction; lines of other code do not.
  return { extensions: [extension, searching(), plainText(), kind === 'tex' ? lineDirection : []], start: load };
}
