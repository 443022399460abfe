// A separate working copy is shared with the branches and transfers of its conversation, and goes with the last of them.
import { tx } from '@lumivane/core/i18n';
import { chatFolder, chatPath, isChatId, sessionKey, VIBE } from '../state/keys.ts';
import { platform, toast } from '../state/platform.ts';
import { patchSession, sessionOf, useChatStore } from '../state/store.ts';
import type { ChatSession } from '../state/types.ts';
import { isHubChat } from './hub-turn.ts';

/** Makes the separate working copy that a new conversation has asked for, and moves the conversation there. */
export async function enterWorkingCopy(key: string): Promise<void> {
  const session = sessionOf(key);
  const { project: root, wantsCopy, workingCopy } = session;
  if (!isHubChat(session) || !wantsCopy || workingCopy || !root) return;
  const made = await platform().agent.corvash.worktree({ sid: key, root });
  if (!made.ok) throw new Error(made.error);
  patchSession(key, { project: made.root, workingCopy: { branch: made.branch, of: root }, wantsCopy: undefined });
}

/** For a conversation that goes on in the folder of `source`. */
export function sharedCopy(source: string): ChatSession['workingCopy'] {
  const { workingCopy } = sessionOf(source);
  return workingCopy && { owner: source, ...workingCopy };
}

/** Whether another conversation works in that folder. A side chat counts only while it runs. */
export async function isFolderShared(key: string, root: string): Promise<boolean> {
  const { agent, fs } = platform();
  const ids = (await fs.list(chatFolder(VIBE))).flatMap(({ name }) => /^(.+)\.json$/.exec(name)?.[1] ?? []);
  const keys = ids.filter(isChatId).map((id) => sessionKey(VIBE, id));
  const stored = await agent.chatHeads(keys.filter((other) => other !== key).map(chatPath));
  if (stored.some((head) => head !== 'damaged' && head?.project === root && !head.side)) return true;
  const { sessions } = useChatStore.getState();
  return Object.entries(sessions).some(([other, { project, running }]) => other !== key && running && project === root);
}

/** For a conversation that is being deleted. A working copy that holds work stays. */
export async function releaseProject(sid: string, { project: root, workingCopy }: Partial<ChatSession>): Promise<void> {
  if (!root) return;
  const { corvash } = platform().agent;
  // The project's repository has the checkpoints of its copies too, whose folders may be gone.
  await corvash.cpPrune({ sid, root: workingCopy?.of ?? root });
  if (!workingCopy || (await isFolderShared(sid, root))) return;
  const finished = await corvash.worktreeFinish({ sid: workingCopy.owner ?? sid, root });
  if (finished.ok && !finished.removed)
    toast(
      tx('工作副本里还有没合并的改动，留在 {dir}（分支 {branch}）', { dir: finished.dir, branch: finished.branch }),
    );
}
