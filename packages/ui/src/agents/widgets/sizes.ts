import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** The width of an element as laid out, whatever the zoom of a board; zero until it has been. */
export function useWidth<E extends HTMLElement>(): [RefObject<E | null>, number] {
  const ref = useRef<E>(null);
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const element = ref.current!;
    const measure = () => element.clientWidth > 0 && setWidth(element.clientWidth);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, []);
  return [ref, width];
}

let ruler: { context: CanvasRenderingContext2D; family: string } | undefined;

/** The width of a line in the interface's font. */
export function textWidth(text: string, size: number, weight = 400): number {
  ruler ??= {
    context: document.createElement('canvas').getContext('2d')!,
    family: getComputedStyle(document.body).fontFamily,
  };
  ruler.context.font = `${weight} ${size}px ${ruler.family}`;
  return ruler.context.measureText(text).width;
}
