import { cardKey, type DocAnchor, mapKey, newId } from '@lumivane/core/formats';
import { glyphShortcuts } from '@lumivane/core/i18n';
import { addChildNode, createCard, EditOverlay, type SetEntry, type Vault } from '@lumivane/core/library';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { mdToHtml } from '../../../text/markdown/index.ts';
import { type SampleCard, sampleNow } from './sample.ts';
import drawing from './two-paths.svg?raw';

const encode = (text: string): Uint8Array => new TextEncoder().encode(text);

/** Finds quotations in a text as its reader shows it, formulas included. */
async function quoteFinder(markdown: string): Promise<(quote: string) => DocAnchor | undefined> {
  await loadTypesetter();
  const shown = new DOMParser().parseFromString(mdToHtml(markdown), 'text/html').body;
  for (const button of shown.querySelectorAll('.img-copy')) button.remove();
  const text = shown.textContent;
  return (quote) => {
    const start = text.indexOf(quote);
    return start < 0 ? undefined : { type: 'doc', section: 0, start, end: start + quote.length, quote };
  };
}

/** Makes the set that shows newcomers what can be done here: a text with cards, a formula, a picture and a map. */
export async function addSample(vault: Vault): Promise<SetEntry> {
  const { name, fileName, text, cards } = await sampleNow();
  const set = await vault.createSet(name);
  const image = await vault.writeAsset(set.id, 'two-paths.svg', encode(drawing));
  const { path: source } = await vault.importSource(set.id, fileName, encode(text));
  // So that the whole map can be read beside the text.
  await vault.setCardWidth(set.id, 220);
  const find = await quoteFinder(text);

  const add = (overlay: EditOverlay, map: string, parent: string, sample: SampleCard): void => {
    const { title, excerpt, formula, note, color, picture, below = [] } = sample;
    const card = createCard(overlay, {
      id: newId(),
      set: set.id,
      kind: excerpt || formula ? 'excerpt' : 'topic',
      title: title && glyphShortcuts(title),
      excerpt: excerpt ?? formula,
      note,
      color,
      ...(excerpt && { source, anchor: find(excerpt) }),
      ...(picture && { image }),
    });
    const node = addChildNode(overlay, map, parent, cardKey(card));
    for (const child of below) add(overlay, map, node, child);
  };
  const [map] = vault.mapsOf(set.id);
  if (map) {
    // No step to undo: a newcomer who tries the undo key should not lose the sample.
    const overlay = new EditOverlay(vault);
    for (const card of cards) add(overlay, mapKey(map), map.root.node, card);
    await vault.apply(overlay.toPatches());
    vault.announce();
  }
  return vault.sets.get(set.id) ?? set;
}
