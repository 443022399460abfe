/** What the canvas hands to the text editor that is open on it when the focus is elsewhere. */
export interface ClipboardTaker {
  /** Whether it took the copied or cut text. */
  copy(event: ClipboardEvent): boolean;
  paste(event: ClipboardEvent): boolean;
}

let open: ClipboardTaker | null = null;

export const openEditor = (): ClipboardTaker | null => open;

/** Makes an editor the open one; gives the function that ends this. */
export function setOpenEditor(taker: ClipboardTaker): () => void {
  open = taker;
  return () => {
    if (open === taker) open = null;
  };
}
