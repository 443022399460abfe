import { tx } from '@lumivane/core/i18n';
import { type ReactNode, type RefObject, useRef } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { readBar } from '../../reading/index.ts';
import { MoreMenu } from './MoreMenu.tsx';
import { ToolbarPill } from './ToolbarPill.tsx';
import { type ToolbarTool, useToolOverflow } from './tool-overflow.ts';
import { useReadingOn } from './use-reading-on.ts';

interface ReadingBarProps {
  /** The scroll view of what is read; the bar can make room for it. */
  view: RefObject<HTMLElement | null>;
  /** What stands at the start of the bar. */
  children: ReactNode;
  /** Tools that move into the "more" menu when there is no room for them, the first ones first. */
  tools: readonly ToolbarTool[];
  /** Tools of another make; they always stay. */
  end?: ReactNode;
  /** Shown in the bar's place while it is hidden. */
  place?: ReactNode;
}

/** The toolbar of a reader. */
export function ReadingBar({ view, children, tools, end, place }: ReadingBarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const display = readBar.use();
  const [hidden, show] = useReadingOn(view, display === 'auto');
  const away = useToolOverflow(bar, tools);
  if (display === 'never') return null;
  return (
    <div className={display === 'auto' ? 'read-bar floating' : 'read-bar'}>
      <div ref={bar} className="read-tools" role="toolbar" aria-label={tx('阅读工具条')} inert={hidden}>
        {children}
        <span className="read-room" />
        {tools
          .filter(({ id }) => !away.has(id))
          .map(({ id, icon, label, title, on, disabled, onClick }) => (
            <IconButton key={id} label={title ?? label} pressed={on} disabled={disabled} onClick={onClick}>
              {icon}
            </IconButton>
          ))}
        {end}
        <MoreMenu tools={tools.filter(({ id }) => away.has(id))} />
      </div>
      <ToolbarPill hidden={hidden} onShow={show}>
        {place}
      </ToolbarPill>
    </div>
  );
}
