import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';

/** Whether something in the bar is cut off for want of room, rather than because it is too long for any bar. */
function isTight(bar: HTMLElement): boolean {
  const name = bar.querySelector<HTMLElement>('.map-switch');
  const text = name?.querySelector('span');
  if (!name || !text) return bar.scrollWidth > bar.clientWidth;
  return (
    text.scrollWidth > text.clientWidth && name.offsetWidth < Number.parseFloat(getComputedStyle(name).maxWidth) - 1
  );
}

function fit(bar: HTMLElement): void {
  bar.removeAttribute('data-short');
  bar.toggleAttribute('data-short', isTight(bar));
}

/** The buttons above a map. They keep their icons only where their words would leave too little of the map's name. */
export function MapTools({ children }: { children: ReactNode }) {
  const bar = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => fit(bar.current!));
  useEffect(() => {
    const sizes = new ResizeObserver(() => bar.current && fit(bar.current));
    for (const element of [bar.current!, bar.current!.parentElement!]) sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return (
    <div ref={bar} className="map-bar">
      {children}
    </div>
  );
}
