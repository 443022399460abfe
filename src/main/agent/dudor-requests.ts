/*
 * Registers the `agent:pro…` channels and passes each call to Pi or to the engine built on it.
 * Both modules are imported only when a request needs them. Requests that depend on a
 * conversation's past recall its history first, and those that change its course are refused while
 * a turn runs. Restricted senders take a stricter path: what they claim about a conversation's
 * content is replaced by what is known here, or judged afterwards.
 */
import { encodeMessages } from '@lumivane/ai/chat';
import type { Message } from '@lumivane/ai/messages';
import type { Sender } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { chatFileOf } from '../chat-list/index.ts';
import { noteRestricted } from '../guard/index.ts';
import { resolveInVault } from '../library/index.ts';
import { recallHistory, showBranch, shownMessages } from '../open-chats/index.ts';
import { isRestricted } from '../remote/index.ts';
import { refuseWhileBusy } from './turns/index.ts';

const pi = () => import('../pi/index.ts');
const dudor = () => import('./dudor/index.ts');

/** For what Pi has to know the conversation for. */
async function dudorWith(sender: Sender, sid: string) {
  // Must finish before the engine is used, because the engine compares Pi's session with the
  // recalled history.
  await recallHistory(sender, sid);
  return dudor();
}

export function registerDudorRequests(): void {
  handle('agent:proInfo', async () => {
    const { proAvailable, proInstalled, proExtensions } = await pi();
    return { available: proAvailable(), installed: proInstalled(), extensions: proExtensions() };
  });
  // `void` drops the result, so the page learns only that the installation ended or failed.
  handle('agent:proInstall', async () => void (await (await pi()).proInstall()));
  handle('agent:proExtension', async (_, id, on) => (await pi()).setProExtension(String(id), Boolean(on)));
  handle('agent:proCommands', async (_, sid) => (await pi()).proCommands(sid));
  handle('agent:proTree', async (sender, sid) => (await dudorWith(sender, sid)).tree(sid));
  handle('agent:proFork', async (sender, from, to, targets) => {
    // Nobody has seen that history in the other conversation.
    if (isRestricted(sender)) noteRestricted(to, { history: true });
    return (await dudorWith(sender, from)).fork(from, to, targets ?? []);
  });
  handle('agent:proRewind', async (sender, sid, targets, view, recap) => {
    refuseWhileBusy(sid);
    // `view` is what the page says it shows; the restricted path below passes its own encoding
    // instead.
    const rewind = async (shown = view) =>
      (await dudorWith(sender, sid)).rewind(sid, targets ?? [], { view: shown, recap: recap as Message[] | undefined });
    if (!isRestricted(sender)) return rewind();
    // Resolved before anything is changed, so a sender who may not reach the chat file fails with
    // the conversation as it was.
    const file = resolveInVault(chatFileOf(sid), sender);
    const { judgeHistory, loadEngineOf, transcript } = await import('./conversations/index.ts');
    await loadEngineOf(sid);
    // Has to be taken before the rewind and after the engine is loaded: `judgeHistory` gets it
    // beside the transcript read again afterwards, and so can tell what the rewind brought in.
    const before = transcript(sid) ?? [];
    const shown = encodeMessages(await shownMessages(sender, sid));
    const tip = await rewind(shown);
    // The recap may be made up.
    await judgeHistory(sid, transcript(sid) ?? [], file, before);
    return tip;
  });
  handle('agent:proSwitchBranch', async (sender, sid, tip, view) => {
    refuseWhileBusy(sid);
    const { switchBranch } = await dudorWith(sender, sid);
    // Such a device may not say itself what the branches hold.
    if (isRestricted(sender)) return showBranch(sender, sid, (shown) => switchBranch(sid, tip, shown));
    return switchBranch(sid, tip, view);
  });
}
