import { decodeWholeAddress } from '@lumivane/core/text';
import { isWholeAddress, useAppStore, writtenAssetUrl } from '../../../frame/app/index.ts';
import { markBroken } from '../../../text/markdown/index.ts';
import { localImagePath } from '../paths.ts';
import { agentBridge, type ChatPlace, serveProject } from '../place.ts';
import { projectFileUrl } from './project-files.ts';

type BotFiles = (botId: string, path: string) => Promise<{ bytes: Uint8Array; mime: string }>;
let readBotFile: BotFiles | undefined;

/** Says how to read a file of a bot, on whatever computer that runs. */
export function provideBotFiles(read: BotFiles): void {
  readBotFile = read;
}

/** The object URLs made here. Those of library assets belong to the page. */
const made = new Set<string>();

function urlOf(content: Uint8Array | Blob | null | undefined, type: string): string | undefined {
  if (!content) return undefined;
  const url = URL.createObjectURL(new Blob([content as BlobPart], { type }));
  made.add(url);
  return url;
}

/** Frees what `chatImageUrl` holds for an address, once it is no longer shown. */
export function releaseChatImage(url: string | undefined): void {
  if (url && made.delete(url)) URL.revokeObjectURL(url);
}

/** `page:<source>#<number>` is a page of one of the set's PDFs. */
async function pagePicture(collection: string, reference: string): Promise<Blob | undefined> {
  const [, source, page] = /^page:(.+)#(\d+)$/.exec(decodeWholeAddress(reference)) ?? [];
  const bytes = source && (await useAppStore.getState().vault?.readSource(collection, source));
  if (!bytes) return undefined;
  const { closePdf, openPdf, pageJpegBlob } = await import('../../../library/pdf/index.ts');
  const pdf = await openPdf(bytes);
  try {
    return await pageJpegBlob(pdf, Number(page));
  } finally {
    closePdf(pdf);
  }
}

/** An address that the page can show for a picture that a message names. */
export async function chatImageUrl(collection: string, reference: string, botId?: string): Promise<string | undefined> {
  if (isWholeAddress(reference)) return reference;
  if (botId) {
    const file = await readBotFile?.(botId, reference);
    return urlOf(file?.bytes, file?.mime ?? '');
  }
  if (reference.startsWith('page:')) return urlOf(await pagePicture(collection, reference), 'image/jpeg');
  const path = reference.replace(/^(?:\.\.\/)*(?:\.\/)?/, '');
  if (path.startsWith('assets/')) return (await writtenAssetUrl(collection, path)) ?? undefined;
  const type = /\.svg$/i.test(path) ? 'image/svg+xml' : /\.jpe?g$/i.test(path) ? 'image/jpeg' : 'image/png';
  return urlOf(await agentBridge()?.workspace.readImage(decodeWholeAddress(path)), type);
}

/** A conversation with a project shows no other local pictures than that project's. */
async function imageUrlAt(place: ChatPlace, reference: string): Promise<string | undefined> {
  const { root, collection, botId } = place;
  if (!root || isWholeAddress(reference)) {
    const written = botId && !isWholeAddress(reference) ? decodeWholeAddress(reference) : reference;
    return chatImageUrl(collection, written, botId).catch(() => undefined);
  }
  const path = localImagePath(root, reference);
  await serveProject(root);
  return path && projectFileUrl(path, Date.now());
}

/** Gives the pictures of one text their addresses, reading each once, and frees them with the text. */
export function createImageLoader() {
  const urls = new Map<string, Promise<string | undefined>>();
  return {
    load(elements: Element[], place: ChatPlace): void {
      for (const element of elements) {
        for (const image of element.querySelectorAll<HTMLImageElement>('img[data-src]:not([src])')) {
          const reference = image.dataset.src!;
          const key = `${place.root}|${reference}`;
          if (!urls.has(key)) urls.set(key, imageUrlAt(place, reference));
          void urls.get(key)!.then((url) => {
            if (url) image.src = url;
            else if (!image.src) markBroken(image);
          });
        }
      }
    },
    release(): void {
      for (const url of urls.values()) void url.then(releaseChatImage);
      urls.clear();
    },
  };
}
