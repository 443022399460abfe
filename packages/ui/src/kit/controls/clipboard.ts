/** Puts a text on the clipboard; tells whether that worked. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copyBySelection(text);
  }
}

/** The older way, which also works while the page may not use the clipboard directly. */
function copyBySelection(text: string): boolean {
  const former = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position:fixed;opacity:0;pointer-events:none';
  document.body.append(field);
  field.select();
  const copied = document.execCommand('copy');
  field.remove();
  if (former instanceof HTMLElement) former.focus({ preventScroll: true });
  return copied;
}

/**
 * Whether a text was copied. Office programs put a picture of it beside the text itself, and some browsers an address
 * beside a copied picture.
 */
export const isCopiedText = (plain: string, html: string): boolean =>
  plain.trim() !== '' && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== '';

/** The picture that was copied, unless it only shows the text beside it. */
export function copiedPicture(data: DataTransfer): File | undefined {
  if (isCopiedText(data.getData('text/plain'), data.getData('text/html'))) return undefined;
  // Beside a text, a picture stands only among the items.
  const item = [...data.items].find(({ kind, type }) => kind === 'file' && type.startsWith('image/'));
  return item?.getAsFile() ?? undefined;
}
