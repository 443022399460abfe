import { withChange } from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import {
  type Attachments,
  type AutoSource,
  type ChatSession,
  type ImageData,
  joinParagraphs,
  lastQuestionId,
  patchSession,
  platform,
  type QueueItem,
  type RestoredAttachments,
  sessionOf,
  splitKey,
} from '../state/index.ts';

// What is known of a message on its way to the model, and its way back into the composer.

const KEPT_IMAGE_SETS = 8;

export interface SendOptions {
  /** Under which `keepUnsent` has it since it left its box. */
  id?: string;
  /** Shown in place of the text that the model gets. */
  display?: string;
  images?: ImageData[];
  attach?: Attachments;
  /** Put before the text, for the model only. */
  context?: string;
  auto?: AutoSource;
  /** The user's own words behind an automatic message; the permission review learns only these. */
  wish?: string;
  skill?: string;
  /** Lets full auto go on with the song. */
  resume?: true;
  /**
   * Of a message from a phone: the id that it is kept under, and what hears of it once it stands in the file. That tells
   * whether the message has served already.
   */
  relayed?: { id: string; stored(): Promise<boolean> };
}

/** The pictures of the latest messages by their id. They are too large to be saved or mirrored with them. */
export const sentImages = new Map<string, ImageData[]>();

export function rememberImages(id: string, images: ImageData[] | undefined): void {
  if (!images?.length) return;
  sentImages.set(id, images);
  if (sentImages.size > KEPT_IMAGE_SETS) sentImages.delete(sentImages.keys().next().value!);
}

async function readImage(path: string): Promise<ImageData> {
  const bytes = await platform().fs.readBinary(path);
  if (!bytes) throw new Error(tx('找不到图片：{path}', { path }));
  const extension = path.split('.').at(-1)!.toLowerCase();
  const data = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  return { data, mimeType: `image/${extension === 'jpg' ? 'jpeg' : extension}` };
}

/** The pictures that went with a message: as they were sent, or else from the library. */
export async function imagesOf(key: string, id = '', { images }: Attachments): Promise<ImageData[] | undefined> {
  const { collection } = splitKey(key);
  return sentImages.get(id) ?? (images && Promise.all(images.map((path) => readImage(`${collection}/${path}`))));
}

/** Hands what waits over to the running turn, which takes it once however often it comes. */
export async function steer(key: string, item: QueueItem, mode = item.mode): Promise<boolean> {
  const { id, send, text, auto } = item;
  const images = await imagesOf(key, id, item);
  const options = auto ? { auto: true } : send === undefined ? undefined : { typed: text };
  return platform().agent.steer(key, id, send ?? text, images, mode, options);
}

/** For a question that nobody has got. What others have asked since stays, and so does their turn. */
export const withoutQuestion = (
  { messages, running }: ChatSession,
  question: string,
): Pick<ChatSession, 'messages' | 'running'> => ({
  messages: withChange(messages, { pieces: [], gone: [question] }),
  running: running && lastQuestionId(messages) !== question,
});

function joinLists<T>(first: T[] = [], second: T[] = []): T[] | undefined {
  return first.length + second.length > 0 ? [...first, ...second] : undefined;
}

export function returnToComposer(key: string, message: Attachments & { text: string }, imageData?: ImageData[]): void {
  const { restore, restoreAttachments: held } = sessionOf(key);
  patchSession(key, {
    restore: joinParagraphs(restore, message.text),
    restoreAttachments: {
      images: joinLists(held?.images, message.images),
      imageData: joinLists(held?.imageData, imageData),
      files: joinLists(held?.files, message.files),
      notes: joinLists(held?.notes, message.notes),
      chips: joinLists(held?.chips, message.chips),
    },
  });
}

/** Gives what waits to go back into the composer, once. */
export function takeRestored(key: string): (RestoredAttachments & { text: string }) | null {
  const { restore, restoreAttachments } = sessionOf(key);
  if (restore === undefined) return null;
  patchSession(key, { restore: undefined, restoreAttachments: undefined });
  return { ...restoreAttachments, text: restore };
}
