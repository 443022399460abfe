import { useArrangeView } from '../state/index.ts';

/** As a `ref`: gives the element the lanes' zoom and scrolling, as `--mu-ppt` and `--mu-x`. */
export function followTimeline(element: HTMLElement | null): (() => void) | undefined {
  if (!element) return undefined;
  const place = () => {
    const { pxPerTick, originTick } = useArrangeView.getState();
    element.style.setProperty('--mu-ppt', String(pxPerTick));
    element.style.setProperty('--mu-x', `${-originTick * pxPerTick}px`);
  };
  place();
  return useArrangeView.subscribe((now, before) => {
    if (now.pxPerTick !== before.pxPerTick || now.originTick !== before.originTick) place();
  });
}
