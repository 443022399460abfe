import { tx } from '@lumivane/core/i18n';
import { AtSign, Sparkles, SquareSlash } from 'lucide-react';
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
};

/** Suggestions above the composer, which keeps the keyboard. */
export function SlashMenu({ id, items, selected, onPick, onHover }: SlashMenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.children[selected]?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  if (items.length === 0) return null;
  return (
    <div ref={list} id={id} className="composer-popup slash-menu" role="listbox" aria-label={tx('命令')}>
      {items.map(({ name, desc, kind, src }, index) => (
        <button
          key={index}
          id={`${id}-${index}`}
          type="button"
          role="option"
          tabIndex={-1}
          className="menu-item"
          aria-selected={index === selected}
          title={desc}
          onMouseMove={() => onHover(index)}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onPick(index)}
        >
          {ICONS[kind]}
          <b>{kind === 'reference' ? name : `/${name}`}</b>
          <span>{desc}</span>
          {src && <small>{src}</small>}
        </button>
      ))}
    </div>
  );
}
