import { cardKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { isCopiedText } from '../../kit/controls/index.ts';
import { orSay, revealAdded } from './add-card.ts';
import { pasteCards, useCardClipboard } from './clipboard.ts';
import { addNodeAt, newCardPlace } from './placement.ts';

const extensions: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
};

/** The file name that a pasted or saved picture gets. */
export const pictureName = (id: string, type: string): string => `${id}.${extensions[type] ?? 'png'}`;

/** Makes a card of a picture or a text. Gives the new node's id. */
export const pasteAsCard = (map: string, { image, text }: { image?: Blob; text?: string }): Promise<string | null> =>
  orSay(async () => {
    const { vault, edit } = useAppStore.getState();
    const set = vault?.map(map)?.set;
    const excerpt = image ? undefined : text?.trim();
    if (!vault || set === undefined || (!image && !excerpt)) return null;
    const id = newId();
    const path = image && (await vault.writeAsset(set, pictureName(id, image.type), await image.bytes()));
    const node = await edit(image ? tx('粘贴图片') : tx('粘贴文字'), (overlay) => {
      const place = newCardPlace(overlay, map, true);
      const card = createCard(overlay, { id, set, kind: 'excerpt', excerpt, image: path });
      return addNodeAt(overlay, map, place, cardKey(card));
    });
    revealAdded(map, node);
    return node;
  });

async function clipboardImage(): Promise<Blob | undefined> {
  for (const item of await navigator.clipboard.read()) {
    const type = item.types.find((each) => each.startsWith('image/'));
    const read = async (text: string) => (item.types.includes(text) ? (await item.getType(text)).text() : '');
    const plain = await read('text/plain');
    if (type && !(plain && isCopiedText(plain, await read('text/html')))) return item.getType(type);
  }
  return undefined;
}

/** Reading may be refused, which counts as an empty clipboard. */
const unlessRefused = <Value>(read: () => Promise<Value>): Promise<Value | undefined> =>
  Promise.resolve()
    .then(read)
    .catch(() => undefined);

/** Pastes what the system clipboard holds: copied cards, a picture or a text. */
export async function pasteFromClipboard(map: string): Promise<void> {
  const { clip } = useCardClipboard.getState();
  const text = await unlessRefused(() => navigator.clipboard.readText());
  // Some systems hand a text back with other line ends than it was given.
  if (clip && text?.replaceAll('\r\n', '\n') === clip.text) {
    await pasteCards(map);
    return;
  }
  const image = await unlessRefused(clipboardImage);
  if (image) await pasteAsCard(map, { image });
  else if (text?.trim()) await pasteAsCard(map, { text });
  else useAppStore.getState().showToast(tx('剪切板里没有文字或图片'));
}
