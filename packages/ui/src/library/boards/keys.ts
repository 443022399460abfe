/*
 * Turns a key press on a board into at most one command. A press is dropped first if a field or
 * running page owns it; otherwise the modifiers, the fixed keys and then the tool letters are
 * tried in that order. The result is a function that has not run yet, so the caller knows whether
 * the key means anything before it touches the event.
 */
import { tx } from '@lumivane/core/i18n';
import {
  Circle,
  Diamond,
  Frame,
  Hand,
  MousePointer2,
  MoveUpRight,
  PenLine,
  Slash,
  Square,
  StickyNote,
  Type,
} from 'lucide-react';
import type { KeyboardEvent } from 'react';
import type { Icon } from '../../frame/app/index.ts';
import { keyName } from '../../kit/shortcuts/index.ts';
import { ZOOM_STEP } from '../pan-zoom/index.ts';
import { chooseTool, deleteSelection, duplicateSelection, itemOf, openItem, wholeView } from './commands.ts';
import type { Tool } from './edits.ts';
import type { Board } from './store.ts';

export const TOOLS: { tool: Tool; key: string; Icon: Icon; label: () => string }[] = [
  { tool: 'select', key: 'V', Icon: MousePointer2, label: () => tx('选取') },
  { tool: 'hand', key: 'H', Icon: Hand, label: () => tx('手') },
  { tool: 'sticky', key: 'N', Icon: StickyNote, label: () => tx('便签') },
  { tool: 'text', key: 'T', Icon: Type, label: () => tx('文字') },
  { tool: 'pen', key: 'P', Icon: PenLine, label: () => tx('笔') },
  { tool: 'frame', key: 'F', Icon: Frame, label: () => tx('框') },
  { tool: 'rect', key: 'R', Icon: Square, label: () => tx('矩形') },
  { tool: 'ellipse', key: 'O', Icon: Circle, label: () => tx('椭圆') },
  { tool: 'diamond', key: 'D', Icon: Diamond, label: () => tx('菱形') },
  { tool: 'line', key: 'L', Icon: Slash, label: () => tx('直线') },
  { tool: 'arrow', key: 'A', Icon: MoveUpRight, label: () => tx('箭头') },
];

/** Whether the keys belong to a field or a running page on the board. */
export const takesKeys = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable=true], .board-live') !== null;

/**
 * Gives undefined for a key without a meaning here. Alt, and Shift together with Ctrl or Cmd,
 * leave the press to the browser.
 */
function commandOf(board: Board, event: KeyboardEvent): (() => void) | undefined {
  const { view, camera } = board;
  const { selection } = view.getState();
  const { key, altKey, shiftKey } = event;
  if (altKey) return undefined;
  const letter = keyName(event);
  if (event.metaKey || event.ctrlKey) {
    if (shiftKey) return undefined;
    if (letter === 'A')
      return () => view.setState({ selection: board.doc().items?.map(({ id }) => id) ?? [], tool: 'select' });
    // A held key copies once, yet its repeats still count as a command, so the browser's own
    // shortcut stays blocked for them too.
    return letter === 'D' && selection.length > 0 ? () => event.repeat || duplicateSelection(board) : undefined;
  }
  if (key === 'Backspace' || key === 'Delete') return () => deleteSelection(board);
  if (key === 'Escape') return () => view.setState({ selection: [], tool: 'select', grid: false });
  if (key === '0') return () => camera.glideTo(wholeView(board));
  // Minus raises the step to the power -1, so it divides the zoom by what plus multiplies it by.
  // '=' serves as plus without Shift.
  if ('+=-'.includes(key)) return () => camera.glideZoom(camera.view.zoom * ZOOM_STEP ** (key === '-' ? -1 : 1));
  // These two press a button that has the focus.
  if (event.target === camera.stage) {
    // Enter needs exactly one selected item. Away from the stage both keys fall through to the
    // tool list, match nothing there and keep their default.
    const only = selection.length === 1 ? itemOf(board, selection[0]) : undefined;
    if (key === ' ') return () => event.repeat || view.setState({ spaceHeld: true });
    if (key === 'Enter' && only) return () => openItem(board, only);
  }
  const entry = TOOLS.find((one) => one.key === letter);
  return entry && (() => chooseTool(board, entry.tool));
}

/**
 * The default is prevented just for keys that have a command; the rest still scroll, move the
 * focus or press buttons.
 */
export function onBoardKey(board: Board, event: KeyboardEvent): void {
  const command = takesKeys(event.target) ? undefined : commandOf(board, event);
  if (!command) return;
  event.preventDefault();
  command();
}
