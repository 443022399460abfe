import { tx } from '@lumivane/core/i18n';
import { mergeTexts } from '@lumivane/core/text';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { isComposing } from '../../../kit/controls/index.ts';
import { keepTyping } from '../../../kit/shortcuts/index.ts';
import { titlePassage, useSaveTitle } from '../../cards/index.ts';
import { addAfter, editTitle, indent, isBlank, outdent, removeLine, saveTitle } from './commands.ts';
import type { Line } from './lines.ts';

interface TitleFieldProps {
  line: Line;
  /** Gives the line above (-1) or below (1) that has a title. */
  neighbour: (way: 1 | -1) => Line | undefined;
}

/**
 * A title while it is typed. Enter goes on with a new card, Tab and Shift+Tab hang the card deeper or higher, the
 * arrow keys lead to the next title, and Backspace removes a card that is empty.
 */
export function TitleField({ line, neighbour }: TitleFieldProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const latest = useRef(line);
  latest.current = line;
  const saved = useRef(line.card.title ?? '');
  const passage = useRef(titlePassage(line.node.node));
  const save = () => {
    const title = field.current?.value.replace(/\s*\n\s*/g, ' ').trim();
    if (title === undefined || title === saved.current) return;
    saveTitle(latest.current, mergeTexts(saved.current, title, latest.current.card.title ?? ''), passage.current);
    saved.current = title;
  };
  // Before the next key comes: the field that had the focus is gone.
  useLayoutEffect(() => {
    const input = field.current;
    if (!input) return;
    input.focus();
    input.setSelectionRange(input.value.length, input.value.length);
  }, []);
  const typed = useSaveTitle(line.node.card, save);

  const run = (event: KeyboardEvent<HTMLTextAreaElement>): boolean => {
    const { value, selectionStart, selectionEnd } = event.currentTarget;
    const go = (way: 1 | -1) => {
      const next = neighbour(way);
      if (!next) return false;
      save();
      editTitle(next);
      return true;
    };
    switch (event.key) {
      case 'Enter':
        save();
        if (value.trim() || !line.parent) addAfter(line);
        else editTitle(null);
        return true;
      case 'Tab':
        if (!line.parent) return false;
        save();
        (event.shiftKey ? outdent : indent)(line);
        return true;
      case 'Escape':
        save();
        editTitle(null);
        return true;
      case 'ArrowUp':
        return selectionEnd === 0 && go(-1);
      case 'ArrowDown':
        return selectionStart === value.length && go(1);
      case 'Backspace':
        if (value !== '' || !line.parent || !isBlank(line)) return false;
        if (!go(-1)) editTitle(null);
        removeLine(line);
        return true;
      default:
        return false;
    }
  };
  return (
    <textarea
      ref={field}
      className="outline-title"
      data-latex=""
      rows={1}
      defaultValue={line.card.title}
      placeholder={tx('标题')}
      aria-label={tx('标题')}
      onInput={typed}
      onKeyDown={(event) => {
        keepTyping(event);
        if (isComposing(event) || event.ctrlKey || event.metaKey || event.altKey || !run(event)) return;
        event.preventDefault();
      }}
      onBlur={() => {
        save();
        // Another title may have taken over already, and another window may have the focus only for a while.
        if (document.hasFocus() && useAppStore.getState().editing === line.node.node) editTitle(null);
      }}
    />
  );
}
