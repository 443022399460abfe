const BLOCKS = new Set(
  (
    'address article aside blockquote caption dd details div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6 header hr ' +
    'li main nav ol p pre section summary table tbody td tfoot th thead tr ul'
  ).split(' '),
);

/** Whether an element begins and ends on lines of its own. */
export const isBlock = (node: Node | null): boolean => node instanceof Element && BLOCKS.has(node.localName);

/** Whether a text has characters as wide as they are high. */
export const isWide = (text: string): boolean => /[\u3000-\u9fff\uac00-\ud7af]/.test(text);

/** The characters of a node, and so many for each element in it: a formula has some hundred, and few characters. */
export const sizeWith = (element: number, node: Node): number =>
  (node.textContent?.length ?? 0) + (node instanceof Element ? element * node.querySelectorAll('*').length : 0);
