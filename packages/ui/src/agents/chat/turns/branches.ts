/*
 * Reads the branch tree of a conversation and swaps the shown branch for another. Both paths hand
 * the history over before they ask the platform about branches. A switch then settles the fetched
 * messages, finds where they part from the shown ones, and patches, runs the hooks and saves
 * within one rewind.
 */
import type { BranchMessage, BranchTree } from '@lumivane/core/channels';
import { encodeMessages, parseMessages } from '../state/format.ts';
import { platform } from '../state/platform.ts';
import { settleMessages } from '../state/recover.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { startedCall } from '../state/tool-calls.ts';
import type { ChatMessage } from '../state/types.ts';
import { sendConfig } from './config.ts';
import { handOverHistory } from './history.ts';
import { rewindHooks, runHooks } from './hooks.ts';
import { rewinds, whileRewinding } from './rewind.ts';
import { saveChat } from './save.ts';

const messagesOf = (branch: BranchMessage[]): ChatMessage[] =>
  branch.map((message) => ({
    ...message,
    tools: message.tools.map(({ id, name, args, status, at }) => ({ ...startedCall(id, name, args), status, at })),
  }));

/** Pi joins the texts of an answer in its own way, and knows a message as it was sent. */
function isSame(shown: ChatMessage | undefined, other: ChatMessage): boolean {
  if (shown?.role !== other.role) return false;
  if (shown.cp && other.cp) return shown.cp === other.cp;
  // Reached when either side lacks a `cp`. Without whitespace, "a\n\nb" and "a b" both compare as
  // "ab".
  const [text, otherText] = [shown, other].map(({ sent, text }) => (sent ?? text).replace(/\s/g, ''));
  return text === otherText;
}

export async function branchTree(key: string): Promise<BranchTree> {
  await handOverHistory(key);
  return platform().agent.proTree(key);
}

/** Shows another branch of a Dudor conversation. What it shares with the shown one keeps its details. */
export async function switchBranch(key: string, tip: string): Promise<void> {
  if (sessionOf(key).running || rewinds.has(key)) return;
  await whileRewinding(key, async () => {
    await Promise.all([handOverHistory(key), sendConfig(key)]);
    const { messages, sideBase } = sessionOf(key);
    const branch = await platform().agent.proSwitchBranch(key, tip, encodeMessages(messages));
    const others = settleMessages(branch instanceof Uint8Array ? parseMessages(branch) : messagesOf(branch));
    const parting = others.findIndex((message, at) => !isSame(messages[at], message));
    // If a branch of five first differs at index 2, two shown messages stay and three come from
    // the branch. With no difference the branch is a prefix of what is shown, and shown messages
    // beyond it go.
    const common = parting < 0 ? others.length : parting;
    patchSession(key, {
      messages: [...messages.slice(0, common), ...others.slice(common)],
      sideBase: sideBase && Math.min(sideBase, common),
    });
    // Awaited before the save, so that what a hook changes in the session is saved too.
    await runHooks(rewindHooks, key);
    await saveChat(key);
  });
}
