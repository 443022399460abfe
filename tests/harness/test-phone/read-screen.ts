/*
 * Walks the page's elements in document order and turns those in sight into a flat list with
 * classes, texts, bounds and flag letters. Two arrays grow in step, the list that is returned and
 * the DOM elements left on the window, so an `i` from the list finds its element there. The next
 * reading replaces those elements, so an `i` counts only for the reading it came from.
 */
import type { PhoneEl } from '../../../packages/ai/src/phone/index.ts';

declare global {
  interface Window {
    /** The elements of the last reading, by their indexes. */
    shownElements?: Element[];
  }
}

/** Runs in the page: reads it as a phone's accessibility service does, where a view has only the text that is its own. */
export function readScreen(withPictures: boolean): PhoneEl[] {
  const CLASSES: Record<string, string> = {
    BUTTON: 'Button',
    INPUT: 'EditText',
    CANVAS: 'TextureView',
    MAIN: 'ListView',
  };
  const elements: PhoneEl[] = [];
  const shown: Element[] = [];
  // Text of nested elements is left to their own entries: for a button around a span, the span has
  // the text and the button none.
  const ownText = (element: Element) =>
    [...element.childNodes]
      .map((node) => (node.nodeType === Node.TEXT_NODE ? node.textContent : ''))
      .join('')
      .trim();

  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    const box = element.getBoundingClientRect();
    const isSeen = box.width > 0 && box.height > 0 && box.bottom > 0 && box.top < innerHeight;
    if (!isSeen || /^(SCRIPT|STYLE)$/.test(element.tagName)) continue;
    const input = element instanceof HTMLInputElement ? element : undefined;
    const isSwitch = input?.type === 'checkbox';
    const isField = Boolean(input) && !isSwitch;
    const scrolls = element.scrollHeight > element.clientHeight + 1 && getComputedStyle(element).overflowY === 'auto';
    const painted = withPictures ? element.dataset.painted : undefined;
    const flags = [
      (element.onclick || isSwitch || isField) && 'c',
      isField && 'e',
      scrolls && 's',
      isSwitch && (input!.checked ? 'K' : 'k'),
      document.activeElement === element && 'f',
      input?.type === 'password' && 'p',
    ];
    const f = flags.filter(Boolean).join('');
    // An input has no child nodes, so a password field comes out with an empty text and its value
    // stays out of the list.
    const text = isField && input!.type !== 'password' ? input!.value : ownText(element);
    const desc = element.ariaLabel ?? '';
    const place: PhoneEl['b'] = [box.left, box.top, box.right, box.bottom].map(Math.round) as PhoneEl['b'];
    // A painted picture gets an entry of its own before the element's, so one element can stand in
    // both arrays twice, under neighbouring indexes.
    if (painted) {
      shown.push(element);
      elements.push({ i: elements.length, text: painted, b: place, f: 'o' });
    }
    if (!f && !text && !desc && element.tagName !== 'CANVAS') continue;
    shown.push(element);
    elements.push({
      i: elements.length,
      cls: `android.${isSwitch ? 'widget.Switch' : `view.${CLASSES[element.tagName] ?? 'View'}`}`,
      ...(text && { text }),
      ...(desc && { desc }),
      ...(input?.placeholder && { label: input.placeholder }),
      ...(element.id && { id: `test:id/${element.id}` }),
      b: place,
      ...(f && { f }),
    });
  }
  window.shownElements = shown;
  return elements;
}
