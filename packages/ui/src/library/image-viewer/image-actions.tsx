import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard } from '@lumivane/core/library';
import { nameInAddress } from '@lumivane/core/text';
import { Copy, Download, LibraryBig, Presentation } from 'lucide-react';
import {
  cleanErrorText,
  type ImageAction,
  openedLibrary,
  routePageRequest,
  saveBytes,
  useAppStore,
} from '../../frame/app/index.ts';
import { pictureName } from '../cards/index.ts';
import { imageBlob, imagePng } from './image-data.ts';
import { closeImage } from './open-image.ts';

const say = (text: string) => useAppStore.getState().showToast(text);

async function copy(image: HTMLImageElement): Promise<boolean> {
  // The clipboard must be asked while the press still counts, so it gets the promise of the picture.
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': imagePng(image) })]);
  say(tx('已复制图片'));
  return true;
}

async function save(image: HTMLImageElement): Promise<boolean> {
  const vault = await openedLibrary();
  const { set: open, edit } = useAppStore.getState();
  const [first] = vault?.sets.values() ?? [];
  const set = vault?.sets.get(open ?? '') ?? first;
  if (!vault || !set) {
    say(tx('先建一个集合'));
    return false;
  }
  const blob = await imageBlob(image);
  const path = await vault.writeAsset(set.id, pictureName(newId(), blob.type), await blob.bytes());
  await edit(tx('存图片'), (overlay) => createCard(overlay, { set: set.id, kind: 'excerpt', image: path }));
  say(tx('已存到「{name}」', { name: set.meta.name || set.id }));
  return true;
}

const saving = new Map<HTMLImageElement, Promise<boolean>>();

/** Keeps a picture as a card of the open set, or else of the first one; once, however often it is pressed meanwhile. */
export function saveImageToLibrary(image: HTMLImageElement): Promise<boolean> {
  const saved = saving.get(image) ?? save(image).finally(() => saving.delete(image));
  saving.set(image, saved);
  return saved;
}

/** A file name for a picture: that of its file where it is known, else its description. */
function nameFor({ dataset, src, alt }: HTMLImageElement, type: string): string {
  const written = dataset.src ?? src;
  const address = nameInAddress(written) ?? written;
  const file = /^(?:data|blob):/.test(address) ? '' : (address.split(/[?#]/)[0]?.split('/').at(-1) ?? '');
  const name = (file.replace(/\.\w{1,5}$/, '') || alt)
    .replace(/[\\/:*?"<>|]/g, '-')
    .trim()
    .slice(0, 60);
  return pictureName(name || tx('图片'), type);
}

async function download(image: HTMLImageElement): Promise<boolean> {
  const blob = await imageBlob(image);
  await saveBytes(nameFor(image, blob.type), await blob.bytes());
  return true;
}

/** Hands a picture to the whiteboard of the conversation that shows it; tells whether one took it. */
export async function imageToWhiteboard(image: HTMLImageElement): Promise<boolean> {
  const conversation = image.closest<HTMLElement>('[data-chat]')?.dataset.chat;
  const [{ pictureOut, stageForBoard }, blob] = await Promise.all([import('../boards/index.ts'), imageBlob(image)]);
  const out = pictureOut(image.currentSrc || image.src);
  const target = stageForBoard({ kind: 'image', blob, name: nameFor(image, blob.type), out });
  const taken = routePageRequest({ kind: 'whiteboard', target, conversation });
  if (taken) closeImage();
  return taken;
}

const saying =
  (run: (image: HTMLImageElement) => Promise<boolean>) =>
  async (image: HTMLImageElement): Promise<boolean> => {
    try {
      return await run(image);
    } catch (error) {
      say(cleanErrorText(error));
      return false;
    }
  };

/** What can be done with every picture that the page shows. */
export const imageActions = (): ImageAction[] => [
  { id: 'copy', label: tx('复制图片'), icon: <Copy size={15} aria-hidden />, run: saying(copy) },
  { id: 'save', label: tx('存到书库'), icon: <LibraryBig size={15} aria-hidden />, run: saying(saveImageToLibrary) },
  { id: 'download', label: tx('下载图片'), icon: <Download size={15} aria-hidden />, run: saying(download) },
  {
    id: 'board',
    label: tx('放到白板'),
    icon: <Presentation size={15} aria-hidden />,
    when: (image) => useAppStore.getState().vault !== null && image.matches('.zarize img:not(.board-picture)'),
    run: saying(imageToWhiteboard),
  },
];
