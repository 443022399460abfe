import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useReducer, useRef, useState } from 'react';

export interface ToolbarTool {
  id: string;
  icon: ReactNode;
  label: string;
  /** Shown as the tooltip in place of the label. */
  title?: string;
  /** For a tool that stays active. */
  on?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

/** Free room at both ends of a bar. */
const MARGIN = 8;

/**
 * The tools that have no room in a bar and sit in its "more" menu: they leave it one by one, the first ones first, and
 * all come back when it gets wider.
 */
export function useToolOverflow(toolbar: RefObject<HTMLElement | null>, tools: readonly { id: string }[]): Set<string> {
  const [count, setCount] = useState(0);
  const [, measure] = useReducer((passes: number) => passes + 1, 0);
  const seen = useRef(0);

  useEffect(() => {
    const bar = toolbar.current;
    if (!bar?.parentElement) return;
    const watching = new ResizeObserver(measure);
    watching.observe(bar);
    watching.observe(bar.parentElement);
    return () => watching.disconnect();
  }, [toolbar]);

  useLayoutEffect(() => {
    const bar = toolbar.current;
    const room = bar?.parentElement?.clientWidth ?? 0;
    if (!bar || room === 0) return;
    const grew = room > seen.current;
    seen.current = room;
    if (grew && count > 0) setCount(0);
    else if (bar.scrollWidth > room - 2 * MARGIN && count < tools.length) setCount(count + 1);
  });
  return new Set(tools.slice(0, count).map(({ id }) => id));
}
