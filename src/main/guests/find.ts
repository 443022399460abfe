/*
 * Searches a guest's page for words and reads its selection, both by scripts evaluated in the
 * page. The search script gathers the visible text into one string, with a NUL at block borders
 * and around fields, which keeps a match from running across them. It then turns the offsets of
 * the matches back into ranges and highlights these. Words, position and marked documents stay on
 * the page's global object, so that the next call can clear the old marks and step on from there.
 * Both scripts run through one helper, which answers with an empty result if the page fails or is
 * too slow.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { GuestMatches } from '@lumivane/core/channels';
import type { Guest } from '@lumivane/runtime/guests';

/**
 * Each call has to name the same world, or the search would not find the state it left behind, and
 * could neither step on nor remove its old highlights.
 */
const WORLD = 'find';
/** A page that shows a dialog runs no script. */
const PATIENCE = 3000;

/** Marks by highlights, which leave the document as it is. It reaches the frames of the page's own origin. */
const FIND = String.raw`(words, step) => {
  const MOST = 2000;
  const state = (globalThis[Symbol.for('found')] ??= { words: '', at: 0, documents: new Set(), styled: new WeakSet() });
  for (const { defaultView } of state.documents)
    for (const name of ['found', 'found-now']) defaultView?.CSS.highlights.delete(name);
  state.documents.clear();
  const isNew = words !== state.words;
  state.words = words;
  if (!words.trim()) return { index: 0, count: 0 };

  const pieces = [];
  let text = '';
  const read = (node) => {
    if (node.nodeType === 3) {
      pieces.push({ node, start: text.length });
      text += node.data;
    }
    if (node.nodeType !== 1 || node.matches('select, noscript')) return;
    const { display, visibility } = node.ownerDocument.defaultView.getComputedStyle(node);
    if (display === 'none' || visibility !== 'visible') return;
    if (node.matches('textarea, input')) {
      pieces.push({ field: node, start: text.length + 1 });
      text += '\0' + (/^(text|textarea|search|url|email|tel)$/.test(node.type) ? node.value : '') + '\0';
      return;
    }
    const border = node.localName === 'br' ? ' ' : /^(inline|contents|ruby)/.test(display) ? '' : '\0';
    const slotted = node.assignedNodes?.({ flatten: true });
    const inner = node.contentDocument?.body;
    text += border;
    for (const child of inner ? [inner] : slotted?.length ? slotted : (node.shadowRoot ?? node).childNodes) read(child);
    text += border;
  };
  if (document.body) read(document.body);

  const pattern = words.split(/\s+/).map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('\\s+');
  const ranges = [];
  let at = 0;
  const pieceAt = (offset) => {
    while (pieces[at + 1]?.start <= offset) at++;
    return pieces[at];
  };
  for (const { 0: match, index } of text.matchAll(new RegExp(pattern, 'giu'))) {
    const [first, last] = [pieceAt(index), pieceAt(index + match.length - 1)];
    if (!first) continue;
    const range = (first.field ?? first.node).ownerDocument.createRange();
    if (first.field) {
      range.selectNode(first.field);
      range.field = first.field;
    } else if (last.node) {
      range.setStart(first.node, Math.max(0, Math.min(first.node.length, index - first.start)));
      range.setEnd(last.node, Math.min(last.node.length, index + match.length - last.start));
    }
    if (range.getClientRects().length > 0 && ranges.push(range) === MOST) break;
  }
  if (ranges.length === 0) return { index: 0, count: 0 };

  const firstInSight = () => Math.max(0, ranges.findIndex((range) => range.getBoundingClientRect().bottom > 0));
  state.at = isNew ? firstInSight() : (state.at + step + ranges.length) % ranges.length;
  const now = ranges[state.at];
  for (const [owner, own] of Map.groupBy(ranges, (range) => range.startContainer.ownerDocument)) {
    const { CSS, CSSStyleSheet, Highlight } = owner.defaultView;
    if (!state.styled.has(owner)) {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync('::highlight(found){color:#000;background:#ff0}::highlight(found-now){color:#000;background:#ff9632}');
      owner.adoptedStyleSheets.push(sheet);
      state.styled.add(owner);
    }
    state.documents.add(owner);
    CSS.highlights.set('found', new Highlight(...own));
    if (own.includes(now)) CSS.highlights.set('found-now', new Highlight(now));
  }
  const { parentElement, ownerDocument } = now.startContainer;
  const view = ownerDocument.defaultView;
  // No highlight reaches into a field.
  now.field?.animate({ outline: ['3px solid #ff9632', '3px solid transparent'] }, 2000);
  (now.field ?? parentElement)?.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  const { top, bottom } = now.getBoundingClientRect();
  if (top < view.innerHeight * 0.15 || bottom > view.innerHeight * 0.85)
    view.scrollBy({ top: top - view.innerHeight / 2, behavior: 'instant' });
  return { index: state.at + 1, count: ranges.length };
}`;

/**
 * Follows the focus down through nested frames as far as their documents can be read; a frame of
 * another origin gives null, and the walk ends at it. A focused password field yields an empty
 * string, and long selections are cut.
 */
const SELECTION = `(() => {
  let view = window;
  while (view.document.activeElement?.contentDocument) view = view.document.activeElement.contentWindow;
  return view.document.activeElement?.type === 'password' ? '' : String(view.getSelection()).slice(0, 20000);
})()`;

/**
 * Never rejects because of the page: an error and a timeout both give `otherwise`. The timeout
 * does not stop the script, whose late result is merely dropped, and its timer does not keep the
 * process alive.
 */
const ask = <T>(guest: Guest, expression: string, otherwise: T): Promise<T> =>
  Promise.race([
    guest.evaluate(expression, { world: WORLD }).catch(() => otherwise) as Promise<T>,
    sleep(PATIENCE, otherwise, { ref: false }),
  ]);

/**
 * The words go in as a JSON literal, so quotes in them cannot end the call. The step shrinks to
 * -1, 0 or 1, and NaN becomes 0. With three matches and the first one current, -1 gives (0 - 1 +
 * 3) % 3 = 2, shown as 3 of 3. New words ignore the step and start at the first match that is not
 * above the visible part.
 */
export const findInPage = (guest: Guest, words: string, step: number): Promise<GuestMatches> =>
  ask(guest, `(${FIND})(${JSON.stringify(String(words))}, ${Math.sign(step) || 0})`, { index: 0, count: 0 });

/**
 * An empty string can mean no selection, a password field or a page that did not answer.
 */
export const selectedText = (guest: Guest): Promise<string> => ask(guest, SELECTION, '');
