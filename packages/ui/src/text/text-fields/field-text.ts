export type TextField = HTMLInputElement | HTMLTextAreaElement;

const textLike = /^(?:text|search|url|tel|password|email|)$/;

export const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && textLike.test(target.type));

export const isWritable = (field: TextField): boolean => !field.readOnly && !field.disabled;

/**
 * Replaces a part of a field's text as typing would, so that the browser's undo covers it and the view layer sees it.
 * Where the browser refuses, the text is set directly.
 */
export function replaceInField(field: TextField, from: number, to: number, text: string): void {
  const value = `${field.value.slice(0, from)}${text}${field.value.slice(to)}`;
  field.focus({ preventScroll: true });
  field.setSelectionRange(from, to);
  if (value === field.value) return;
  const command = text === '' ? 'delete' : 'insertText';
  if (document.execCommand?.(command, false, text) && field.value === value) return;
  const prototype = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype;
  Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, value);
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

let canvas: CanvasRenderingContext2D | null | undefined;

/** Where the character at this offset begins, in window pixels: the text of its line measured with the field's font. */
export function textLeft(field: TextField, offset: number): number {
  canvas ??= document.createElement('canvas').getContext('2d');
  const style = getComputedStyle(field);
  const line = field.value.slice(field.value.lastIndexOf('\n', offset - 1) + 1, offset);
  if (canvas) canvas.font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const width = canvas?.measureText(line).width ?? 0;
  const edge = field.getBoundingClientRect().left + Number.parseFloat(style.paddingLeft || '0');
  // A wrapped line of a text area is longer than the area is wide.
  return Math.min(edge + width - field.scrollLeft, edge + field.clientWidth);
}
