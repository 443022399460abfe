/*
 * Registers the channels through which phones open and list chats, and start, answer, configure,
 * transfer or undo them. Opening and listing read the library directly. The other five share one
 * set of operations, which is put together from several modules on first use and then kept. Each
 * such request passes its operator along as the first argument.
 */
import type { Requests } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { restoreHistory, turnOf } from '../agent/index.ts';
import { handle } from '../channels/index.ts';
import { readChatHeads } from '../chat-list/index.ts';
import { loadCorvash } from '../corvash/index.ts';
import { kvrLedger } from '../hub-ledger/index.ts';
import { currentVaultRoot, resolvedVaultRoot, resolveInVault } from '../library/index.ts';
import { onceStored, saveHeard, unsavedChat, waitingIds } from '../open-chats/index.ts';
import { cliTurn, execWindow } from '../outside-agents/index.ts';
import { projectsRoot } from '../project-git/index.ts';
import { remoteApproves, remoteBrowsed, remoteOperator } from '../remote/index.ts';
import { sidOf } from './asking.ts';
import { isId } from './requests.ts';

const CHATS = '.vibe/.ai/chats';

/**
 * Loads the parts side by side and wires them into the ports that the turns work through. It runs
 * on the first request rather than at registration, which keeps these modules out of the start.
 */
async function connect() {
  const [
    hub,
    { relayRestricted },
    { createRemoteKvrTurns },
    { createPhoneRelay },
    { checkWorkspace },
    { knownRemoteProject },
    { savedChat },
  ] = await Promise.all([
    loadCorvash(),
    import('../guard/index.ts'),
    import('./turns.ts'),
    import('./relay.ts'),
    import('./workspace.ts'),
    import('./projects.ts'),
    import('./saved-chat.ts'),
  ]);
  const { isProjectRoot, choiceShape, validateKvrChoice, remoteKvrChoices } = hub;
  const places = { known: kvrLedger().projects, browsed: remoteBrowsed, projectsRoot };
  return createRemoteKvrTurns<AppWindow>({
    vault: resolvedVaultRoot,
    async chat(root, id) {
      // First, since it may be saved meanwhile. The file is looked at all the same, for links on the way to it.
      const unsaved = await unsavedChat(sidOf(id));
      // Awaited even when an unsaved chat was found, so an error from looking at the file still
      // refuses the request.
      const stored = await savedChat(root, id);
      return unsaved ?? stored;
    },
    save: (id) => saveHeard(sidOf(id)),
    onceStored,
    ledger: kvrLedger(),
    ...{ isProjectRoot, choiceShape },
    // `asked` holds the project, the device and the library root in that order; `places` follows
    // as the fourth argument.
    projectAllowed: (...asked) => knownRemoteProject(...asked, places),
    checkWorkspace: (project) => checkWorkspace(project, isProjectRoot),
    // The choices are fetched anew for the chosen shell each time, so a choice is held against
    // what that shell offers now.
    choose: async (choice, stored) => validateKvrChoice(choice, await remoteKvrChoices(choice.shell), stored),
    window: (sid) => execWindow(hub.corvashOwnerWindow(sid)),
    // Either source is enough: a conversation that the hub reports as busy, or one with a turn
    // here.
    busy: (sid) => hub.corvashBusy(sid) || turnOf(sid) !== undefined,
    ...createPhoneRelay(cliTurn, remoteApproves, relayRestricted, (id) => waitingIds(sidOf(id))),
  });
}

/**
 * Holds the promise and not its result, so requests that arrive during loading share one set of
 * operations.
 */
let connecting: ReturnType<typeof connect> | undefined;

type Turns = Awaited<ReturnType<typeof connect>>;
type Channel = keyof Requests & `remote:${string}Kvr${string}`;

function handleTurns<C extends Channel>(channel: C, operation: keyof Turns): void {
  handle<Channel>(channel, async ({ page }, ...args) => {
    const operator = remoteOperator(page);
    connecting ??= connect().catch((error) => {
      // A failed load is forgotten, so the next request tries again; the error still reaches those
      // who waited for this one.
      connecting = undefined;
      throw error;
    });
    return (await connecting)[operation](operator, ...args) as never;
  });
}

/** Phones read the computer's Zarize chats, and have it run those on outside shells. */
export function registerPhoneChats(): void {
  handle('remote:openChat', async (_, id) => {
    // Checked before the id is used to look up a file or to name a conversation.
    if (!isId(id)) throw new Error('Invalid chat id');
    const root = currentVaultRoot();
    const chat = root && (await (await import('./saved-chat.ts')).savedChat(root, id));
    // With no library open or no such chat the answer is null, whereas the list below throws when
    // no library is open.
    if (!chat) return null;
    // The transcript stays on this computer: it restores the conversation's history, and the phone
    // gets the remaining fields. One that is not an array counts as empty.
    const { transcript, ...shown } = chat;
    await restoreHistory(`.vibe::${id}`, Array.isArray(transcript) ? transcript : []);
    return shown;
  });
  handle('remote:chatList', async (sender, query) => {
    if (!currentVaultRoot()) throw new Error(tx('尚未打开书库'));
    return (await import('./chat-list.ts')).remoteChatList(resolveInVault(CHATS, sender), query, readChatHeads);
  });
  handleTurns('remote:startKvrChat', 'first');
  handleTurns('remote:replyKvrChat', 'reply');
  handleTurns('remote:updateKvrChat', 'settings');
  handleTurns('remote:transferKvrChat', 'transfer');
  handleTurns('remote:undoKvrTransfer', 'undoTransfer');
}
