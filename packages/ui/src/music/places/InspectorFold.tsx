/*
 * Draws a titled section that its head button folds and unfolds. Folding unmounts the children, so
 * state held inside them starts anew when the section opens again; the open state itself lasts
 * only while the section is mounted.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';

interface FoldProps {
  id: string;
  title: string;
  className?: string;
  children: ReactNode;
}

/** A section of the inspector, open at first. */
export function InspectorFold({ id, title, className = '', children }: FoldProps) {
  const [open, setOpen] = useState(true);
  const Chevron = open ? ChevronDown : ChevronRight;
  return (
    <section className={`mu-insp-sec ${className}${open ? '' : ' closed'}`} data-sec={id}>
      <button type="button" className="mu-insp-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Chevron size={13} aria-hidden />
        {title}
      </button>
      {open && children}
    </section>
  );
}
