import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { type ImageData, isVibeKey, returnToComposer, splitKey, takeRestored, useChatStore } from '../chat/index.ts';
import { base64Of, drawScaled } from '../thread/index.ts';
import { type Attachment, addAttachments, isInBox, newAttachment, returnDraft } from './drafts.ts';

const LONGEST_SIDE = 1600;
const LARGEST_FILE = 1.5 * 1024 * 1024;
/** The types that every model reads. */
const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
};
const PICTURE = /^image\/(png|jpeg|gif|webp|bmp|avif)$/;

/** The file itself when it is small and of a common type, else a JPEG of at most 1600 pixels. */
export async function shrinkAttachedImage(file: File): Promise<File> {
  try {
    if (file.size <= LARGEST_FILE && file.type in EXTENSIONS) {
      const bitmap = await createImageBitmap(file);
      const fits = Math.max(bitmap.width, bitmap.height) <= LONGEST_SIDE;
      bitmap.close();
      if (fits) return file;
    }
    const jpeg = await drawScaled(file, { longest: LONGEST_SIDE, type: 'image/jpeg', quality: 0.85 });
    return jpeg ? new File([jpeg], `${file.name.replace(/\.[^.]*$/, '')}.jpg`, { type: jpeg.type }) : file;
  } catch {
    return file;
  }
}

/** Without a kind, pictures are shown to the model and anything else is uploaded. */
export function attachFiles(key: string, files: Iterable<File>, kind?: Attachment['kind']): void {
  const attach = (file: File) =>
    newAttachment({ kind: kind ?? (PICTURE.test(file.type) ? 'image' : 'file'), name: file.name, file });
  const all = [...files].map(attach);
  // Only a Zarize chat has a project to upload into.
  const taken = all.filter((each) => each.kind === 'image' || isVibeKey(key));
  if (taken.length < all.length) useAppStore.getState().showToast(tx('这里只能附图片；别的文件请先导入为原文'));
  addAttachments(key, taken);
}

const baseName = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** Only the box that made them can take them. */
const leaveChips = (key: string, chips: object): void => returnToComposer(key, { text: '', chips: [chips] });

/** Takes a withdrawn or rewound message back into the composer. */
export function takeBackRestored(key: string, takeChips = leaveChips): void {
  const restored = takeRestored(key);
  if (!restored) return;
  const { text, images = [], imageData = [], files = [], notes = [], chips = [] } = restored;
  for (const each of chips) takeChips(key, each);
  const attachments = [
    ...images.map((path, at) => newAttachment({ kind: 'image', name: baseName(path), path, data: imageData[at] })),
    ...files.map((path) => newAttachment({ kind: 'file', name: baseName(path), path })),
    ...notes.map(({ ref, title }) => newAttachment({ kind: 'note', name: title, path: ref })),
  ];
  // The queue in a chat's file comes back at every opening, until the file is saved again.
  returnDraft(key, { text: isInBox(key, text) ? '' : text, attachments });
}

let following = false;

/** The same for conversations that show nowhere: unlike a draft, what waits for their box would go with the page. */
export function followRestored(): void {
  if (following) return;
  following = true;
  useChatStore.subscribe(({ sessions }, before) => {
    if (sessions === before.sessions) return;
    // Several messages may come back together.
    for (const [key, { restore }] of Object.entries(sessions))
      if (restore && restore !== before.sessions[key]?.restore) queueMicrotask(() => takeBackRestored(key));
  });
}

const pictureFolder = (key: string) => `.ai/images/${splitKey(key).chatId}`;
const inLibrary = (key: string, path: string) => `${splitKey(key).collection}/${path}`;

/** A file is read only when it is sent, and may have been moved or changed since it was attached. */
async function bytesOf(file: File): Promise<Uint8Array> {
  try {
    return new Uint8Array(await file.arrayBuffer());
  } catch (cause) {
    throw new Error(tx('读不了 {name}：它是文件夹，或者已经被移走、改过。去掉它再发', { name: file.name }), { cause });
  }
}

async function storePicture(key: string, picture: Attachment): Promise<{ path: string; data: ImageData }> {
  const fs = useAppStore.getState().vault?.fs;
  if (picture.path && picture.data) return { path: picture.path, data: picture.data };
  if (picture.path) {
    const { path } = picture;
    const bytes = await fs?.readBinary(inLibrary(key, path));
    if (!bytes) throw new Error(tx('图片 {name} 不在了，去掉它再发', { name: picture.name }));
    const mimeType = Object.keys(EXTENSIONS).find((type) => path.endsWith(`.${EXTENSIONS[type]}`)) ?? 'image/png';
    return { path, data: { data: await base64Of(new Blob([bytes as Uint8Array<ArrayBuffer>])), mimeType } };
  }
  const file = await shrinkAttachedImage(picture.file!);
  const path = `${pictureFolder(key)}/${newId()}.${EXTENSIONS[file.type] ?? 'png'}`;
  await fs?.writeBinary(inLibrary(key, path), await bytesOf(file));
  return { path, data: { data: await base64Of(file), mimeType: file.type } };
}

/** Keeps the pictures beside the conversation. Their paths are relative to its collection. */
export const storePictures = (key: string, attachments: Attachment[]): Promise<{ path: string; data: ImageData }[]> =>
  Promise.all(attachments.filter(({ kind }) => kind === 'image').map((picture) => storePicture(key, picture)));

export async function removeChatPictures(key: string): Promise<void> {
  await useAppStore.getState().vault?.fs.remove(inLibrary(key, pictureFolder(key)));
}

/** Copies the files into the project and gives their paths there. */
export async function uploadFiles(project: string, attachments: Attachment[]): Promise<string[]> {
  const agent = useAppStore.getState().platform!.agent!;
  const files = attachments.filter(({ kind }) => kind === 'file');
  // Noted on the attachment, so that a message which fails and is sent again copies nothing twice.
  for (const each of files) each.path ??= await agent.saveUpload(project, each.name, await bytesOf(each.file!));
  return files.map(({ path }) => path!);
}
