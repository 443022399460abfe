import { ChevronDown } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';

interface PillProps {
  /** Beside the arrow. */
  text: ReactNode;
  title: string;
  icon?: ReactNode;
  className?: string;
  /** The popover, at a point of the screen, while it is open. */
  children: (place: { x: number; y: number; onClose: () => void }) => ReactNode;
}

/** A button of the map's bar that opens a popover below itself. */
export function Pill({ text, title, icon, className, children }: PillProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [place, setPlace] = useState<{ x: number; y: number } | null>(null);
  const toggle = () => {
    const box = button.current?.getBoundingClientRect();
    setPlace(place || !box ? null : { x: box.left, y: box.bottom + 6 });
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`map-pill${place ? ' on' : ''}${className ? ` ${className}` : ''}`}
        title={title}
        aria-haspopup="menu"
        aria-expanded={place !== null}
        onClick={toggle}
      >
        {icon}
        <span>{text}</span>
        <ChevronDown size={12} aria-hidden />
      </button>
      {place && children({ ...place, onClose: () => setPlace(null) })}
    </>
  );
}
