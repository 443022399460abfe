/** The slice that a pointer is on, be it on its picture or on the text above that. */
export function sliceOf({ target, clientY }: MouseEvent): HTMLElement | null {
  if (!(target instanceof Element)) return null;
  const page = target.closest('.pdf-text')?.closest('.pdf-page');
  if (!page) return target.closest<HTMLElement>('.pdf-slice');
  const slices = [...page.querySelectorAll<HTMLElement>('.pdf-slice')];
  return slices.find((slice) => clientY <= slice.getBoundingClientRect().bottom) ?? null;
}

/** The page under a pointer and the place on it, in shares of its width and height. */
export function placeUnder(event: MouseEvent): { page: number; x: number; y: number } | null {
  const slice = sliceOf(event);
  const sheet = slice?.querySelector('.pdf-sheet')?.getBoundingClientRect();
  if (!slice || !sheet) return null;
  const [x, y] = [(event.clientX - sheet.left) / sheet.width, (event.clientY - sheet.top) / sheet.height];
  return { page: Number(slice.dataset.page), x, y };
}
