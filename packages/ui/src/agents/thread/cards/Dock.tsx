import { tx } from '@lumivane/core/i18n';
import { ChevronUp } from 'lucide-react';
import { type CSSProperties, type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { isPhoneShell } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';

type Place = 'approval-docks' | 'folded-docks';

/** The agents' and the bots' cards stand beside each other, over the page or, folded, in a row of their own above it. */
function placeFor(name: Place): Element {
  const app = document.querySelector<HTMLElement>('.app') ?? document.body;
  const made = app.querySelector(`:scope > .${name}`);
  if (made) return made;
  const docks = app.appendChild(Object.assign(document.createElement('div'), { className: name }));
  // Not asked for with `:has()`: the browser would look at the whole page again whenever anything in it changes.
  const mark = () => app.toggleAttribute(`data-${name}`, docks.hasChildNodes());
  new MutationObserver(mark).observe(docks, { childList: true });
  return docks;
}

/** Per card, whether the user has put it aside or brought it back. */
const useFolded = create<Record<string, boolean | undefined>>(() => ({}));

const keepFocus = (event: MouseEvent) => event.preventDefault();

interface DockProps {
  /** Of the card. */
  id: string | number;
  title: string;
  /** What waits for the user. */
  label: string;
  /** The conversation's name, and the button that leads there. */
  from: string;
  link: ReactNode;
  /** How many more wait. */
  others: number;
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

/** A waiting card that floats over whatever the window shows, until the user puts it aside. It never takes the focus. */
export function Dock({ id, title, label, from, link, others, className = '', style, children }: DockProps) {
  // Whole, it would cover half of a phone's page.
  const folded = useFolded((all) => all[id]) ?? isPhoneShell();
  const row = useRef<HTMLButtonElement>(null);
  const box = useRef<HTMLDivElement>(null);
  const wasTurned = useRef(false);
  const turn = () => {
    wasTurned.current = true;
    useFolded.setState({ [id]: !folded });
  };
  // Who has turned it by a key goes on from there. No button of the card gets the focus: an Enter would answer it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each turn puts another element there
  useEffect(() => {
    if (wasTurned.current && document.activeElement === document.body)
      (row.current ?? box.current)?.focus({ preventScroll: true });
    wasTurned.current = false;
  }, [folded]);
  if (folded)
    return createPortal(
      <button
        ref={row}
        type="button"
        className={`approval-dock folded ${className}`}
        style={style}
        aria-expanded={false}
        title={label}
        onMouseDown={keepFocus}
        onClick={turn}
      >
        <b>{title}</b>
        <span>{from}</span>
      </button>,
      placeFor('folded-docks'),
    );
  return createPortal(
    <div
      ref={box}
      className={`approval-dock ${className}`}
      style={style}
      role="alertdialog"
      tabIndex={-1}
      aria-label={label}
    >
      <div className="approval-dock-origin">
        {link}
        {others > 0 && <span>{tx('还有 {v0} 个在等', { v0: others })}</span>}
        <IconButton label={tx('收起')} onMouseDown={keepFocus} onClick={turn}>
          <ChevronUp size={16} aria-hidden />
        </IconButton>
      </div>
      {children}
    </div>,
    placeFor('approval-docks'),
  );
}
