/*
 * Maps key presses to calls on the current piano roll controller, and tells the caller whether the
 * key was used up. Escape is tried first, then the zoom arrows, the shortcut table, a plain
 * Delete, and last the lyric shortcut. Where an action runs, the browser's own response is
 * prevented first.
 */
import { isMac, matchShortcut } from '../../kit/shortcuts/index.ts';
import { giveKeyboard, usePianoRoll } from '../state/index.ts';
import type { PianoRollController } from './controller.ts';
import { rollController } from './current.ts';

type Action = (roll: PianoRollController) => void;

const ACTIONS: readonly [id: string, action: Action][] = [
  ['music.roll.tool', (roll) => roll.cycleTool()],
  ['music.roll.quantize', (roll) => roll.edits.quantize()],
  ['music.roll.delete', (roll) => roll.edits.deleteSel()],
  ['music.roll.selectAll', (roll) => roll.selectAll()],
  ['music.roll.up', (roll) => roll.edits.nudgeBy(1, 0)],
  ['music.roll.down', (roll) => roll.edits.nudgeBy(-1, 0)],
  ['music.roll.octaveUp', (roll) => roll.edits.nudgeBy(12, 0)],
  ['music.roll.octaveDown', (roll) => roll.edits.nudgeBy(-12, 0)],
  ['music.roll.prev', (roll) => roll.selectStep(-1)],
  ['music.roll.next', (roll) => roll.selectStep(1)],
  ['music.roll.nudgeLeft', (roll) => roll.edits.nudgeBy(0, -1)],
  ['music.roll.nudgeRight', (roll) => roll.edits.nudgeBy(0, 1)],
];

/**
 * The two factors undo each other, as 1.25 × 0.8 = 1. Key height is read from the store at each
 * press, so repeated presses add up.
 */
const ZOOMS: Record<string, Action> = {
  ArrowRight: (roll) => roll.view.zoomAt(1.25),
  ArrowLeft: (roll) => roll.view.zoomAt(0.8),
  ArrowDown: (roll) => roll.view.setKeyHeight(usePianoRoll.getState().keyH + 2),
  ArrowUp: (roll) => roll.view.setKeyHeight(usePianoRoll.getState().keyH - 2),
};

/** The keys of the piano roll. True when the key was one of them. */
export function handleRollKey(event: KeyboardEvent, command = isMac() ? event.metaKey : event.ctrlKey): boolean {
  const roll = rollController();
  if (!roll) return false;
  const { key, altKey, shiftKey, ctrlKey, metaKey } = event;
  const run = (action: Action) => {
    event.preventDefault();
    action(roll);
    return true;
  };
  if (key === 'Escape') {
    if (roll.sel.size > 0) return run(() => roll.select([]));
    // The way back for whoever came by the keyboard.
    giveKeyboard('tracks');
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // False although the focus has moved: the event keeps its default, and the caller may go on
    // handling it.
    return false;
  }
  if (command && !altKey && !shiftKey && ZOOMS[key]) return run(ZOOMS[key]);
  const action = ACTIONS.find(([id]) => matchShortcut(event, id));
  if (action) return run(action[1]);
  if (key === 'Delete' && !metaKey && !ctrlKey && !altKey) return run((open) => open.edits.deleteSel());
  // `startLyric` must stay last in this condition, because it opens the entry as a side effect.
  // When it refuses, the key counts as unused.
  if (!matchShortcut(event, 'music.roll.lyric') || roll.sel.size === 0 || !roll.lyrics.startLyric()) return false;
  event.preventDefault();
  return true;
}
