import { deleteMarkupBackward, insertNewlineContinueMarkupCommand } from '@codemirror/lang-markdown';
import { type Extension, Prec } from '@codemirror/state';
import { type Command, keymap } from '@codemirror/view';
import { parsedUpTo } from './parsed.ts';

const emptyItem = /^(?:[-*+]|\d{1,9}[.)])(?:[ \t]+\[[ xX]\])?[ \t]*$/;

/** In the empty last item of a list: a blank line ends the list, or what is typed next would belong to its last item. */
const leaveList: Command = (view) => {
  const { doc, selection } = view.state;
  const { main, ranges } = selection;
  const { from, to, text, number } = doc.lineAt(main.head);
  const isBlank = (line: number) => line < 1 || line > doc.lines || !/\S/.test(doc.line(line).text);
  if (!main.empty || ranges.length > 1 || !emptyItem.test(text) || isBlank(number - 1) || !isBlank(number + 1))
    return false;
  if (!/List/.test(parsedUpTo(view.state, from).resolveInner(from, 1).name)) return false;
  view.dispatch({
    changes: { from, to, insert: '\n' },
    selection: { anchor: from + 1 },
    userEvent: 'input',
    scrollIntoView: true,
  });
  return true;
};

/** Enter goes on with a list or quote, and in an empty item it leaves the list. */
export const blockKeys: Extension = Prec.high(
  keymap.of([
    { key: 'Enter', run: leaveList },
    { key: 'Enter', run: insertNewlineContinueMarkupCommand({ nonTightLists: false }) },
    { key: 'Backspace', run: deleteMarkupBackward },
  ]),
);
