/*
 * Turns a paragraph's nodes into text with numbered tags, and a translation of that text back into
 * nodes. A tag's number is its index in `tags`, so `buildTranslatedFragment` needs the very list
 * that `segmentForTranslation` returned. Tags that don't fit the list are dropped while the words
 * around them stay; when groups cross or stay open, all markup is given up.
 */
import { spaceCjk } from '@lumivane/core/math';

/** A group keeps its words together in the translation; an atom stays as it is. */
export interface SegmentTag {
  kind: 'g' | 'x';
  element: Element;
}

export interface Segment {
  /** With `<gN>…</gN>` and `<xN/>`, where N counts in `tags`. */
  text: string;
  /**
   * The same words without tags; each atom leaves only a space.
   */
  plain: string;
  tags: SegmentTag[];
}

const LATIN_ATOMS = 'code, kbd, samp, var, math, .katex, mjx-container, .mwe-math-element';
/** A copy of these would load, play or take input a second time. */
export const EMBEDDED = 'img, picture, svg, canvas, video, audio, iframe, object, embed, input, select, textarea';
export const ATOMS = `${LATIN_ATOMS}, ${EMBEDDED}, [translate=no], .notranslate`;
/**
 * `jx-tr` holds our own translations, which must not be read as part of the original.
 */
export const UNREAD = 'jx-tr, script, style, noscript, template, rt, [hidden]';
const GROUPS = 'a, b, strong, i, em, u, s, del, ins, mark, small, sub, sup, cite, dfn';
/**
 * A group nested deeper adds its words without a tag.
 */
const DEEPEST_GROUP = 3;

const evened = (text: string): string =>
  text
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim();

export function segmentForTranslation(paragraph: { childNodes: Iterable<Node> }): Segment {
  const tags: SegmentTag[] = [];
  let [text, plain] = ['', ''];
  const add = (tagged: string, bare = tagged) => {
    text += tagged;
    plain += bare;
  };
  function walk(nodes: Iterable<Node>, depth: number): void {
    for (const node of nodes) {
      // Line breaks in the source are mere spaces, so each `\n` in the result comes from a `br`.
      if (node instanceof Text) add(node.data.replace(/\s+/g, ' '));
      if (!(node instanceof Element) || node.matches(UNREAD)) continue;
      if (node.localName === 'br') add('\n');
      else if (node.matches(ATOMS)) add(`<x${tags.push({ kind: 'x', element: node }) - 1}/>`, ' ');
      else if (depth < DEEPEST_GROUP && node.matches(GROUPS) && node.textContent.trim()) {
        // `push` returns the new length, so one less is the index of this tag.
        const number = tags.push({ kind: 'g', element: node }) - 1;
        add(`<g${number}>`, '');
        walk(node.childNodes, depth + 1);
        add(`</g${number}>`, '');
      } else walk(node.childNodes, depth);
    }
  }
  walk(paragraph.childNodes, 0);
  return { text: evened(text), plain: evened(plain), tags };
}

const TAG = /<(\/?)([gx])(\d+)\s*\/?>/g;

function appendLines(parent: ParentNode, text: string): void {
  for (const [at, line] of text.split('\n').entries()) {
    if (at > 0) parent.append(document.createElement('br'));
    if (line) parent.append(line);
  }
}

/**
 * Only the element's name is carried over, no attributes. A link becomes a span, which the `.a`
 * rule of the translation sheet colours.
 */
function groupLike({ localName }: Element): Element {
  if (localName !== 'a') return document.createElement(localName);
  return Object.assign(document.createElement('span'), { className: 'a' });
}

/** Null when the groups are not properly nested. */
function withMarkup(text: string, tags: SegmentTag[]): DocumentFragment | null {
  const fragment = document.createDocumentFragment();
  const open: { tag: SegmentTag; element: Element }[] = [];
  const copied = new Set<SegmentTag>();
  const parent = () => open.at(-1)?.element ?? fragment;
  let from = 0;
  for (const { 0: whole, 1: closes, 2: kind, 3: number, index } of text.matchAll(TAG)) {
    appendLines(parent(), text.slice(from, index));
    from = index + whole.length;
    const tag = tags[Number(number)];
    // Skips the tag alone: `<g9>a</g9>` with no tag 9 still gives `a`.
    if (!tag || tag.kind !== kind) continue;
    if (kind === 'x') {
      // An atom appears once, however often the translation repeats it; embedded ones are left
      // out.
      if (!copied.has(tag) && !tag.element.matches(EMBEDDED)) parent().append(tag.element.cloneNode(true));
      copied.add(tag);
    } else if (!closes) open.push({ tag, element: parent().appendChild(groupLike(tag.element)) });
    else if (open.pop()?.tag !== tag) return null;
  }
  appendLines(parent(), text.slice(from));
  // A group still open counts as badly nested, so `a <g0>b` ends up as plain `a b`.
  return open.length === 0 ? fragment : null;
}

/** A translation as nodes. Its only markup is that of the paragraph itself; all else stays text. */
export function buildTranslatedFragment(translated: string, tags: SegmentTag[]): DocumentFragment {
  // A number outside the list gives false, as does an embedded atom such as an image.
  const atom = (number: number) => tags[number]?.kind === 'x' && tags[number].element.matches(LATIN_ATOMS);
  const text = spaceCjk(translated, { atom });
  const marked = withMarkup(text, tags);
  if (marked) return marked;
  const plain = document.createDocumentFragment();
  appendLines(plain, text.replace(TAG, ''));
  return plain;
}
