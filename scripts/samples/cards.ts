import { type Card, cardKey, cardToMarkdown, type MapNode, mapToJson } from '@lumivane/core/formats';
import { isPicked, type PracticeItem, rightOption } from '@lumivane/core/practice';
import type { Quotes } from './quotes.ts';

/** A card of `set.yaml` with what hangs under it. */
export interface CardText {
  /** By which questions name it. That of a quotation is the quotation's name. */
  id?: string;
  /** The name of marked words in one of the texts. */
  quote?: string;
  title?: string;
  note?: string;
  color?: string;
  /** A drawing. */
  picture?: string;
  /** A moment of a sound, in seconds. */
  moment?: number;
  below?: CardText[];
}

/** A question or, without a way to answer it, something short to read. */
export interface PracticeText
  extends Pick<PracticeItem, 'type' | 'prompt' | 'options' | 'answer' | 'hints' | 'explain'> {
  card: string;
  tier?: PracticeItem['tier'];
  hook?: string;
}

export interface QuotedSource {
  path: string;
  quotes: Quotes;
}

interface Place {
  set: string;
  created: string;
}

/** The files of a map and its cards, with the title of each card's branch by its id. */
export function mapFiles(
  { set, created }: Place,
  texts: readonly CardText[],
  mapTitle: string,
  sources: readonly QuotedSource[],
  soundPath: string | undefined,
): { files: [string, string][]; branches: Map<string, string> } {
  const branches = new Map<string, string>();
  const files: [string, string][] = [];
  const quoted = new Set<string>();

  const add = (text: CardText, branch?: string): MapNode => {
    const { id, quote, title, note = '', color, picture, moment, below = [] } = text;
    const source = quote ? sources.find(({ quotes }) => quotes.has(quote)) : undefined;
    const found = quote ? source?.quotes.get(quote) : undefined;
    if (quote && !found) throw new Error(`No text of “${set}” marks the words of ${quote}`);
    if (quote) quoted.add(quote);
    const card: Card = {
      id: quote ?? id ?? `card-${files.length + 1}`,
      set,
      kind: found || moment !== undefined ? 'excerpt' : 'topic',
      note: note.trim(),
      tags: [],
      created,
      ...(title && { title }),
      ...(color && { color }),
      ...(found && { excerpt: found.text, anchor: found.anchor, source: source!.path }),
      ...(moment !== undefined && { anchor: { type: 'media', t: moment } as const, source: soundPath }),
      ...(picture && { image: `assets/${picture}.svg` }),
    };
    if (branches.has(card.id)) throw new Error(`Two cards of “${set}” are called ${card.id}`);
    branches.set(card.id, branch ?? title ?? set);
    files.push([`cards/${card.id}.md`, cardToMarkdown(card)]);
    return {
      node: `n-${card.id}`,
      card: cardKey(card),
      children: below.map((child) => add(child, branch ?? child.title)),
    };
  };

  const root = add({ id: 'overview', title: set, below: [...texts] });
  const names = sources.flatMap(({ quotes }) => [...quotes.keys()]);
  const unused = names.filter((name) => !quoted.has(name));
  if (unused.length > 0) throw new Error(`No card of “${set}” quotes ${unused.join(', ')}`);
  files.push(['maps/overview.map.json', mapToJson({ id: 'overview', set, title: mapTitle, root })]);
  return { files, branches };
}

/** The file of what can be practised. */
export function practiceFile(
  { set, created }: Place,
  texts: readonly PracticeText[],
  branches: ReadonlyMap<string, string>,
): [string, string] {
  const items = texts.map(({ card, tier, ...text }, at): PracticeItem => {
    // That of the card could tell the answer.
    const topic = branches.get(card);
    if (topic === undefined) throw new Error(`A question of “${set}” asks about ${card}, which is no card`);
    // A collection that takes another name is renamed all through this file.
    if (JSON.stringify([text, topic]).includes(set)) throw new Error(`A question of “${set}” holds that name`);
    const kind = text.answer === undefined ? 'fragment' : 'question';
    if (kind === 'question' && !(isPicked(text) && rightOption(text) !== undefined))
      throw new Error(`“${text.prompt}” has no right option`);
    const cards = [cardKey({ set, id: card })];
    return { id: `sample-${at + 1}`, kind, topic, cards, model: 'card', created, ...(tier && { tier }), ...text };
  });
  return ['practice/items/sample.json', `${JSON.stringify(items, null, 2)}\n`];
}
