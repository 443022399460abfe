import { Check } from 'lucide-react';
import type { ReactNode } from 'react';

interface TileProps {
  name: string;
  desc: string;
  chosen: boolean;
  onClick: () => void;
  /** The picture over the name. */
  children: ReactNode;
}

/** A look to choose, shown as a small picture of itself. */
export function Tile({ name, desc, chosen, onClick, children }: TileProps) {
  return (
    <button type="button" className={chosen ? 'look-tile on' : 'look-tile'} aria-pressed={chosen} onClick={onClick}>
      {children}
      <span className="look-name">
        {name}
        {chosen && <Check size={14} aria-hidden />}
      </span>
      <small>{desc}</small>
    </button>
  );
}
