/** The place in a field's text that lies nearest to a point of the screen. */
export function caretIndexAtX(field: HTMLInputElement, clientX: number): number {
  const { value } = field;
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return value.length;
  const style = getComputedStyle(field);
  context.font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const box = field.getBoundingClientRect();
  // On a canvas the field is drawn larger or smaller than it measures.
  const scale = box.width / field.offsetWidth || 1;
  const x = (clientX - box.left) / scale - Number.parseFloat(style.paddingLeft || '0') + field.scrollLeft;
  let [index, left] = [0, 0];
  for (const character of value) {
    const { width } = context.measureText(character);
    if (left + width / 2 > x) return index;
    left += width;
    index += character.length;
  }
  return value.length;
}
