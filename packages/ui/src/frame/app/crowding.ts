import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** The last one leaves the least in the bar; see `app.css`. */
const MOST = 4;
/** In pixels. A longer name may be cut off. */
const LONGEST_NAME = 240;

const pixels = (...sizes: string[]): number => sizes.reduce((sum, size) => sum + (Number.parseFloat(size) || 0), 0);

/** In pixels, also of a text that is cut off. */
function textWidth(element: Element): number {
  const text = document.createRange();
  text.selectNodeContents(element);
  return Math.ceil(text.getBoundingClientRect().width);
}

/** In pixels, what the bar has left when the place's name shows whole; below 0 it can't. */
function spareRoom(bar: HTMLElement): number {
  const place = bar.querySelector<HTMLElement>('.tb-place');
  const name = place?.querySelector('h1');
  if (!place || !name) return 0;
  const others = [...bar.children].filter((child) => child !== place && child.clientWidth > 0);
  const { paddingLeft, paddingRight, columnGap } = getComputedStyle(bar);
  const around = getComputedStyle(place);
  const back = place.querySelector('.tb-back');
  const widthOf = (child: Element) => {
    const { marginLeft, marginRight } = getComputedStyle(child);
    return child.getBoundingClientRect().width + pixels(marginLeft, marginRight, columnGap);
  };
  const taken = [
    pixels(paddingLeft, paddingRight, around.paddingLeft, around.paddingRight),
    ...others.map(widthOf),
    back ? pixels(getComputedStyle(back).minWidth, around.columnGap) : 0,
    Math.min(textWidth(name), LONGEST_NAME),
  ];
  return bar.clientWidth - taken.reduce((sum, width) => sum + width, 0);
}

/** In pixels. A longer name of the library may be cut off, but a shorter one only shows whole. */
const LEAST_OF_BACK = 96;

/** How much the title bar has to leave out, from 0, so that one can read where one is. */
export function useCrowding(bar: RefObject<HTMLElement | null>): number {
  const [level, setLevel] = useState(0);
  /** What each level has made room for. */
  const gains = useRef<number[]>([]);
  const before = useRef<{ level: number; spare: number }>({ level: 0, spare: 0 });
  const measure = () => {
    if (!bar.current) return;
    const spare = spareRoom(bar.current);
    if (level > before.current.level) gains.current[level] = spare - before.current.spare;
    before.current = { level, spare };
    const back = bar.current.querySelector('.tb-back span');
    const hidesBack = back !== null && spare < Math.min(textWidth(back), LEAST_OF_BACK);
    bar.current.toggleAttribute('data-short-back', hidesBack);
    if (spare < 0) setLevel(Math.min(level + 1, MOST));
    else if (level > 0 && spare >= (gains.current[level] ?? 0)) setLevel(level - 1);
  };
  const latest = useRef(measure);
  latest.current = measure;
  useLayoutEffect(() => latest.current());
  useEffect(() => {
    if (!bar.current) return;
    const sizes = new ResizeObserver(() => latest.current());
    for (const element of [bar.current, ...bar.current.querySelectorAll('.tb-place, .tb-place > h1, .tb-items')])
      sizes.observe(element);
    return () => sizes.disconnect();
  }, [bar]);
  return level;
}
