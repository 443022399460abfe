import { cleanedText } from '../documents/index.ts';

function openLink({ target }: MouseEvent): void {
  const address = target instanceof Element && target.closest<HTMLElement>('[data-ext]')?.dataset.ext;
  if (address && /^https?:/i.test(address)) window.open(address, '_blank', 'noopener');
}

/** What a converter made, cleaned as for the reader, in an element for an editor to show. Its web links open. */
export function showHtml(html: string): HTMLElement {
  const element = document.createElement('div');
  element.append(...cleanedText(html).childNodes);
  element.addEventListener('click', openLink);
  return element;
}
