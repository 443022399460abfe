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

/** Office programs put a picture of the copied text beside the text itself; a copied picture has no plain text. */
export const isCopiedText = (types: readonly string[]): boolean =>
  types.includes('text/plain') && types.includes('text/html');
