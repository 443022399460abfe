/*
 * Lets a conversation choose where its changes go, and later leave its working copy. Before the
 * first message the dial merely records `wantsCopy` in the session; nothing here creates the copy.
 * Once a copy exists, the dial offers to end it through `finishCopy`. If the copy holds unmerged
 * work, its folder comes back through `keptIn`, and a confirmation may then run the same steps
 * with `force`.
 */
import { tx } from '@lumivane/core/i18n';
import { FolderGit2, GitBranch } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { isFolderShared, patchSession, saveChat, sessionOf, useSession, whileRewinding } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { attempt, Dial, DialItem } from '../composer/index.ts';
import { corvash } from '../hub/index.ts';
import { isPhonePage } from '../thread/index.ts';
import { chosenProject } from '../zarize/index.ts';

/**
 * Goes on in the project itself, and removes the copy unless another conversation works in it. Gives the copy's folder
 * when the conversation stays there because it holds work.
 */
async function finishCopy(sid: string, force: boolean): Promise<string | undefined> {
  // A running turn would still be writing into the folder, so nothing is touched until it has
  // ended.
  const { project: root = '', workingCopy, running } = sessionOf(sid);
  if (running) throw new Error(tx('上一条还在进行中'));
  const isShared = await isFolderShared(sid, root);
  if (!isShared) {
    // The copy may have been made for another conversation, and it is then finished under that
    // `owner`'s id.
    const finished = await corvash().worktreeFinish({ sid: workingCopy!.owner ?? sid, root, force });
    if (!finished.ok) throw new Error(finished.error);
    // Returning here skips all the session changes below, so the conversation goes on in the copy
    // as before.
    if (!finished.removed) return finished.dir;
  }
  // The shell's session and the checkpoints belong to the folder that it leaves.
  await corvash().cpPrune({ sid, root: workingCopy!.of });
  // Read again because the calls above were awaited, and the session may have changed since the
  // first read.
  const { harness, messages } = sessionOf(sid);
  // With `session` undefined the harness no longer points at the shell session of the old folder.
  // The messages lose their checkpoint fields too, so they offer no file restore, and `forkBase`
  // marks how many messages precede the move.
  patchSession(sid, {
    project: workingCopy!.of,
    workingCopy: undefined,
    harness: harness && { ...harness, session: undefined },
    messages: messages.map(({ kvrHead: _head, kvrCp: _cp, ...message }) =>
      // The undo of a transfer would bring back a session of that folder too.
      message.transfer?.prev ? { ...message, transfer: { ...message.transfer, locked: true } } : message,
    ),
    goal: undefined,
    forkBase: messages.length,
  });
  // Saved after the patch, so that what is stored already names the project folder.
  await saveChat(sid);
  const outcome = isShared
    ? tx('对话回到项目文件夹。还有别的对话在用这份工作副本，它和里面的改动都留着')
    : tx('工作副本已移除，对话回到项目文件夹');
  useAppStore.getState().showToast(outcome);
}

/** Before the first message the choice of a separate working copy; afterwards that copy. */
export function WorkingCopyDial({ sessionKey }: ChatViewProps) {
  const copy = useSession(sessionKey, (session) => session.workingCopy);
  const wanted = useSession(sessionKey, (session) => session.wantsCopy === true);
  const canChoose = useSession(
    sessionKey,
    (session) => session.messages.length === 0 && !session.side && Boolean(chosenProject(session)),
  );
  // The folder that still holds work, and the flag for the confirmation. A finish that succeeds
  // gives undefined, which leaves the dialog closed.
  const [keptIn, setKeptIn] = useState<string>();
  const finish = (force: boolean) =>
    void attempt(async () => setKeptIn(await whileRewinding(sessionKey, () => finishCopy(sessionKey, force))));

  if (isPhonePage()) return null;
  if (copy) {
    return (
      <>
        <Dial name={tx('独立工作副本')} value={copy.branch} icon={GitBranch}>
          {(close) => (
            <DialItem
              label={tx('结束工作副本')}
              note={tx('改动都已合并时才会移除')}
              onPick={() => {
                close();
                finish(false);
              }}
            />
          )}
        </Dial>
        {keptIn && (
          <ConfirmDialog
            title={tx('要丢弃工作副本里的改动吗？')}
            message={tx('工作副本里还有没合并的改动，留在 {dir}（分支 {branch}）', {
              dir: keptIn,
              branch: copy.branch,
            })}
            ok={tx('丢弃改动并移除')}
            danger
            cancelFirst
            onDone={(discard) => {
              // Cleared before the forced attempt, so the dialog goes away whatever the answer.
              // Declining leaves the copy and its changes in place.
              setKeptIn(undefined);
              if (discard) finish(true);
            }}
          />
        )}
      </>
    );
  }
  if (!canChoose) return null;
  // The order matters: `Number(wanted)` is the index, so false must come first and true second.
  const places = [
    { wantsCopy: false, label: tx('直接在项目里'), note: tx('改动直接写进这个文件夹') },
    { wantsCopy: true, label: tx('独立工作副本'), note: tx('从最新的提交另开一个 git 分支和文件夹') },
  ];
  return (
    <Dial name={tx('在哪里改')} value={places[Number(wanted)]!.label} icon={FolderGit2}>
      {(close) =>
        places.map(({ wantsCopy, ...item }) => (
          <DialItem
            key={item.label}
            {...item}
            checked={wantsCopy === wanted}
            onPick={() => {
              close();
              patchSession(sessionKey, { wantsCopy });
            }}
          />
        ))
      }
    </Dial>
  );
}
