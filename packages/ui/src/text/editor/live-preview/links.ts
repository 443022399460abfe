/*
 * Turns links and pictures of the syntax tree into pieces that a `PieceList` collects. Links keep
 * their label and carry the address or target as a data attribute; pictures give way to an
 * `ImageWidget`. Reference links find their address in a map of the whole document's definitions,
 * built on first need.
 */
import type { Text } from '@codemirror/state';
import { Decoration } from '@codemirror/view';
import { addressOfNamed } from '@lumivane/core/text';
import { documentText } from '../document-math.ts';
import { ImageWidget } from './image-widget.ts';
import { notePlace } from './note-place.ts';
import { type Construct, marksOf } from './pieces.ts';

const definition = /^ {0,3}(\[[^\]\n]+\]):[ \t]*<?([^\s>]+)/gm;
/**
 * Case and runs of white space don't count: `[My  Note]` and `[my note]` are the same key. The
 * brackets are part of it.
 */
const labelKey = (label: string) => label.toLowerCase().replace(/\s+/g, ' ');
/**
 * A `Text` never changes, so its definitions can be kept for as long as it lives.
 */
const definitions = new WeakMap<Text, Map<string, string>>();

/** The addresses that a text gives for its reference links, by their labels. */
function linkAddresses(doc: Text): Map<string, string> {
  let found = definitions.get(doc);
  if (!found) {
    const text = documentText(doc);
    const all = text.includes(']:') ? text.matchAll(definition) : [];
    found = new Map(Array.from(all, ([, label, href]) => [labelKey(label!), href!]));
    definitions.set(doc, found);
  }
  return found;
}

export const link: Construct = (list, node) => {
  const { state } = list;
  const address = node.node.getChild('URL');
  const [open, close] = marksOf(node, 'LinkMark');
  // A link with an empty label stays as source, since hiding its marks would leave nothing to see.
  if (!open || !close || open.to === close.from) return;
  // `[text][label]` is looked up by its second part, while a bare `[label]` serves as its own key.
  const label = node.node.getChild('LinkLabel') ?? { from: open.from, to: close.to };
  const written = address && state.sliceDoc(address.from, address.to).replace(/^<(.*)>$/, '$1');
  const href = written ?? linkAddresses(state.doc).get(labelKey(state.sliceDoc(label.from, label.to)));
  // Brackets that lead to no address are ordinary text and stay untouched.
  if (!href) return;
  list.link(node.from, node.to, { from: open.to, to: close.from }, { 'data-href': href });
};

export const address: Construct = (list, node) => {
  // These parents deal with their own address; only one that stands alone in the text becomes a
  // link here.
  if (/^(?:Link|Image|LinkReference)$/.test(node.node.parent?.name ?? '')) return;
  list.link(node.from, node.to, node, { 'data-href': list.state.sliceDoc(node.from, node.to) });
};

export const wikiLink: Construct = (list, node) => {
  const inner = list.state.sliceDoc(node.from + 2, node.to - 2);
  const bar = inner.indexOf('|');
  const target = (bar < 0 ? inner : inner.slice(0, bar)).trim();
  // In `[[Name|label]]` at 0 the bar has index 4 in the inner text, so the label starts at 7.
  // Without a bar, -1 gives 2, just after the brackets.
  list.link(node.from, node.to, { from: node.from + 3 + bar, to: node.to - 2 }, { 'data-target': target });
};

export const wikiImage: Construct = (list, node) => {
  const [name = '', alt = name] = list.state.sliceDoc(node.from + 3, node.to - 2).split('|');
  const widget = new ImageWidget(addressOfNamed(name.trim()), list.state.facet(notePlace).set, alt);
  // While the cursor touches the mark, the picture stays visible behind the source.
  list.swap(node.from, node.to, widget, [Decoration.widget({ widget, side: 1 }).range(node.to)]);
};

export const image: Construct = (list, node) => {
  const source = node.node.getChild('URL');
  const [open, close] = marksOf(node, 'LinkMark');
  if (!source || !open || !close) return;
  const { state } = list;
  const written = state.sliceDoc(source.from, source.to).replace(/^<(.*)>$/, '$1');
  const widget = new ImageWidget(written, state.facet(notePlace).set, state.sliceDoc(open.to, close.from));
  list.swap(node.from, node.to, widget, [Decoration.widget({ widget, side: 1 }).range(node.to)]);
  return false;
};
