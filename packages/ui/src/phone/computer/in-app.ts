import { openChat, sessionKey, sessionOf, useChatStore, VIBE } from '../../agents/chat/index.ts';
import { draftOf, returnDraft } from '../../agents/composer/index.ts';
import { activeChat, useVibeStore } from '../../agents/zarize/index.ts';
import { mayDo } from '../../frame/app/index.ts';
import type { PhoneNav, PreviewTurn } from '../../kit/platform/index.ts';

const QUIET_MS = 800;
const TURNS = 12;
const LONGEST = 6000;
const CHAT_ID = /^[a-zA-Z0-9_-]{1,128}$/;

interface PageGlobals {
  __selectRemoteHistoryChat?: (id: string) => Promise<boolean>;
  __acceptRemoteDraft?: (id: string, text: string, command: string | null) => boolean;
}

/** Calls once it has been quiet for a moment. */
function settled(act: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(timer);
    timer = setTimeout(act, QUIET_MS);
  };
}

/** A reply that comes a second time, because the phone has not heard that it was taken, is not put in again. */
function acceptDraft(id: string, text: string): boolean {
  const key = sessionKey(VIBE, id);
  if (activeChat() !== key || !mayDo('operate')) return false;
  if (!draftOf(key).text.includes(text)) returnDraft(key, { text, attachments: [] });
  return true;
}

/** In the computer's page inside the phone app: tells the app what it keeps, and opens what is picked there. */
export function followForApp({ history, preview, resume = '' }: PhoneNav): void {
  Object.assign(globalThis as PageGlobals, {
    __selectRemoteHistoryChat: (id: string) => openChat(VIBE, id),
    __acceptRemoteDraft: acceptDraft,
  });

  const tellRows = () => {
    const { chats, chatsLoaded } = useVibeStore.getState();
    if (!chatsLoaded) return;
    history(
      chats.map(({ id, title, opening, project, updated }) => ({
        id,
        title: title || (opening ?? ''),
        ...(project && { project }),
        updated,
      })),
    );
  };
  let told: unknown;
  const tellPreview = () => {
    const { chatId, loaded, title, messages } = sessionOf(activeChat() ?? '');
    if (!loaded || messages.length === 0 || told === messages) return;
    told = messages;
    const turns = messages
      .filter(({ text }) => text.trim())
      .slice(-TURNS)
      .map(
        ({ role, text }): PreviewTurn => ({
          role,
          text: text.slice(-LONGEST),
          ...(text.length > LONGEST && { clipped: true }),
        }),
      );
    preview(chatId, title ?? '', [], mayDo('operate'), turns);
  };
  useVibeStore.subscribe(settled(tellRows));
  useChatStore.subscribe(settled(tellPreview));
  tellRows();
  tellPreview();
  if (CHAT_ID.test(resume)) void openChat(VIBE, resume);
}
