/*
 * Renders the rows of a listbox whose selection is held by the caller; clicks and mouse movement
 * are reported to it by index. A row's wording depends on its kind, and a newly selected row is
 * scrolled into view. Pressing the mouse on a row is kept from moving the focus, so typing can go
 * on in the text box.
 */
import { tx } from '@lumivane/core/i18n';
import { AtSign, FileText, Sparkles, SquareSlash } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { SlashItem } from '../chat-places/index.ts';

interface SlashMenuProps {
  /** A row's element id is this, a hyphen and its index. */
  id: string;
  items: SlashItem[];
  selected: number;
  onPick: (index: number) => void;
  onHover: (index: number) => void;
}

const ICONS = {
  command: <SquareSlash size={14} aria-hidden />,
  skill: <Sparkles size={14} aria-hidden />,
  reference: <AtSign size={14} aria-hidden />,
  file: <FileText size={14} aria-hidden />,
};

function wordsOf({ name, desc, kind }: SlashItem) {
  if (kind === 'reference') return { label: name, note: desc, title: desc };
  if (kind !== 'file') return { label: `/${name}`, note: desc, title: desc };
  // 'src/app/main.ts' splits at 7 into 'main.ts' and 'src/app'. 'README.md' has no slash, so this
  // is -1: the label is the whole name, and Math.max makes the note empty, where slice(0, -1)
  // would give 'README.m'.
  const at = name.lastIndexOf('/');
  return { label: name.slice(at + 1), note: name.slice(0, Math.max(0, at)), title: name };
}

/** Suggestions above the composer, which keeps the keyboard. */
export function SlashMenu({ id, items, selected, onPick, onHover }: SlashMenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The rows must stay direct children of the list, in item order, since the index picks the
    // element.
    list.current?.children[selected]?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  if (items.length === 0) return null;
  const name = items[0]!.kind === 'file' ? tx('项目文件') : tx('命令');
  return (
    <div ref={list} id={id} className="composer-popup slash-menu" role="listbox" aria-label={name}>
      {items.map((item, index) => {
        const { label, note, title } = wordsOf(item);
        return (
          <button
            key={index}
            id={`${id}-${index}`}
            type="button"
            role="option"
            tabIndex={-1}
            className="menu-item"
            aria-selected={index === selected}
            title={title}
            onMouseMove={() => onHover(index)}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onPick(index)}
          >
            {ICONS[item.kind]}
            <b>{label}</b>
            <span>{note}</span>
            {item.src && <small>{item.src}</small>}
          </button>
        );
      })}
    </div>
  );
}
