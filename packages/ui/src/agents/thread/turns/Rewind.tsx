/*
 * Lets the user take a chat back to before one of its messages, and restore files with it. The
 * button opens a dialog, which first asks which files can be restored, from this message's turns
 * and from messages no longer shown. The user's choices then go to `rewindChat` in one call.
 * Afterwards the shared rewind count goes up, which makes the turns' file buttons ask for their
 * files again. The dialog also warns of changes that a rewind leaves in place.
 */
import { appToolDecl } from '@lumivane/ai/library-tools';
import { tx } from '@lumivane/core/i18n';
import { Undo2 } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText, useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { IconButton, Modal } from '../../../kit/controls/index.ts';
import { type ChatMessage, lastTransfer, rewindChat, sessionOf, useSession } from '../../chat/index.ts';
import { focusComposer } from '../place.ts';
import type { MessageSlotProps } from '../slots.ts';
import { allCalls } from '../tools/digest.ts';
import { useAnswer } from '../use-answer.ts';
import { Choice, FilesChoice, OthersChoice } from './RewindChoices.tsx';
import { previewOf } from './transcript.ts';
import { restorable, restorableElsewhere, turnsFrom, useRewindCount } from './turn-files.ts';
import './turns.css';

/**
 * Listed by name so that `changedLibrary` counts them even where `appToolDecl` does not mark them
 * as writing.
 */
const PROPOSING_TOOLS = ['create_card', 'update_card', 'move_node', 'delete_node'];

/** A workflow's workers leave no calls in the conversation, so it may have. */
const changedLibrary = (messages: ChatMessage[]): boolean =>
  allCalls(messages.flatMap(({ tools }) => tools)).some(
    ({ name, status, wf }) => status === 'ok' && (wf || appToolDecl(name)?.write || PROPOSING_TOOLS.includes(name)),
  );

/** Full auto, too, leaves calls of the music engine's tools behind. */
const workedOnSong = (messages: ChatMessage[]): boolean =>
  messages.some(({ tools }) => tools.some(({ name, status }) => status === 'ok' && name.startsWith('tessik_')));

function RewindDialog({ sessionKey, message, index, onClose }: MessageSlotProps & { onClose: () => void }) {
  // Both questions form one answer, so the dialog has neither list until both are in, and if
  // either fails the error is shown instead. A message without `cp` has no turns to ask about, so
  // its own list is asked for with none.
  const found = useAnswer(sessionKey, async () => ({
    own: await restorable(sessionKey, message.cp ? turnsFrom(sessionKey, message.cp) : []),
    elsewhere: await restorableElsewhere(sessionKey),
  }));
  const running = useSession(sessionKey, (session) => session.running);
  const [chat, setChat] = useState(true);
  const [wantsFiles, setWantsFiles] = useState(true);
  // Off at first, unlike the plain files: restoring these would also throw away what the user or
  // another program did to them later.
  const [wantsEdited, setWantsEdited] = useState(false);
  const [wantsOthers, setWantsOthers] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<unknown>();
  const { own, elsewhere } = found?.value ?? {};
  // `Object.groupBy` leaves out a group that has no members, and before the answer there is
  // nothing to group, so both lists need a default.
  const { files = [], changed = [] } = Object.groupBy(own?.files ?? [], ({ edited }) => (edited ? 'changed' : 'files'));
  // `wantsFiles` starts as true, so it counts only when there are files. `wantsEdited` needs no
  // such check, because its box is shown only when `changed` has entries.
  const code = (wantsFiles && files.length > 0) || wantsEdited;
  // A failed attempt to rewind is shown ahead of an error from loading the lists.
  const error = failure ?? found?.error;
  const { project: root, messages, ops, engine } = sessionOf(sessionKey);

  const rewind = async () => {
    setBusy(true);
    try {
      const others = wantsOthers ? elsewhere?.turns : undefined;
      // Files with later changes are passed by path, apart from the `code` switch, and come from
      // both lists. `elsewhere` is surely there when `wantsOthers` is set, since the box that sets
      // it is drawn only with files in that list.
      const edited = [...(wantsEdited ? changed : []), ...(wantsOthers ? elsewhere!.files : [])].map(
        ({ path }) => path,
      );
      // This dialog goes with its message, and the user may type at once.
      const onReturned = () => focusComposer(sessionKey);
      const restored = await rewindChat(sessionKey, index, { code, chat, others, edited, onReturned });
      if (code || others) useAppStore.getState().showToast(tx('已恢复 {n} 个文件', { n: restored.length }));
      onClose();
    } catch (thrown) {
      // The dialog stays open with the error, and clearing `busy` lets the user try again. After
      // success `busy` stays set, as the dialog closes.
      setFailure(thrown);
      setBusy(false);
    }
    // Reached after a failure too, because the error was caught above, so the file buttons look
    // again whichever way the attempt ended.
    if (code || wantsOthers) useRewindCount.setState((count) => count + 1, true);
  };

  // The dots stand until the lists have arrived; only then can it be said that there is nothing to
  // restore.
  let filesNote = '…';
  if (files.length > 0) filesNote = tx('下面的文件回到这条消息之前的样子。可以撤销。');
  else if (found) filesNote = tx('没有可以恢复的文件。');
  return (
    <Modal title={tx('回到这条消息之前')} width={480} onClose={onClose}>
      <blockquote className="rewind-message" dir="auto">
        {previewOf(message)}
      </blockquote>
      <Choice
        label={tx('回退对话')}
        note={
          engine === 'pro'
            ? tx('把这条消息放回输入框。它和它之后的对话留作一个分支，可以切回去。')
            : tx('删除这条消息和它之后的对话，把这条消息放回输入框。')
        }
        checked={chat}
        onChange={setChat}
      />
      <FilesChoice
        {...{ files, root }}
        label={tx('恢复文件')}
        note={filesNote}
        checked={wantsFiles && files.length > 0}
        onChange={(on) => {
          setWantsFiles(on);
          // Without this, `wantsEdited` alone would keep `code` true, and files would be restored
          // although the main box is off.
          if (!on) setWantsEdited(false);
        }}
      />
      {changed.length > 0 && (
        <FilesChoice
          files={changed}
          root={root}
          label={tx('也恢复之后又改过的文件')}
          note={tx('你、别的程序或命令后来改过它们。不勾就留着不动；勾上的话，那些改动也会撤回。')}
          checked={wantsEdited}
          onChange={(on) => {
            setWantsEdited(on);
            // The other half of the same rule: the edited files are never chosen while
            // `wantsFiles` is false.
            if (on) setWantsFiles(true);
          }}
        />
      )}
      {elsewhere && elsewhere.files.length > 0 && (
        <OthersChoice {...{ files: elsewhere.files, root }} checked={wantsOthers} onChange={setWantsOthers} />
      )}
      <p className="rewind-limit">
        {tx('只能恢复 AI 直接写入或修改的文件。命令做过的事（安装、删除、提交等）不会撤销。')}
      </p>
      {index < lastTransfer(messages) && (
        <p className="rewind-limit">{tx('转接前改过的文件，要恢复就回到原来的对话')}</p>
      )}
      {changedLibrary(messages.slice(index)) && (
        <p className="rewind-limit">{tx('对书库的改动不会跟着回退；请用撤销按钮。')}</p>
      )}
      {workedOnSong(messages.slice(index)) && (
        <p className="rewind-limit">{tx('歌曲里的改动不会跟着回退；在音乐模式里撤销，一步是一条消息的改动。')}</p>
      )}
      {chat && ops && <p className="rewind-limit">{tx('还没应用的 {n} 项提议会全部放弃。', { n: ops.length })}</p>}
      {error !== undefined && (
        <p className="rewind-error" role="alert">
          {cleanErrorText(error)}
        </p>
      )}
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={onClose}>
          {tx('取消')}
        </button>
        <button
          type="button"
          className="btn p red"
          disabled={busy || running || !found || !(chat || code || wantsOthers)}
          onClick={rewind}
        >
          {tx('回退')}
        </button>
      </div>
    </Modal>
  );
}

/** The thread hides it while a turn runs. */
export function RewindButton(props: MessageSlotProps) {
  const { sessionKey, message } = props;
  // Holds the `cp` of the message the dialog was opened for. It is wrapped in an object because
  // `cp` itself may be undefined, and an open dialog must still differ from a closed one.
  const [asked, setAsked] = useState<Pick<ChatMessage, 'cp'>>();
  const mayWrite = useMayDo('operate');
  // Another window may put a different message in this place while the dialog is open.
  if (asked && asked.cp !== message.cp) setAsked(undefined);
  // Has to stay below the hooks, which React needs to run in the same order on each render.
  if (sessionOf(sessionKey).engine === 'harness' || !mayWrite) return null;
  return (
    <>
      <IconButton className="rewind-button" label={tx('回到这条消息之前')} onClick={() => setAsked({ cp: message.cp })}>
        <Undo2 size={14} />
      </IconButton>
      {asked && <RewindDialog {...props} onClose={() => setAsked(undefined)} />}
    </>
  );
}
