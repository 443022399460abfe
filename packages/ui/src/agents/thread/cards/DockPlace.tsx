import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';

const PLACE = 'approval-docks';

/** The one place for cards that float over the page: the agents' and the bots' stand beside each other there. */
function place(): Element {
  const app = document.querySelector<HTMLElement>('.app') ?? document.body;
  const made = app.querySelector(`:scope > .${PLACE}`);
  if (made) return made;
  const docks = app.appendChild(Object.assign(document.createElement('div'), { className: PLACE }));
  // Not asked for with `:has()`: the browser would look at the whole page again whenever anything in it changes.
  const mark = () => {
    if (!docks.hasChildNodes()) delete app.dataset.docks;
    else app.dataset.docks = docks.querySelector(':scope > .folded') ? 'folded' : 'open';
  };
  new MutationObserver(mark).observe(docks, { childList: true });
  return docks;
}

export const DockPlace = ({ children }: { children: ReactNode }) => createPortal(children, place());
