export const clamp = (value: number, low = 0, high = 1): number => Math.min(high, Math.max(low, value));
export const mix = (from: number, to: number, share: number): number => from + (to - from) * share;
export const px = (value: number): string => `${Number(value.toFixed(2))}px`;

/** An ornament, which assistive technology does not see. */
export function create(tag: 'i' | 'div', className: string, ...children: Element[]): HTMLElement {
  const element = Object.assign(document.createElement(tag), { className, ariaHidden: 'true' });
  element.append(...children);
  return element;
}

/** Writes `--lg-` properties; null takes one away. */
export function setVars({ style }: HTMLElement, values: Record<string, string | number | null>): void {
  for (const [name, value] of Object.entries(values))
    style.setProperty(`--lg-${name}`, typeof value === 'number' ? value.toFixed(3) : value);
}

/** Of its top left corner, and no more than half its shorter side. */
export function radiusOf(element: HTMLElement): number {
  const radius = getComputedStyle(element).borderTopLeftRadius;
  const most = Math.min(element.offsetWidth, element.offsetHeight) / 2;
  return Math.min(most, (Number.parseFloat(radius) || 0) * (radius.endsWith('%') ? most / 50 : 1));
}
