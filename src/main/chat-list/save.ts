import { readFile, stat } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ChatToSave, JoinedChat } from '@lumivane/core/channels';
import { joinTalks, type Placed } from '@lumivane/core/conversations';
import { versionOf } from '../regular-files/index.ts';
import { composeChatFile } from './compose.ts';
import { readChatHeads } from './heads.ts';

/** By file, the version that a page of this application has written last. */
const written = new Map<string, string>();

/**
 * What other pages have saved since this one read or saved the file: nothing, or the messages that it has now. Null where
 * something else wrote it.
 */
async function savedMeanwhile(
  file: string,
  { updated, version }: NonNullable<ChatToSave['base']>,
): Promise<Placed[] | undefined | null> {
  const info = await stat(file, { bigint: true }).catch(() => null);
  if (!info) return undefined;
  const present = versionOf(info);
  const [head] = await readChatHeads([file]);
  const mayBeKnown = !version || version === present;
  if (mayBeKnown && head && head !== 'damaged' && isDeepStrictEqual(head.updated, updated)) return undefined;
  if (present !== written.get(file)) return null;
  return JSON.parse(await readFile(file, 'utf8')).messages;
}

/** Whether the file says what a page of this application has written last. */
export async function isOwnFile(file: string): Promise<boolean> {
  const info = await stat(file, { bigint: true }).catch(() => null);
  return info !== null && versionOf(info) === written.get(file);
}

/**
 * Writes what a page wants its chat file to say, joined with what other pages have said there meanwhile. Null where it is
 * not the page's to replace.
 */
export async function saveChatFile(
  write: (compose: (file: string) => Promise<Uint8Array[] | null>) => Promise<string | null>,
  chat: ChatToSave,
  history: () => Promise<Uint8Array[] | null | undefined>,
): Promise<string | JoinedChat | null> {
  let place = '';
  let joined: Placed[] | undefined;
  const version = await write(async (file) => {
    place = file;
    const { base } = chat;
    const others = base && (await savedMeanwhile(file, base));
    if (others === null) return null;
    if (!others) return composeChatFile(file, chat, await history());
    const messages: Placed[] = JSON.parse(Buffer.from(chat.messages).toString());
    const all = joinTalks(others, { messages, ...base! });
    if (!all) return null;
    if (all !== messages) joined = all;
    return composeChatFile(file, { ...chat, messages: Buffer.from(JSON.stringify(all)) }, await history());
  });
  if (version) written.set(place, version);
  return version && joined ? { version, messages: joined } : version;
}
