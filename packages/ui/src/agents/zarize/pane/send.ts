import { mt, tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  enterWorkingCopy,
  type SendOptions,
  sessionOf,
  setChatOptions,
  steerOrQueue,
  useChatStore,
} from '../../chat/index.ts';
import { chatPlaces, type DraftContext } from '../../chat-places/index.ts';
import {
  type Draft,
  returnDraft,
  type SendMode,
  sendInOrder,
  storePictures,
  uploadFiles,
} from '../../composer/index.ts';

/** A chat without a project gets a folder of its own, named after its first words. */
export async function folderOf(key: string, firstWords: string): Promise<string> {
  await enterWorkingCopy(key);
  const { project } = sessionOf(key);
  if (project) return project;
  const made = await useAppStore.getState().platform!.agent!.quickProject(firstWords);
  await setChatOptions(key, { project: made });
  return made;
}

const uploadsLine = (paths: string[]) =>
  mt(
    `（用户上传了文件，已存进项目：${paths.join('、')}。需要时用工具读取。）`,
    `(The user uploaded files, now saved in the project: ${paths.join(', ')}. Read them with your tools as needed.)`,
  );

/** Stores what is attached, and gives what goes with the words. */
async function prepare(
  key: string,
  attachments: Draft['attachments'],
  situation: ReturnType<DraftContext>[],
  firstWords: string,
): Promise<Pick<SendOptions, 'images' | 'context' | 'attach'>> {
  const lines = await Promise.all(situation);
  const project = await folderOf(key, firstWords || (attachments[0]?.name ?? ''));
  const [pictures, files] = await Promise.all([storePictures(key, attachments), uploadFiles(project, attachments)]);
  const notes = attachments.flatMap(({ kind, name, path }) => (kind === 'note' ? { ref: path!, title: name } : []));
  const noteTexts = notes.length > 0 ? await chatPlaces.sidePane?.notesAsContext(notes) : undefined;
  return {
    images: pictures.length > 0 ? pictures.map(({ data }) => data) : undefined,
    context: [...lines, files.length > 0 && uploadsLine(files), noteTexts].filter(Boolean).join('\n\n') || undefined,
    attach: {
      ...(pictures.length > 0 && { images: pictures.map(({ path }) => path) }),
      ...(files.length > 0 && { files }),
      ...(notes.length > 0 && { notes }),
    },
  };
}

async function deliver(
  key: string,
  { text, attachments }: Draft,
  mode: SendMode,
  shown: string,
  id: string,
): Promise<void> {
  const situation = chatPlaces.draftContexts.map((context) => context(key));
  const { project, wantsCopy } = sessionOf(key);
  const isPlain = project && !wantsCopy && attachments.length === 0 && !situation.some(Boolean);
  // Plain words leave at once: the page would draw before anything that is awaited.
  const added = isPlain ? {} : await prepare(key, attachments, situation, shown);
  if (!(key in useChatStore.getState().sessions)) return;
  const message = text.trim() || (added.images ? tx('请看图片') : tx('请看文件'));
  if (sessionOf(key).archived) void setChatOptions(key, { archived: undefined });
  steerOrQueue(key, message, { ...added, id, display: shown, mode });
}

/**
 * Sends a message, or queues it behind the running turn; `shown` stands for it in the thread. Messages keep their order
 * however long their attachments take. One that can't go out returns to the composer.
 */
export function sendDraft(key: string, draft: Draft, mode: SendMode = 'followUp', shown = draft.text.trim()): void {
  const written = { ...draft, text: shown };
  sendInOrder(
    key,
    written,
    (id) => deliver(key, draft, mode, shown, id),
    () => returnDraft(key, written),
  );
}
