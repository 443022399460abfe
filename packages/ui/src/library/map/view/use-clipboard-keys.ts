/*
 * Listens on the window for copy, cut and paste, and acts only when the map has the keyboard. An
 * open editor gets the event first; if it declines, the chosen cards are copied, or the clipboard
 * becomes cards. A short lock after a paste, lifted by the next fresh key press, keeps one press
 * from pasting twice.
 */
import { findNode } from '@lumivane/core/library';
import { type RefObject, useEffect } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { copiedPicture, hasOpenLayer, isWholePage } from '../../../kit/controls/index.ts';
import { copyCards, pasteAsCard, pasteCards, useCardClipboard } from '../../cards/index.ts';
import { openEditor } from '../card/open-editor.ts';

const TYPING = 'input, textarea, [contenteditable="true"], .cm-editor, .body-edit';
/** A second paste event of the same key press does nothing. */
const HOLD_OFF = 250;

const app = useAppStore.getState;

/** Some systems hand a text back with other line ends than it was given. */
const isClipText = (text: string): boolean => text.replaceAll('\r\n', '\n') === useCardClipboard.getState().clip?.text;

/**
 * A multiple selection goes before the single one, which counts only if it is in this map.
 */
function chosenNodes(map: string): string[] {
  const { multi, node, vault } = app();
  if (multi.length > 0) return multi;
  const shown = vault?.map(map);
  return node !== null && shown && findNode(shown, node) ? [node] : [];
}

/** Copies, cuts and pastes cards with the system's keys while the map has the keyboard. */
export function useClipboardKeys(map: string, view: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    // Kept on the clock of performance.now; 0 means that nothing is held off.
    let notBefore = 0;
    const isForMap = (event: ClipboardEvent): boolean => {
      const focused = document.activeElement;
      return (
        !event.defaultPrevented &&
        !(event.target instanceof Element && event.target.closest(TYPING)) &&
        (isWholePage(focused) ? !hasOpenLayer() : view.current?.contains(focused) === true) &&
        app().editing === null
      );
    };
    // Repeats of a held key leave the lock in place, but pressing again pastes at once, even
    // within the 250 milliseconds.
    const onKey = ({ repeat }: KeyboardEvent) => {
      if (!repeat) notBefore = 0;
    };
    const onCopy = (event: ClipboardEvent) => {
      // Marked text on the page is left to the browser's own copying.
      if (!isForMap(event) || getSelection()?.toString()) return;
      if (openEditor()?.copy(event)) {
        event.preventDefault();
        return;
      }
      const nodes = chosenNodes(map);
      if (nodes.length === 0) return;
      event.preventDefault();
      copyCards(map, nodes, event.type === 'cut');
    };
    const onPaste = (event: ClipboardEvent) => {
      if (!isForMap(event) || performance.now() < notBefore) return;
      if (openEditor()?.paste(event)) {
        event.preventDefault();
        return;
      }
      const image = event.clipboardData ? copiedPicture(event.clipboardData) : undefined;
      const text = event.clipboardData?.getData('text/plain') ?? '';
      // A picture wins over text. Text equal to the last copied cards brings back those cards;
      // other text becomes a new card, unless it is blank.
      const clip = !image && isClipText(text);
      if (!clip && !image && !text.trim()) return;
      event.preventDefault();
      notBefore = performance.now() + HOLD_OFF;
      if (clip) void pasteCards(map);
      else void pasteAsCard(map, image ? { image } : { text });
    };
    // Listens while capturing, because the map's own key handler stops the keys it uses from
    // bubbling up to the window.
    window.addEventListener('keydown', onKey, true);
    window.addEventListener('copy', onCopy);
    window.addEventListener('cut', onCopy);
    window.addEventListener('paste', onPaste);
    return () => {
      window.removeEventListener('keydown', onKey, true);
      window.removeEventListener('copy', onCopy);
      window.removeEventListener('cut', onCopy);
      window.removeEventListener('paste', onPaste);
    };
  }, [map, view]);
}
