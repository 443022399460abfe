import { appToolDecl } from '@lumivane/ai/library-tools';
import { tx } from '@lumivane/core/i18n';
import { Undo2 } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { IconButton, Modal } from '../../../kit/controls/index.ts';
import { type ChatMessage, rewindChat, sessionOf, useSession } from '../../chat/index.ts';
import { allCalls } from '../panel/digest.ts';
import { pathInProject } from '../paths.ts';
import type { MessageSlotProps } from '../slots.ts';
import { useAnswer } from '../use-answer.ts';
import { previewOf } from './transcript.ts';
import { type Restorable, restorable, restorableElsewhere, turnsFrom, useRewindCount } from './turn-files.ts';
import './turns.css';

function Choice(props: {
  label: string;
  note: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (on: boolean) => void;
}) {
  const { label, note, onChange, ...box } = props;
  return (
    <label className="rewind-choice">
      <input type="checkbox" {...box} onChange={(event) => onChange(event.target.checked)} />
      <span className="row-text">
        {label}
        <span className="row-note">{note}</span>
      </span>
    </label>
  );
}

function FilesChoice(props: {
  label: string;
  note: string;
  files: Restorable['files'];
  root?: string;
  checked: boolean;
  onChange: (on: boolean) => void;
}) {
  const { files, root, ...choice } = props;
  return (
    <>
      <Choice {...choice} disabled={files.length === 0} />
      {files.length > 0 && (
        <ul className="rewind-files" data-chosen={choice.checked}>
          {files.map(({ path, existed, edited }) => (
            <li key={path} title={path}>
              <span>{pathInProject(root, path)}</span>
              {edited && <span className="chat-tag">{tx('之后又改过')}</span>}
              {!existed && <span className="chat-tag">{tx('将删除')}</span>}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

const PROPOSING_TOOLS = ['create_card', 'update_card', 'move_node', 'delete_node'];

/** A workflow's workers leave no calls in the conversation, so it may have. */
const changedLibrary = (messages: ChatMessage[]): boolean =>
  allCalls(messages.flatMap(({ tools }) => tools)).some(
    ({ name, status, wf }) => status === 'ok' && (wf || appToolDecl(name)?.write || PROPOSING_TOOLS.includes(name)),
  );

function RewindDialog({ sessionKey, message, index, onClose }: MessageSlotProps & { onClose: () => void }) {
  const found = useAnswer(sessionKey, async () => ({
    own: await restorable(sessionKey, message.cp ? turnsFrom(sessionKey, message.cp) : []),
    elsewhere: await restorableElsewhere(sessionKey),
  }));
  const running = useSession(sessionKey, (session) => session.running);
  const [chat, setChat] = useState(true);
  const [wantsFiles, setWantsFiles] = useState(true);
  const [wantsOthers, setWantsOthers] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<unknown>();
  const { own, elsewhere } = found?.value ?? {};
  const files = own?.files ?? [];
  const code = wantsFiles && files.length > 0;
  const error = failure ?? found?.error;
  const { project: root, messages, ops } = sessionOf(sessionKey);

  const rewind = async () => {
    setBusy(true);
    try {
      const others = wantsOthers ? elsewhere?.turns : undefined;
      const restored = await rewindChat(sessionKey, index, { code, chat, others });
      if (code || others) useAppStore.getState().showToast(tx('已恢复 {n} 个文件', { n: restored.length }));
      onClose();
    } catch (thrown) {
      setFailure(thrown);
      setBusy(false);
    }
    if (code || wantsOthers) useRewindCount.setState((count) => count + 1, true);
  };

  let filesNote = '…';
  if (files.length > 0) filesNote = tx('下面的文件回到这条消息之前的样子；之后对它们的改动都会丢掉，包括你自己改的。');
  else if (found) filesNote = tx('没有可以恢复的文件。');
  return (
    <Modal title={tx('回到这条消息之前')} width={480} onClose={onClose}>
      <blockquote className="rewind-message">{previewOf(message)}</blockquote>
      <Choice
        label={tx('回退对话')}
        note={tx('删除这条消息和它之后的对话，把这条消息放回输入框。')}
        checked={chat}
        onChange={setChat}
      />
      <FilesChoice
        {...{ files, root }}
        label={tx('恢复文件')}
        note={filesNote}
        checked={code}
        onChange={setWantsFiles}
      />
      {elsewhere && elsewhere.files.length > 0 && (
        <FilesChoice
          {...{ files: elsewhere.files, root }}
          label={tx('也恢复不再显示的消息改过的文件')}
          note={tx('这些消息已经收回，或在别的分支上，但它们的改动还在。之后对这些文件的改动也会丢掉。')}
          checked={wantsOthers}
          onChange={setWantsOthers}
        />
      )}
      <p className="rewind-limit">
        {tx('只能恢复 AI 直接写入或修改的文件。命令做过的事（安装、删除、提交等）不会撤销。')}
      </p>
      {changedLibrary(messages.slice(index)) && (
        <p className="rewind-limit">{tx('对书库的改动不会跟着回退；请用撤销按钮。')}</p>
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
  const [asked, setAsked] = useState<Pick<ChatMessage, 'cp'>>();
  // Another window may put a different message in this place while the dialog is open.
  if (asked && asked.cp !== message.cp) setAsked(undefined);
  if (sessionOf(sessionKey).engine === 'harness') return null;
  return (
    <>
      <IconButton className="rewind-button" label={tx('回到这条消息之前')} onClick={() => setAsked({ cp: message.cp })}>
        <Undo2 size={14} />
      </IconButton>
      {asked && <RewindDialog {...props} onClose={() => setAsked(undefined)} />}
    </>
  );
}
