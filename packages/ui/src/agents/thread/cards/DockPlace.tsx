import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';

const PLACE = 'approval-docks';

/** The one place for cards that float over the page: the agents' and the bots' stand beside each other there. */
function place(): Element {
  const app = document.querySelector('.app') ?? document.body;
  const made = app.querySelector(`:scope > .${PLACE}`);
  return made ?? app.appendChild(Object.assign(document.createElement('div'), { className: PLACE }));
}

export const DockPlace = ({ children }: { children: ReactNode }) => createPortal(children, place());
