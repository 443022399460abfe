/*
 * Adds the hub's buttons, menu entry and slash commands to the chat. `installHubChat` does this
 * once, and what it registers calls back later with the key of a conversation. Its `when`
 * functions decide from the session and its shell what applies. Branching goes through `branch`,
 * while compaction and goals go through the operations module, whose returned error texts
 * `orThrow` turns into exceptions.
 */
import { tx } from '@lumivane/core/i18n';
import { GitFork } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { branchHubChat, isHubChat, onLocalRoute, sessionOf, useSession } from '../chat/index.ts';
import { registerChatMenuEntry, registerSlashCommand } from '../chat-places/index.ts';
import { attempt } from '../composer/index.ts';
import { detectShells } from '../hub/index.ts';
import { isPhonePage, type MessageSlotProps, registerMessageButton, registerMessageExtra } from '../thread/index.ts';
import { folderOf, showChat } from '../zarize/index.ts';
import { shellOf } from './choice.ts';
import { HubTurnFilesButton } from './HubTurnFilesButton.tsx';
import { compactHubChat, orThrow, parseGoalCommand, runGoalOp } from './operations.ts';
import { RewindButton } from './Rewind.tsx';
import { routeTurnToLocalModel } from './transfer/local-route.ts';

/**
 * Without an index, as from the chat menu, no particular message is named. The new conversation is
 * shown once it exists.
 */
const branch = async (key: string, index?: number) => showChat(await branchHubChat(key, index));

function BranchButton({ sessionKey, index }: MessageSlotProps) {
  // Offered only where a turn ends: at the last message, before a transfer, or before a user
  // message that didn't steer the running turn. Side conversations have no branches.
  const offered = useSession(sessionKey, (session) => {
    const next = session.messages[index + 1];
    return isHubChat(session) && !session.side && (!next || !!next.transfer || (next.role === 'user' && !next.steered));
  });
  if (!offered) return null;
  return (
    <IconButton
      className="rewind-button"
      label={tx('从这里分支')}
      onClick={() => void attempt(() => branch(sessionKey, index))}
    >
      <GitFork size={14} />
    </IconButton>
  );
}

let installed = false;

/** Adds what a hub conversation has in its thread, its menu and its commands. */
export function installHubChat(): void {
  // `views` in `register.ts` calls this each time a view or an action is loaded, so without the
  // flag everything would be registered again.
  if (installed) return;
  installed = true;
  // Not awaited, so the registrations below don't wait for detection.
  void detectShells();
  onLocalRoute(routeTurnToLocalModel);
  registerMessageExtra({ id: 'hub-files', role: 'assistant', component: HubTurnFilesButton });
  // What changes a shell's session or the project's files by itself is done at the computer.
  if (isPhonePage()) return;
  registerMessageButton({ id: 'hub-rewind', role: 'user', component: RewindButton });
  registerMessageButton({ id: 'hub-branch', role: 'assistant', component: BranchButton });
  registerChatMenuEntry({
    id: 'hub-branch',
    // A function, so the text is translated when it is asked for and not at installation.
    label: () => tx('分支成新对话'),
    icon: GitFork,
    when: (key) => isHubChat(sessionOf(key)),
    run: (key) => branch(key),
  });
  registerSlashCommand({
    name: 'compact',
    desc: () => tx('把前面的对话压缩成摘要，腾出上下文'),
    // Compaction needs a shell that can do it and a session that has something to compact.
    when: (key) => Boolean(shellOf(key)?.caps.compact && sessionOf(key).harness?.session),
    run(key) {
      // `compactHubChat` gives up silently while a turn runs, so the reason has to be raised here.
      if (sessionOf(key).running) throw new Error(tx('上一条还在进行中'));
      void attempt(() => orThrow(compactHubChat(key)));
    },
  });
  registerSlashCommand({
    name: 'goal',
    desc: () => tx('定一个目标，让它一直做到完成：/goal 目标 --budget 50k'),
    takesText: true,
    when: (key) => shellOf(key)?.caps.goal === true,
    async run(key, text) {
      const command = `/goal ${text}`.trim();
      // Never null, since the command is put together just above with `/goal` and a space or the
      // end of the text after it.
      const goalOp = parseGoalCommand(command)!;
      // Must come first: `runGoalOp` reads the project from the session and refuses to work
      // without one.
      if (goalOp.objective) await folderOf(key, goalOp.objective);
      await orThrow(runGoalOp(key, goalOp, command));
    },
  });
}
