import { cleanedText, holdWebPictures } from '../documents/index.ts';

function openLink({ target }: MouseEvent): void {
  const address = target instanceof Element && target.closest<HTMLElement>('[data-ext]')?.dataset.ext;
  if (address && /^https?:/i.test(address)) window.open(address, '_blank', 'noopener');
}

/**
 * What a converter made, cleaned as for the reader, in an element for an editor to show. Its web links open. With
 * `onHeld` nothing loads from the network, and it hears when something would.
 */
export function showHtml(html: string, onHeld?: () => void): HTMLElement {
  const element = document.createElement('div');
  const text = cleanedText(html);
  if (onHeld && holdWebPictures(text)) onHeld();
  element.append(...text.childNodes);
  element.addEventListener('click', openLink);
  return element;
}
