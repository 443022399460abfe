/*
 * Builds the script that lists a page's controls and reads its text for a snapshot. The pieces are
 * joined into one function body and share its variables: `limits` must come first, ITEMS leaves
 * `found` and `items`, and TEXT leaves `scrolled` and `text` for the final return. Numbers outlast
 * a single run through memory.read, which remembers under which name and words an element was last
 * listed.
 */
import { script } from './elements.ts';
import type { ScriptOpts } from './types.ts';

/**
 * Controls beyond `items` are counted in `more`: of 150 found, 120 are listed and 30 reported.
 * `text` is in characters and includes the ellipsis that marks a cut.
 */
const USUAL = { items: 120, text: 6000 };
const FULL = { items: 300, text: 24_000 };

/**
 * The distance is 0 on screen and otherwise counts pixels: a box whose top is at 900 in a window
 * 800 high is 101 away. The first sort decides which controls stay within the limit, the nearest
 * ones; the second puts those on screen first and restores page order within both groups. Refs are
 * cleared before they are set again, so a control that is no longer listed does not keep its
 * number. A secret field reports whether it is filled, never its value.
 */
const ITEMS = `
  const isVisible = (element) => element.checkVisibility({ visibilityProperty: true });
  function isControl(element, isOnScreen) {
    if (element.matches(CONTROLS)) return !element.matches(':disabled');
    if (isFrame(element)) return !element.contentDocument;
    // A box that is drawn by its label.
    if (tagOf(element) === 'LABEL') return /^(checkbox|radio)$/.test(element.control?.type) && !(isVisible(element.control) && element.control.offsetWidth > 2);
    // What only a script makes clickable shows by its pointer.
    const parent = parentOf(element);
    return isOnScreen && styleOf(element).cursor === 'pointer' && parent && styleOf(parent).cursor !== 'pointer' && !element.querySelector(CONTROLS);
  }
  const found = [];
  for (const element of everything()) {
    const box = boxOf(element);
    if (box.width < 3 || box.height < 3 || box.right < -999) continue;
    const distance = Math.max(0, box.top - innerHeight + 1, 1 - box.bottom, box.left - innerWidth + 1, 1 - box.right);
    if (!isControl(element, distance === 0) || !isVisible(element) || element.closest('[inert]')) continue;
    if (!frameOf(element) || isVisible(frameOf(element))) found.push({ element, distance, order: found.length });
  }
  const nearest = found.sort((a, b) => a.distance - b.distance).slice(0, limits.items);
  nearest.sort((a, b) => Math.sign(a.distance) - Math.sign(b.distance) || a.order - b.order);

  function stateOf(element) {
    if (isFrame(element)) return { value: short(element.src, 200) };
    if (isField(element)) {
      const value = tagOf(element) === 'SELECT' ? [...element.selectedOptions].map(({ label }) => label).join(', ') : (element.value ?? element.innerText);
      return isSecret(element) ? { filled: value !== '' } : { value: short(value, 100) };
    }
    const box = element.control ?? element;
    if (/^(checkbox|radio)$/.test(box.type)) return { checked: box.checked };
    const checked = attribute(element, 'aria-checked');
    return checked ? { checked: checked === 'true' } : {};
  }
  clearRefs();
  let next = limits.next;
  const items = nearest.map(({ element, distance }) => {
    const shown = shownAs(element);
    const known = memory.read.get(element);
    // What is called otherwise by now gets a new number, and no number is given twice: the old one must not press it.
    const ref = known?.name === shown.name && known.words === shown.words ? known.ref : next++;
    memory.read.set(element, { ref, ...shown, at: Date.now() });
    setRef(element, ref);
    return { ref, role: roleOf(element), name: shown.name, on: distance === 0, ...stateOf(element) };
  });
`;

/**
 * String.raw keeps the backslashes for the page: otherwise '\n' would become a real line break
 * inside a quoted string and the script would not parse. Whitespace at the start of a line is
 * dropped, so nested blocks that end together give one line break. The second reading, from the
 * screen on, happens when the first is too long and the page is scrolled. Of a text of 1000
 * characters, 1200 pixels high with its top at -300, it skips the first 250. toWellFormed mends a
 * surrogate pair that the cut has split.
 */
const TEXT = String.raw`
  function readText(fromScreen) {
    let text = '';
    let isLineEnded = true;
    function add(piece) {
      if (isLineEnded && !piece.trim()) return;
      text += isLineEnded ? piece.trimStart() : piece;
      isLineEnded = piece.endsWith('\n');
    }
    /** Of one long text, the share that lies above the screen is left out. */
    function fromScreenOn(node) {
      const range = node.ownerDocument.createRange();
      range.selectNodeContents(node);
      const { top, height } = boxOf(node, range.getBoundingClientRect());
      return top < 0 && height > 0 ? node.data.slice(Math.floor((node.data.length * -top) / height)) : node.data;
    }
    function read(element) {
      const style = styleOf(element);
      if (/^(SELECT|TEXTAREA|INPUT|SCRIPT|STYLE|NOSCRIPT)$/.test(tagOf(element)) || isSecret(element)) return;
      if (style.display !== 'contents' && !element.checkVisibility()) return;
      if (fromScreen && boxOf(element).bottom < 0 && element.scrollHeight <= element.clientHeight + 4) return;
      const gap = style.display === 'table-cell' ? '\t' : /^(inline|contents|ruby)/.test(style.display) && tagOf(element) !== 'BR' ? '' : '\n';
      if (gap === '\n') add(gap);
      for (const node of childrenOf(element)) {
        if (text.length > limits.text) return;
        if (node.nodeType === 1) read(node);
        else if (node.nodeType === 3 && style.visibility === 'visible') {
          const data = fromScreen ? fromScreenOn(node) : node.data;
          add(style.whiteSpace.startsWith('pre') ? data : data.replace(/\s+/g, ' '));
        }
      }
      if (gap) add(gap);
    }
    if (document.documentElement) read(document.body ?? document.documentElement);
    return text;
  }
  const scrolled = scroller();
  let text = readText(false);
  // Scrolling reads on in a text that is too long.
  if (text.length > limits.text && scrolled.scrollTop > 0) text = '…' + readText(true);
  if (text.length > limits.text) text = text.slice(0, limits.text - 1).toWellFormed() + '…';
`;

/** Numbers the page's controls, the new ones from `next`. JSON of a `Snap`. */
export const SNAPSHOT = (full: boolean, opts: ScriptOpts, next = 1): string =>
  script(
    `const limits = ${JSON.stringify({ ...(full ? FULL : USUAL), next })};${ITEMS}${TEXT}
    return JSON.stringify({
      title: short(document.title, 200), url: short(location.href, 500),
      y: scrolled.scrollTop, vh: viewHeight(scrolled), h: scrolled.scrollHeight,
      items, more: found.length - items.length, text: text.trim(),
    });`,
    opts,
  );
