import type { Command, KeyBinding } from '@codemirror/view';

/** The cursor keys go into what fills its lines with something else, such as a formula, instead of jumping over it. */
const stepInside =
  (forward: boolean): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const { main, ranges } = selection;
    if (!main.empty || ranges.length > 1) return false;
    const from = doc.lineAt(main.head).number;
    const to = doc.lineAt(view.moveVertically(main, forward).head).number;
    if (Math.abs(to - from) < 2) return false;
    const next = doc.line(from + Math.sign(to - from));
    view.dispatch({ selection: { anchor: forward ? next.from : next.to }, scrollIntoView: true, userEvent: 'select' });
    return true;
  };

export const stepKeys: KeyBinding[] = [
  { key: 'ArrowDown', run: stepInside(true) },
  { key: 'ArrowUp', run: stepInside(false) },
];
